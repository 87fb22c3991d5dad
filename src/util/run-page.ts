/** Pages that an assistant made: which version a file is, and the document as which it runs. */

/** "chart_v2.HTML" is version 2 of "chart" with the ending ".html"; "chart.html" is its version 1. */
export function versionOf(name: string): { root: string; v: number; ext: string } {
  const [, root = '', digits = '1', ext = ''] = /^(.*?)(?:_v(\d{1,3}))?(\.[^./]+)?$/s.exec(name.trim()) ?? []
  return { root, v: Number(digits), ext: ext.toLowerCase() }
}

/** To a page without an address of its own, "#part" means a part of the app: it would open the app in a new window. */
const FOLLOW_FRAGMENTS = `addEventListener('click', (click) => {
  const to = click.target.closest?.('a[href^="#"]')?.getAttribute('href')
  if (!to || click.defaultPrevented) return
  click.preventDefault()
  location.replace('about:srcdoc' + to)
})
document.currentScript.remove()`

/** Every other link opens a window of its own: from a frame that has gone elsewhere there would be no way back. */
export function runDocOf(html: string): string {
  // Before its type, anything would put the page into quirks mode.
  const start = /<head(?:\s[^<>]*)?>/i.exec(html) ?? /^\s*<!doctype[^>]*>/i.exec(html)
  const at = start ? start.index + start[0].length : 0
  return `${html.slice(0, at)}<base target="_blank"><script>${FOLLOW_FRAGMENTS}</script>${html.slice(at)}`
}
