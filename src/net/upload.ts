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

export interface UploadBatchResult {
  uploaded: UploadedFile[]
  failedIdx: number[]
  failed: number
  authFailed: boolean
  why: UploadFailure | ''
  /** The batch became void: send nothing and show nothing. */
  stale: boolean
}

export interface UploadOptions {
  /** Holds the running request, for whoever wants to abort it. */
  pool?: Set<XMLHttpRequest>
  /** Before each file, with its position from 0. */
  onItem?(index: number, count: number): void
  expired?(): boolean
}

type Progress = (fraction: number) => void
type Stored = Omit<UploadedFile, 'idx' | 'picked'>

/** A line that has died says nothing, and one stuck upload would block every later send. */
const STALL_MS = 60_000

const running = new Set<XMLHttpRequest>()

export async function uploadStagedItems(
  files: readonly File[],
  live: () => boolean,
  onProgress: Progress,
  { pool, onItem, expired }: UploadOptions = {},
): Promise<UploadBatchResult> {
  const uploaded: UploadedFile[] = []
  const failures = new Map<number, UploadFailure>()
  await ensureBackendToken()

  for (const [idx, picked] of files.entries()) {
    if (!live()) break
    onItem?.(idx, files.length)
    const send = () => post(picked, idx, pool, (part) => onProgress((idx + part) / files.length))
    let outcome = expired?.() ? 'timeout' : await send()
    if (outcome === 'auth' && live()) {
      await ensureBackendToken()
      if (live() && !expired?.()) outcome = await send()
    }
    if (typeof outcome === 'object') uploaded.push({ ...outcome, idx, picked })
    else failures.set(idx, expired?.() ? 'timeout' : outcome)
  }

  if (!live()) return { uploaded: [], failedIdx: [], failed: 0, authFailed: false, why: '', stale: true }
  const why = rankWhy([...failures.values()])
  const failedIdx = [...failures.keys()]
  return { uploaded, failedIdx, failed: failedIdx.length, authFailed: why === 'auth', why, stale: false }
}

export function abortUploads(): void {
  for (const request of running) request.abort()
}

/** `fetch` cannot tell how much of a body has gone. */
function post(file: File, index: number, pool: UploadOptions['pool'], onProgress: Progress) {
  return new Promise<Stored | UploadFailure>((resolve) => {
    const request = new XMLHttpRequest()
    let callOffStall = () => {}

    function end(outcome: Stored | UploadFailure): void {
      callOffStall()
      running.delete(request)
      pool?.delete(request)
      resolve(outcome)
    }

    function expectProgress(): void {
      callOffStall()
      callOffStall = after(STALL_MS, () => {
        end('unavailable')
        request.abort()
      })
    }

    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (!running.has(request)) return
      expectProgress()
      if (lengthComputable && total > 0) onProgress(loaded / total)
    }
    request.onload = () => end(outcomeOf(request))
    request.onerror = () => end('unavailable')
    request.onabort = () => end('fail')
    running.add(request)
    pool?.add(request)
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
