/** What both ends hold about files: how large one may be, what kind of entry it makes, and why an upload failed. */

import type { UploadFailure } from '@/wire/types'

export const UPLOAD_MAX_MB = 25
export const UPLOAD_MAX_BYTES = UPLOAD_MAX_MB * 1024 * 1024

/** What the user can do something about comes first. */
const WHY_RANK: readonly UploadFailure[] = ['auth', 'too_big', 'timeout', 'unavailable', 'fail']

export function tooBigForUpload(file?: { size: number }): boolean {
  return (file?.size ?? 0) > UPLOAD_MAX_BYTES
}

export function mediaKindOf(mime = ''): 'image' | 'video' | 'file' {
  return (['image', 'video'] as const).find((kind) => mime.startsWith(`${kind}/`)) ?? 'file'
}

/** The one reason that is told for a whole batch. */
export function rankWhy(reasons: readonly string[]): UploadFailure | '' {
  return WHY_RANK.find((why) => reasons.includes(why)) ?? ''
}

export function whyOfStatus(status: number): UploadFailure {
  if (status === 401) return 'auth'
  if (status === 413) return 'too_big'
  return status >= 502 && status <= 504 ? 'unavailable' : 'fail'
}
