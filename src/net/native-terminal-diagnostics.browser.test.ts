import { expect, test } from 'vitest'
import { openLine, useFakeLine } from '../../tests/support/fake-line'
import {
  flushNativeTerminalDiagnostics,
  queueCallBlockedDiagnostic,
  queuePlaybackKilledDiagnostic,
} from './native-terminal-diagnostics'

useFakeLine()

test('the last 8 rows wait for a line, repeats folded and details cleaned, and go out once', async () => {
  for (let n = 0; n < 7; n++) queueCallBlockedDiagnostic('no_consent', `n ${n}.`)
  for (let n = 0; n < 120; n++) queueCallBlockedDiagnostic('starting_grace', 'ann@example.com')
  queuePlaybackKilledDiagnostic('speak_off', '')
  expect(await flushNativeTerminalDiagnostics()).toBe(0)

  const socket = await openLine()
  const flushing = [flushNativeTerminalDiagnostics(), flushNativeTerminalDiagnostics()]
  await Promise.all(flushing)
  const rows = socket.framesOf('client_voice_error').map((row) => `${row.step} ${row.detail} ${row.retry_count}`)
  expect([rows.length, rows[0], ...rows.slice(-2)]).toEqual([
    8,
    'no_consent n1 0',
    'starting_grace redacted 99',
    'unknown_reason none 0',
  ])
  expect(await flushNativeTerminalDiagnostics()).toBe(0)
})
