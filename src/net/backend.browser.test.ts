/*
 * Checks how a saved choice of backend turns into socket addresses, request addresses and a token,
 * and which addresses of received files are let through. The choice is state of the module, so a
 * row that depends on it saves its own first.
 */
import { expect, test, vi } from 'vitest'
import { absUrl, apiBase, backendToken, ensureBackendToken, saveBackend, wsUrl } from './backend'
import { safeRelayUrl } from './relay-url'
import { buildWs } from './url'

test.each([
  ['box:81', 'http:', 'ws://box:81/ws?t=a%26b'],
  ['box:81', 'app:', 'wss://box:81/ws?t=a%26b'],
  ['WSS://box/base//ws/', 'http:', 'wss://box/base/ws?t=a%26b'],
  ['http://box/', 'http:', 'ws://box/ws?t=a%26b'],
  ['https://box', 'http:', 'wss://box/ws?t=a%26b'],
  ['ws://box', 'https:', 'wss://box/ws?t=a%26b'],
  ['wss://', 'https:', ''],
])('the socket of "%s" from a page on %s', (endpoint, protocol, address) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  expect(buildWs(endpoint, 'a&b', protocol)).toBe(address)
})

// Without an endpoint the local mode has no socket, yet `apiBase` falls back to the page's origin.
test.each([
  [{ mode: 'local', endpoint: 'wss://box:81/ws' }, 'https://box:81', 'wss://box:81/ws?t='],
  [{ mode: 'local', endpoint: 'box', token: 'x' }, 'http://box', 'ws://box/ws?t=x'],
  [{ mode: 'local' }, location.origin, ''],
  [{ mode: 'odd', endpoint: 'box', token: 'x' }, location.origin, `ws://${location.host}/ws?t=x&work=1`],
])('the addresses of %j', (config, base, socket) => {
  saveBackend(config)
  expect([apiBase(), wsUrl()]).toEqual([base, socket])
  expect(['/a', 'a', '//a', 'BLOB:a', ''].map(absUrl)).toEqual([`${base}/a`, `${base}/a`, `${base}//a`, 'BLOB:a', ''])
})

// The placeholder counts as no token, so that row goes on to the anonymous call. The local mode
// returns before it looks at either.
test.each([
  ['cloud', 'injected', 'injected'],
  ['cloud', '__WS_TOKEN__', 'minted'],
  ['local', 'injected', ''],
])('in the mode "%s" a page that carries "%s" gets the token "%s"', async (mode, injected, token) => {
  vi.stubGlobal('__WST', injected)
  vi.stubGlobal('fetch', async () => Response.json({ token: 'minted' }))
  saveBackend({ mode })
  await ensureBackendToken()
  expect(backendToken()).toBe(token)
})

// Of a foreign address the path and query are kept and put behind the saved base. URL parsers drop
// tabs and read %2e as a dot, so those spellings would climb out of /uploads/ too.
test.each([
  [' https://elsewhere.test:8/uploads/a.png?v=1 ', 'https://box/base/uploads/a.png?v=1'],
  ['voice/a.wav', 'https://box/base/voice/a.wav'],
  ['blob:made-here', 'blob:made-here'],
  ['/uploads', ''],
  ['/Uploads/a', ''],
  ['//elsewhere.test/uploads/a', ''],
  ['wss://box/uploads/a', ''],
  ['javascript:/uploads/a', ''],
  ['/uploads/../me/history', ''],
  ['/uploads/%2e%2e/me/history', ''],
  ['/uploads/.%2E\\me/history', ''],
  ['/uploads/.\t./me/history', ''],
  [undefined, ''],
])('the received file %j', (received, url) => {
  saveBackend({ mode: 'local', endpoint: 'https://box/base' })
  expect(safeRelayUrl(received)).toBe(url)
})
