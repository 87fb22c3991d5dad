/** Files on their way to the service: one request each, one after the other, with their real progress. */

import { asRecord, asText, parseJson } from '@/util/read'
import { rankWhy, whyOfStatus } from '@/util/upload-rules'
import { after } from '@/util/wait'
import type { FileRef, UploadFailure } from '@/wire/types'
import { absUrl, apiBase, backendToken, ensureBackendToken } from './backend'

/** It is with the service, and can be named in a message. */
export interface SentFile extends FileRef {
  /** Absolute. */
  url: string
}

export interface UploadedFile extends SentFile {
  /** Its position in the batch, and the file as it was picked. */
  idx: number
  picked: File
}

interface UploadBatchResult {
  uploaded: UploadedFile[]
  failedIdx: number[]
  failed: number
  authFailed: boolean
  why: UploadFailure | ''
}

type Stored = Omit<UploadedFile, 'idx' | 'picked'>

/** A line that has died says nothing, and one stuck upload would block every later send. */
const STALL_MS = 60_000

/** The reason for which a batch is aborted when it takes too long. */
export const TOO_LATE = 'timeout'

const underWay = new Set<AbortController>()

/** Once `batch` is aborted the request that runs is broken off, and no next file begins. */
export async function uploadStagedItems(
  files: readonly File[],
  batch: AbortController,
  onProgress: (fraction: number) => void,
  /** Before each file, with its position from 0. */
  onItem?: (index: number, count: number) => void,
): Promise<UploadBatchResult> {
  const { signal } = batch
  const uploaded: UploadedFile[] = []
  const failures = new Map<number, UploadFailure>()
  underWay.add(batch)
  await ensureBackendToken()

  for (const [idx, picked] of files.entries()) {
    if (!signal.aborted) onItem?.(idx, files.length)
    const send = () => post(picked, idx, signal, (part) => onProgress((idx + part) / files.length))
    let outcome = await send()
    if (outcome === 'auth' && !signal.aborted) {
      await ensureBackendToken()
      outcome = await send()
    }
    if (typeof outcome === 'object') uploaded.push({ ...outcome, idx, picked })
    else failures.set(idx, outcome)
  }

  underWay.delete(batch)
  const why = rankWhy([...failures.values()])
  const failedIdx = [...failures.keys()]
  return { uploaded, failedIdx, failed: failedIdx.length, authFailed: why === 'auth', why }
}

/** Nothing that is on its way may leave any more. */
export function abortUploads(): void {
  for (const batch of underWay) batch.abort()
}

/** `fetch` cannot tell how much of a body has gone. */
function post(file: File, index: number, signal: AbortSignal, onProgress: (fraction: number) => void) {
  return new Promise<Stored | UploadFailure>((resolve) => {
    const request = new XMLHttpRequest()
    let callOffStall = () => {}

    function end(outcome: Stored | UploadFailure): void {
      callOffStall()
      resolve(outcome)
    }

    const breakOff = () => end(signal.reason === TOO_LATE ? TOO_LATE : 'fail')

    function expectProgress(): void {
      callOffStall()
      callOffStall = after(STALL_MS, () => {
        end('unavailable')
        request.abort()
      })
    }

    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      expectProgress()
      if (lengthComputable && total > 0) onProgress(loaded / total)
    }
    request.onload = () => end(outcomeOf(request))
    request.onerror = () => end('unavailable')
    request.onabort = breakOff
    if (signal.aborted) return breakOff()
    signal.addEventListener('abort', () => request.abort())
    expectProgress()
    try {
      const name = encodeURIComponent(file.name || inventedName(file, index))
      request.open('POST', `${apiBase()}/upload?name=${name}&mime=${encodeURIComponent(file.type)}`)
      if (backendToken()) request.setRequestHeader('Authorization', `Bearer ${backendToken()}`)
      request.send(file)
    } catch {
      end('fail')
    }
  })
}

function outcomeOf({ status, responseText }: XMLHttpRequest): Stored | UploadFailure {
  const { ok, path, name, mime, url } = asRecord(parseJson(responseText))
  if (status >= 400 || ok !== true || !asText(path)) return whyOfStatus(status)
  return { path: asText(path), name: asText(name), mime: asText(mime), url: absUrl(asText(url)) }
}

function inventedName({ type }: File, index: number): string {
  return `pasted_${Date.now()}_${index}.${type.split('/')[1] || 'png'}`
}
