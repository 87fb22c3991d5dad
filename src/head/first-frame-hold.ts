/** In the iPhone shell, hides the web composer from the first frame until the native one takes over or gives up. */

const HOLD_MS = 8000

// Only the iPhone shell serves the page from a scheme of its own.
if (!/^https?:$/.test(location.protocol)) {
  document.documentElement.dataset.nativeShell = '1'
  setTimeout(() => {
    if (!window.__uvraNativeSurfaceLive) delete document.documentElement.dataset.nativeShell
  }, HOLD_MS)
}

export {}
