import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { t } from '@/i18n'
import { saveBackend } from '@/net/backend'
import { forgetProbes, mediaSaveAvailable, mediaShareAvailable, SHARE_MAX_BYTES } from '@/net/native-media'
import type { HistEntry } from '@/util/hist-entry'
import { initBubble } from './bubble'
import { createDocPane } from './cosmos-doc'
import { shareFromMsg } from './cosmos-save'
import { h } from './dom'
import { fileItemOf } from './file-item'
import { createRunPane } from './htmlrun'
import { mediaBubble } from './incoming-file'
import { initMediaMenu } from './media-menu'
import { closeMsgMenu, initMsgMenu } from './msg-menu'
import { initNotify } from './notify'
import { closeViewer, openViewer } from './viewer'
import { initViewerSave } from './viewer-save'

const log = document.body.appendChild(h('div'))
const toast = h('div')
const operation = () => vi.fn<(given?: unknown) => Promise<unknown>>()
const shell = { probe: operation(), saveImageToAlbum: operation(), shareFile: operation(), preview: operation() }
const FILE = { r: 'cc', kind: 'file', url: '/uploads/a.docx', name: 'a.docx', mime: 'application/msword' } as const
let status = 200

initBubble(log)
initNotify(toast, null)
initMsgMenu(log)
initMediaMenu(log)

beforeEach(() => {
  forgetProbes()
  saveBackend({ mode: 'cloud', token: 'mine' })
  for (const mock of Object.values(shell)) mock.mockReset().mockResolvedValue({})
  shell.probe.mockResolvedValue({ available: true, version: 'v2' })
  const Plugins = { NativeMediaSave: shell, NativeQuickLook: shell }
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, getPlatform: () => 'ios', Plugins })
  vi.stubGlobal('fetch', async () => new Response('hi', { status, headers: { 'content-type': 'image/x,y' } }))
  status = 200
  toast.textContent = ''
})

const itemOf = (entry: HistEntry) => fileItemOf(mediaBubble(entry).querySelector('a') ?? h('a'))
const finger = (el: Element | null, type: string) =>
  el?.dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, pointerType: 'touch' }))

test.each([
  ['v1', async () => ({ available: true, version: 'v1' }), [true, false]],
  ['v12', async () => ({ available: true, version: 'v12' }), [true, true]],
  ['v2b', async () => ({ available: true, version: 'v2b' }), [true, false]],
  ['"true"', async () => ({ available: 'true', version: 'v2' }), [false, false]],
  ['not implemented', () => Promise.reject(new Error('not implemented')), [false, false]],
  ['nothing', () => new Promise(() => {}), [false, false]],
])('a probe that answers %s is asked once', async (_, answer, can) => {
  vi.useFakeTimers()
  shell.probe.mockImplementation(answer)
  const answers = Promise.all([mediaSaveAvailable(), mediaShareAvailable()])
  await vi.advanceTimersByTimeAsync(2500)
  expect([await answers, shell.probe.mock.calls.length]).toEqual([can, 1])
})

test("a file's menu offers sharing, which hands over its bytes", async () => {
  finger(mediaBubble(FILE).firstElementChild, 'pointerdown')
  await expect.element(page.getByRole('menu')).toHaveTextContent(/^Share \/ Save$/)
  document.querySelector<HTMLElement>('[data-mm="share"]')?.click()
  await expect
    .poll(() => shell.shareFile.mock.calls)
    .toEqual([[{ dataBase64: 'aGk=', name: FILE.name, mime: FILE.mime }]])
  // On a busy machine the tap says for a moment that it waits for its code.
  await expect.poll(() => toast.textContent).toBe('')
  closeMsgMenu()
})

test.each([
  ['v2', [[{ dataBase64: 'aGk=', name: 'a.html', mime: 'text/html' }]], 0],
  ['v1', [], 1],
])('a running page is shared where the shell can, and else downloaded: %s', async (version, shared, downloads) => {
  shell.probe.mockResolvedValue({ available: true, version })
  const download = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const pane = createRunPane(() => {})
  await pane.open(itemOf({ ...FILE, name: 'a.html', mime: 'text/html' }), new AbortController().signal)
  pane.root.querySelector<HTMLElement>('.htmlrun-save')?.click()
  await expect.poll(() => [shell.shareFile.mock.calls, download.mock.calls.length]).toEqual([shared, downloads])
})

test('a picture behind a chip is fetched with the token, like any other', async () => {
  const dot = new OffscreenCanvas(1, 1)
  dot.getContext('2d')
  vi.stubGlobal('fetch', async () => new Response(await dot.convertToBlob()))
  openViewer(itemOf({ ...FILE, url: '/uploads/a.gif', name: 'a.gif', mime: '' }))
  await expect.poll(() => document.querySelector('#viewerImg')?.getAttribute('src')).toMatch(/^blob:/)
  closeViewer()
})

test('what cannot be shared is told', async () => {
  status = 401
  await shareFromMsg({ url: `${location.origin}/uploads/a` })
  expect(toast.textContent).toBe(t('msgmenu.share_fail'))
  await shareFromMsg({ src: new Blob([new Uint8Array(SHARE_MAX_BYTES + 1)]) })
  expect([toast.textContent, shell.shareFile.mock.calls]).toEqual([t('msgmenu.share_too_big', { mb: 24 }), []])
})

test.each([
  ['', 'cosmos.save.ok'],
  ['permission_denied', 'cosmos.save.denied'],
  ['save_failed', 'cosmos.save.fail'],
] as const)('only a resting finger raises the save key; the answer %j', async (refusal, told) => {
  vi.useFakeTimers()
  if (refusal) shell.saveImageToAlbum.mockRejectedValue(new Error(refusal))
  const img = h('img', { src: 'data:,' })
  const layer = h('div', null, img)
  const key = () => layer.querySelector<HTMLElement>('.show > button')
  initViewerSave(layer, img)
  for (const type of ['pointerdown', 'pointermove']) finger(img, type)
  await vi.advanceTimersByTimeAsync(500)
  expect(key()).toBeNull()

  finger(img, 'pointerdown')
  await vi.advanceTimersByTimeAsync(500)
  vi.useRealTimers()
  finger(img, 'pointerup')
  finger(key(), 'pointerdown')
  for (const _ of ['tap', 'impatient tap']) key()?.click()
  await expect.poll(() => [toast.textContent, key()]).toEqual([t(told), null])
  expect(shell.saveImageToAlbum.mock.calls).toMatchObject([[{ dataBase64: 'aGk=' }]])
})

test.each([
  [200, '', ['cosmos.doc.open_preview']],
  [200, 'unsupported', ['cosmos.doc.cannot_open', 'cosmos.doc.open_with_system']],
  [200, 'busy', ['cosmos.doc.cannot_open', 'cosmos.doc.failed', 'cosmos.doc.open_with_system']],
  [401, '', ['media.relogin']],
])("a document for the shell's preview: status %i, answer %j", async (answered, refusal, shown) => {
  status = answered
  if (refusal) shell.preview.mockRejectedValue(new Error(refusal))
  const pane = createDocPane(() => {})
  await pane.open(itemOf(FILE), new AbortController().signal)
  expect(Array.from(pane.root.querySelectorAll<HTMLElement>('.live[data-i18n]'), (el) => el.dataset.i18n)).toEqual(
    shown,
  )
  const handed = { name: FILE.name, mime: FILE.mime, urlPath: FILE.url, dataBase64: 'aGk=' }
  expect(shell.preview.mock.calls).toEqual(answered === 200 ? [[handed]] : [])
})
