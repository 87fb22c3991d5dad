/**
 * The iPhone's keyboard covers the page instead of resizing it. This shrinks the body to what stays visible, until all
 * iPhones heed the page's `interactive-widget` (WebKit bug 319903, mended in July 2026).
 */

import { inNextFrame } from './frame'

/** Smaller differences are address bars and scroll bounce. */
const KEYBOARD_MIN_PX = 60

export function initKeyboardFit(viewport: VisualViewport): void {
  function fit() {
    const { height, offsetTop, scale } = viewport
    const isZoomed = Math.abs(scale - 1) > 0.01
    const keyboard = innerHeight - height * scale - (isZoomed ? 0 : offsetTop)
    // Whoever zooms in to read has a smaller viewport, too. Above a keyboard the page stays as it was.
    if (isZoomed && keyboard > KEYBOARD_MIN_PX) return
    const styles = {
      height: `${height}px`,
      '--vv-kb': `${keyboard}px`,
      // The strip at the screen's lower edge lies under the keyboard.
      '--safe-b': '0px',
      'min-height': '0',
      bottom: 'auto',
      // A transform also makes the body the frame of the fixed overlays, so that they shrink with it.
      transform: `translateY(${offsetTop}px)`,
    }
    return () => {
      for (const [name, value] of Object.entries(styles)) {
        document.body.style.setProperty(name, keyboard > KEYBOARD_MIN_PX ? value : null)
      }
    }
  }

  for (const type of ['resize', 'scroll']) viewport.addEventListener(type, () => inNextFrame(fit))
}
