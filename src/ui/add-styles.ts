/** How a room's style sheet reaches the built page. The build writes the calls: see `tools/rooms.ts`. */

const added = new Set<string>()

export function addStyles(css: string): void {
  if (added.has(css)) return
  added.add(css)
  document.head.appendChild(document.createElement('style')).textContent = css
}
