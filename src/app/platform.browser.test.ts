import { afterEach, expect, test, vi } from 'vitest'
import { closePrivacyDoc, NA, openPrivacyDoc } from './platform'

afterEach(closePrivacyDoc)

test.each([
  ['/terms.html', '/terms.html'],
  [undefined, '/privacy.html'],
  ['//elsewhere.test/terms.html', '/privacy.html'],
  ['/uploads/page.html', '/privacy.html'],
])('the overlay for %s shows %s, and a second one does not open', (path, shown) => {
  openPrivacyDoc(path)
  openPrivacyDoc('/licenses.html')
  expect([...document.querySelectorAll('#privacydoc iframe')].map((frame) => frame.getAttribute('src'))).toEqual([
    shown,
  ])
})

test('audio holds reach the shell, and a shell that refuses them does no harm', () => {
  const begin = vi.fn(async () => ({}))
  const end = vi.fn(() => Promise.reject(new Error('not implemented')))
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, Plugins: { AudioSession: { begin, end } } })
  NA.recOn()
  NA.playOff()
  expect([begin.mock.calls, end.mock.calls]).toEqual([[[{ mode: 'record' }]], [[{ mode: 'playback' }]]])
})
