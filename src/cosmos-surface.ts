/** Puts the stars behind a standalone page, once the page is usable. Without their library the page stays as it is. */

import { showStars } from './pages/star-field'

if (document.readyState === 'complete') fetchLibrary()
else addEventListener('load', fetchLibrary)

function fetchLibrary(): void {
  const onload = () => window.THREE && showStars(window.THREE)
  document.head.append(Object.assign(document.createElement('script'), { src: '/vendor/three.js', onload }))
}
