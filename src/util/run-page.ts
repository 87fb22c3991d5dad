/** Pages that an assistant made: which version a file is, and the document as which it runs. */

/** "chart_v2.HTML" is version 2 of "chart" with the ending ".html"; "chart.html" is its version 1. */
export function versionOf(name: string): { root: string; v: number; ext: string } {
  const [, root = '', digits = '1', ext = ''] = /^(.*?)(?:_v(\d{1,3}))?(\.[^./]+)?$/s.exec(name.trim()) ?? []
  return { root, v: Number(digits), ext: ext.toLowerCase() }
}

/** Every link opens a window of its own: from a frame that has gone elsewhere there would be no way back. */
export function runDocOf(html: string): string {
  const head = /<head(?:\s[^>]*)?>/i.exec(html)
  const at = head ? head.index + head[0].length : 0
  return `${html.slice(0, at)}<base target="_blank">${html.slice(at)}`
}
