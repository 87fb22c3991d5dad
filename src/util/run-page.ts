/** Pages that an assistant made: which version a file is, and the document as which it runs. */

/** "chart_v2.HTML" is version 2 of "chart" with the ending ".html"; "chart.html" is its version 1. */
export function versionOf(name: string): { root: string; v: number; ext: string } {
  const [, root = '', digits = '1', ext = ''] = /^(.*?)(?:_v(\d{1,3}))?(\.[^./]+)?$/s.exec(name.trim()) ?? []
  return { root, v: Number(digits), ext: ext.toLowerCase() }
}

/**
 * `furnish` runs before anything of the page. Links open a window of their own: from a frame that has gone elsewhere there
 * would be no way back. A relative address would name a part of the app, so it leads nowhere, and "#part" to this page.
 */
export function runDocOf(html: string, furnish = ''): string {
  // Before its type, anything would put the page into quirks mode.
  const start = /<head(?:\s[^<>]*)?>/i.exec(html) ?? /^\s*<!doctype[^>]*>/i.exec(html)
  const at = start ? start.index + start[0].length : 0
  // The first address counts, and a page may have brought one.
  const address = /<base\s[^>]*href/i.test(html) ? '' : ' href="about:srcdoc"'
  return `${html.slice(0, at)}<base${address} target="_blank"><script>${furnish}</script>${html.slice(at)}`
}
