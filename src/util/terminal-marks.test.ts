/*
 * Checks which terminal marks vanish from printed text and which lookalikes stay.
 */
import { expect, test } from 'vitest'
import { withoutTerminalMarks } from './terminal-marks'

const ESC = '\u001b'

test.each([
  [`${ESC}[1m${ESC}[46m RUN ${ESC}[49m${ESC}[22m v4\n${ESC}[38;5;196m×${ESC}[0m a[0m`, ' RUN  v4\n× a[0m'],
  [`${ESC}[2K${ESC}[1Gdone${ESC}[?25h`, 'done'],
  [`see ${ESC}]8;;https://a.example\u0007here${ESC}]8;;\u0007`, 'see here'],
  [`see ${ESC}]8;;https://a.example${ESC}\\here${ESC}]8;;${ESC}\\`, 'see here'],
  [`a\n[x] b\t[1m ${ESC}`, `a\n[x] b\t[1m ${ESC}`],
])('%j', (printed, read) => {
  // The last row holds an escape, yet its brackets follow no control character but a tab, which is
  // whitespace.
  expect(withoutTerminalMarks(printed)).toBe(read)
})
