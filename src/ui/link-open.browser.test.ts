import { afterEach, expect, test, vi } from 'vitest'
import { h } from './dom'
import { initLinkOpen } from './link-open'
import { renderMarkdown } from './mdrender'

afterEach(() => {
  delete window.Capacitor
})

test.each([
  ['a browser', false, true, false],
  ['a shell without the plugin', true, false, false],
  ['a shell', true, true, true],
])('in %s a link does exactly one thing', (_where, native, hasPlugin, inApp) => {
  const open = vi.fn(async () => {})
  window.Capacitor = { isNativePlatform: () => native, Plugins: hasPlugin ? { Browser: { open } } : {} }
  const leavesApp = vi.fn((click: Event) => click.preventDefault())
  const log = h('div', { onclick: leavesApp })
  initLinkOpen(log)
  renderMarkdown('See **https://example.com/a**.', log)

  log.querySelector('a')?.click()
  expect(open.mock.calls).toEqual(inApp ? [[{ url: 'https://example.com/a' }]] : [])
  expect(leavesApp).toHaveBeenCalledTimes(inApp ? 0 : 1)
})
