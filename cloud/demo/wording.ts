/** The small change of the demo's scripts: tool steps, and a person's words said back to them. */

import type { Tool } from '../turns/turn'

const QUOTE_MAX = 60

export function run(cmd: string): Tool {
  return { name: 'Bash', label: `Running ${cmd}`, input: { cmd } }
}

export function read(path: string): Tool {
  return { name: 'Read', label: `Reading ${path}`, input: { path } }
}

export function edit(path: string, add: number, del: number): Tool {
  return { name: 'Edit', label: `Editing ${path}`, input: { path, add, del } }
}

/** The beginning of `text` on one line, in quotation marks. */
export function quoted(text: string): string {
  const characters = [...text.replace(/\s+/g, ' ')]
  return `“${characters.slice(0, QUOTE_MAX).join('')}${characters.length > QUOTE_MAX ? '…' : ''}”`
}
