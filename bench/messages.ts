/** A conversation to measure with: every third message is the user's, the replies go through all that Markdown has. */

import type { EntryDraft } from '../cloud/store'

const PROSE =
  'The build failed because two steps wrote the same file. I moved the second one behind the first, and all checks pass.'

const REPLIES = [
  `${PROSE} Nothing else had to change.`,
  `## What I found\n\n${PROSE}\n\n- The cache is **not** at fault\n- One test was *slow*\n- The rest is in \`notes.md\``,
  `Here is the change:\n\n\`\`\`ts\nexport function total(rows: Row[]): number {\n  return rows.reduce((sum, row) => sum + row.price, 0)\n}\n\`\`\`\n\nIt keeps the old name.`,
  `**Done.** Run \`npm test\` once more, or read the report at https://example.com/reports/latest first.`,
  '| step | before | after |\n|---|--:|--:|\n| install | 41 s | 12 s |\n| build | 18 s | 9 s |\n| test | 75 s | 44 s |\n\nAbout half.',
  `1. Open the settings\n2. Choose **Computers**\n3. Pair the new one\n\n${PROSE}`,
]

/** What tells message `n` from all others. */
export function tagOf(n: number): string {
  return `(no. ${n})`
}

export function message(n: number): EntryDraft {
  if (n % 3 === 0) return { r: 'me', text: `Could you look at the failing build once more? ${tagOf(n)}` }
  return { text: `${REPLIES[(n - Math.ceil(n / 3)) % REPLIES.length]} ${tagOf(n)}` }
}

export function messages(from: number, count: number): EntryDraft[] {
  return Array.from({ length: count }, (_, at) => message(from + at))
}

/** Piece `n` of a long reply, exactly `length` characters of Markdown. */
export function piece(n: number, length: number): string {
  const text = `${REPLIES[n % REPLIES.length]} ${tagOf(n)}\n\n`
  return text.padEnd(length, `${PROSE} `)
}
