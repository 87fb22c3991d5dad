import { expect, test, vi } from 'vitest'
import { initKeyboardFit } from './keyboard-fit'

test('the body shrinks for a keyboard, not for an address bar, and grows back', async () => {
  const viewport = visualViewport
  if (!viewport) throw new Error('This browser has no visual viewport')
  initKeyboardFit(viewport)
  async function cover(px: number) {
    vi.spyOn(viewport ?? { height: 0 }, 'height', 'get').mockReturnValue(innerHeight - px)
    viewport?.dispatchEvent(new Event('resize'))
    await new Promise(requestAnimationFrame)
    return document.body.style
  }

  expect((await cover(60)).cssText).toBe('')
  expect((await cover(61)).height).toBe(`${innerHeight - 61}px`)
  expect((await cover(0)).cssText).toBe('')
})

test('whoever zooms in to read gets no keyboard', async () => {
  const viewport = visualViewport
  if (!viewport) throw new Error('This browser has no visual viewport')
  initKeyboardFit(viewport)
  vi.spyOn(viewport, 'scale', 'get').mockReturnValue(2)
  vi.spyOn(viewport, 'height', 'get').mockReturnValue(innerHeight / 2)
  viewport.dispatchEvent(new Event('resize'))
  await new Promise(requestAnimationFrame)
  expect(document.body.style.cssText).toBe('')
})
