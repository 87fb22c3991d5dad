/**
 * The iPhone shell's album, share sheet and document preview. They get bytes, never an address or a token. Failures
 * are errors whose message is a fixed name: one of those below, or the plugin's own.
 */

import { shellPlugin } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'
import { within } from '@/util/wait'
import { dataUrlOf } from './harmless'
import { fetchMediaDoc } from './media-src'

type Plugin = 'NativeMediaSave' | 'NativeQuickLook'

/** The shell's own limits. */
export const SHARE_MAX_BYTES = 24 * 1024 * 1024
export const QUICKLOOK_MAX_BYTES = SHARE_MAX_BYTES

const PROBE_TIMEOUT_MS = 2500
const SHARES_FROM_VERSION = 2

/** Kept for the life of the page. So ask when a control is about to be offered, never at the start. */
const probes = new Map<Plugin, Promise<Record<string, unknown>>>()

export async function mediaSaveAvailable(): Promise<boolean> {
  return (await probe('NativeMediaSave')).available === true
}

export async function mediaShareAvailable(): Promise<boolean> {
  const { available, version } = await probe('NativeMediaSave')
  return available === true && Number(/^v(\d+)$/.exec(asText(version))?.[1]) >= SHARES_FROM_VERSION
}

export async function quickLookAvailable(): Promise<boolean> {
  return (await probe('NativeQuickLook')).available === true
}

/** The next question goes to the shell again. */
export function forgetProbes(): void {
  probes.clear()
}

/** `srcUrl` is the picture's source: inside a shell, the local address of bytes that the page holds. */
export async function saveImageBlobToAlbum(srcUrl: string, mime = ''): Promise<unknown> {
  const save = operation('NativeMediaSave', 'saveImageToAlbum')
  const blob = await (await fetch(srcUrl)).blob()
  return save({ dataBase64: await base64Of(blob, Infinity, 'empty_bytes'), mime: mime || blob.type })
}

/** Resolves when the sheet has closed, whatever the user did with it. */
export async function shareBlob(blob: Blob, name = '', mime = ''): Promise<unknown> {
  const share = operation('NativeMediaSave', 'shareFile')
  return share({ dataBase64: await base64Of(blob, SHARE_MAX_BYTES, 'empty_bytes'), name, mime: mime || blob.type })
}

/** Resolves when the user has closed the preview. It does not open for somebody who no longer `wants` it. */
export async function previewWithQuickLook(
  { url, name, mime }: { url: string; name: string; mime: string },
  wants = () => true,
): Promise<unknown> {
  const preview = operation('NativeQuickLook', 'preview')
  const blob = await fetchMediaDoc(url)
  if (typeof blob === 'string') throw new Error(blob === 'auth' ? 'auth' : 'fetch')
  const dataBase64 = await base64Of(blob, QUICKLOOK_MAX_BYTES, 'no_bytes')
  return wants() && preview({ name, mime, urlPath: new URL(url, location.href).pathname, dataBase64 })
}

/** Only the plugin's answer proves anything: on a handle every operation seems to exist. */
function probe(plugin: Plugin): Promise<Record<string, unknown>> {
  const ask = async () => asRecord(await within(PROBE_TIMEOUT_MS, operation(plugin, 'probe')(), undefined))
  const answer = probes.get(plugin) ?? ask().catch(() => ({}))
  probes.set(plugin, answer)
  return answer
}

function operation(plugin: Plugin, name: string): (...args: unknown[]) => Promise<unknown> {
  const handle = shellPlugin(plugin)
  const run = handle?.[name]
  if (!run) throw new Error('unavailable')
  return (...args) => run.apply(handle, args)
}

async function base64Of(blob: Blob, maxBytes: number, whenEmpty: string): Promise<string> {
  if (blob.size === 0) throw new Error(whenEmpty)
  if (blob.size > maxBytes) throw new Error('too_large')
  // Without its type, which may hold a comma.
  return (await dataUrlOf(blob.slice())).replace(/^[^,]*,/, '')
}
