/*
 * Feeds status frames of one computer through a fake clock to pin the one-minute silence limit,
 * and checks the version comparison against a table.
 */
import { expect, test, vi } from 'vitest'
import { applyConnUpdateStatus, connUpdates, connVerState } from './connector-update'

const status = (state: string) => applyConnUpdateStatus({ type: 'connector_update_status', computerId: 'pc', state })

test('every step of an update has a minute, and its end needs no watch', () => {
  vi.useFakeTimers()
  status('downloading')
  vi.advanceTimersByTime(59_000)
  // A step arms the watchdog anew: sent at 59 s, this one moves the limit to 119 s.
  status('restarting')
  vi.advanceTimersByTime(59_000)
  expect(connUpdates.pc).toEqual({ is: 'updating', step: 'restarting' })
  vi.advanceTimersByTime(1000)
  expect(connUpdates.pc).toEqual({ is: 'failed', reason: 'timeout' })

  status('downloading')
  status('uptodate')
  vi.advanceTimersByTime(60_000)
  expect(connUpdates.pc).toBeUndefined()
})

// '12.1' and '12.9' both parse to 12, a lead of 0; 'alpha' gives NaN, so inequality decides.
test.each([
  ['12', '13', true, { show: true, outdated: true }],
  ['13', '12', true, { outdated: false }],
  ['12.1', '12.9', true, { outdated: false }],
  ['alpha', 'beta', true, { outdated: true }],
  ['', '13', true, { show: true, known: false, outdated: true }],
  ['', '13', false, { show: false }],
  ['12', ' ', true, { show: false }],
])('"%s" against "%s", online: %s', (connectorVersion, newest, online, state) => {
  expect(connVerState({ connectorVersion, online }, newest)).toMatchObject(state)
})
