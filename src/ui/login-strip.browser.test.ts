/*
 * These browser tests drive the sign-in strip and the attempt behind it through their exported
 * functions, with time moved by hand. Before each test a new strip is put under a header, a new
 * line is opened and any attempt left over is ended, because the attempt lives in a module and
 * outlasts a test. The variable `row` plays the agent's engine: the strip reads it through a
 * callback, so a test changes it and then triggers a redraw or an account check. A typical test
 * presses the button, hands in a result as if it came from the connector, and reads phase, text or
 * visibility.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import type { EngineRow } from '@/util/agent-normalize'
import { initBrainName } from '@/util/brain-name'
import { runWipeStep } from '@/util/wipe'
import type { Down } from '@/wire/types'
import { type FakeSocket, openLine, useFakeLine } from '../../tests/support/fake-line'
import { byId, h } from './dom'
import {
  checkAccount,
  engineLoginState,
  initLoginStrip,
  onLoginCloudError,
  onLoginResult,
  renderLoginStrip,
  startEngineLogin,
} from './login-strip'

/**
 * The version is exactly the lowest that `ENGINE` accepts for codex, so one less, 202, already
 * hides the strip.
 */
const OTTO: EngineRow = {
  computerId: 'office',
  computerName: 'Office',
  connectorVersion: '203',
  agentKind: 'codex',
  online: true,
  loginTrouble: { at: 1, kind: 'expired' },
}

/**
 * Both are read at each call of `getAgentRow`. Assigning them redraws nothing, so a test that
 * looks at the strip must first cause a render.
 */
let row: EngineRow
let isGone: boolean
let socket: FakeSocket

useFakeLine()
beforeEach(async () => {
  const header = h('header')
  document.body.replaceChildren(header)
  row = OTTO
  isGone = false
  socket = await openLine()
  setActiveBrain('agent:otto')
  const getDashAgents = () => [{ ...row, agentId: 'otto', name: 'Otto', cwd: '' }]
  initBrainName({ getDash: () => ({}), getDashAgents, getAgentName: () => 'Otto' })
  initLoginStrip({ after: header, getAgentRow: () => (isGone ? undefined : row) })
  // Runs the step that `attempt.ts` registers under this name, which drops the attempt and its
  // timer. It comes last because dropping it also redraws the strip, and that needs the deps and
  // agents set above.
  runWipeStep('re-login strip')
})

/**
 * Undefined when there is no attempt, and also when a plain sign-in failed but `row` has no
 * trouble.
 */
const phase = () => engineLoginState(row).phase
const requests = () => socket.framesOf('set_computer_agent').length

/**
 * The click reaches the handler even while the key is hidden or marked aria-disabled, so the guard
 * in `startLogin` is tested too. Advancing by zero lets the awaited send settle without using up
 * any phase's time.
 */
async function press(): Promise<void> {
  byId('loginstrip').querySelector('button')?.click()
  await vi.advanceTimersByTimeAsync(0)
}

/**
 * Without a `computerId` the result counts for whichever computer the attempt is on; only the
 * engine's kind is compared.
 */
function result(fields: Partial<Down<'set_computer_agent_result'>>): void {
  onLoginResult({ type: 'set_computer_agent_result', action: 'login', agentKind: 'codex', ok: true, ...fields })
}

// Each engine has its own minimum: 198 is enough for claude-code, though codex needs 203. The kind
// "constructor" checks that the lookup finds no inherited property.
test.each([
  [{}, true],
  [{ connectorVersion: '202' }, false],
  [{ agentKind: 'claude-code', connectorVersion: '198' }, true],
  [{ agentKind: 'constructor' }, false],
  [{ online: false }, false],
  [{ loginTrouble: undefined }, false],
])('for %j the strip shows: %s', (change, shown) => {
  row = { ...OTTO, ...change }
  renderLoginStrip()
  expect(byId('loginstrip').hidden).toBe(!shown)
})

// A refusal without a note means an old connector. An unknown note with `ok: true` changes
// nothing, nor does a result for another kind or another computer, so the phase stays "sending".
test.each([
  [{ note: 'login_ok' }, 'ok'],
  [{ note: 'login_failed', ok: false }, 'failed'],
  [{ ok: false }, 'old'],
  [{ note: 'constructor' }, 'sending'],
  [{ note: 'login_ok', agentKind: 'claude-code' }, 'sending'],
  [{ note: 'login_ok', computerId: 'studio' }, 'sending'],
])('two presses ask once, and the result %j means "%s"', async (fields, after) => {
  await press()
  await press()
  result(fields)
  expect([requests(), phase()]).toEqual([1, after])
})

test('silence ends every wait, a late answer still counts, and no other engine stays locked', async () => {
  // The same kind on another computer is another engine, so an attempt under way on the first one
  // locks it.
  const other = { ...OTTO, computerId: 'studio' }
  await press()
  await vi.advanceTimersByTimeAsync(45_000)
  expect(phase()).toBe('noreply')
  // The attempt outlives "noreply", so this answer is taken and starts the 360 s of "opened": at
  // 359 s it still holds, and one second later it becomes "timeout", which locks nobody.
  result({ note: 'login_opened' })
  await vi.advanceTimersByTimeAsync(359_000)
  expect([phase(), engineLoginState(other).locked]).toEqual(['opened', true])
  await vi.advanceTimersByTimeAsync(1000)
  expect([phase(), engineLoginState(other).locked]).toEqual(['timeout', false])
})

test('a failure is over once the engine works again, and does not return with the next trouble', async () => {
  await press()
  result({ note: 'login_timeout', ok: false })
  checkAccount(true)
  // Without trouble but offline: that does not prove that the engine works, so the failure must
  // survive this check.
  row = { ...OTTO, loginTrouble: undefined, online: false }
  checkAccount(true)
  // The trouble is put back before the phase is read, as `attemptOn` hides a failed sign-in from a
  // row that has none.
  row = OTTO
  expect(phase()).toBe('timeout')
  row = { ...OTTO, loginTrouble: undefined }
  checkAccount(true)
  expect(byId('loginstrip').hidden).toBe(true)
  row = OTTO
  renderLoginStrip()
  expect(byId('loginstrip').textContent).toContain('needs you to sign in again')
})

test('a failure is told only where the sign-in is needed, and goes with the agent where it was tried', async () => {
  await press()
  row = { ...OTTO, loginTrouble: undefined }
  result({ note: 'login_opened' })
  // The progress is still shown, but there is nothing left to press for, since the engine works
  // and this is no switch.
  expect([byId('loginstrip').hidden, byId('loginstrip').querySelector('button')?.hidden]).toEqual([false, true])
  result({ note: 'login_timeout', ok: false })
  // The failure is hidden from the row without trouble, yet still kept: a row of the same engine
  // that has trouble gets "timeout".
  expect([byId('loginstrip').hidden, phase(), engineLoginState(OTTO).phase]).toEqual([true, undefined, 'timeout'])
  isGone = true
  checkAccount(true)
  expect(engineLoginState(OTTO).phase).toBeUndefined()
})

test('the failed switch of an engine that works is told, and passes', async () => {
  row = { ...OTTO, loginTrouble: undefined }
  // Codex switches without a confirmation, and the phase is set before the first await, so the
  // result can follow at once.
  startEngineLogin(() => row)
  result({ note: 'login_timeout', ok: false })
  checkAccount(true)
  expect(phase()).toBe('timeout')
  await vi.advanceTimersByTimeAsync(120_000)
  expect(phase()).toBeUndefined()
})

test("the cloud's refusal is claimed only while the request is out; a line that is down is said so", async () => {
  expect(onLoginCloudError('not ours')).toBe(false)
  await press()
  // A refusal is cut to 240 characters. The phase is then "cloud", no longer "sending", so the
  // next press may start a new attempt.
  expect([onLoginCloudError('x'.repeat(300)), engineLoginState(row).text]).toEqual([true, 'x'.repeat(240)])
  socket.hangUp()
  await press()
  expect(phase()).toBe('notsent')
})

// The reading is judged 1000 ms after the sign-in. One that is 500 ms old was taken after it and
// counts; one of 60,000 ms was taken before it and leaves the strip waiting. A changed address
// counts at any age, but only if the earlier address is known.
test.each([
  ['a@x.test', 'b@x.test', 60_000, 'Done. Now using b@x.test'],
  ['a@x.test', 'a@x.test', 500, 'Still the same account, a@x.test'],
  ['a@x.test', 'a@x.test', 60_000, 'to switch the Codex account'],
  [undefined, 'b@x.test', 500, 'Signed in. Now using b@x.test'],
  [undefined, 'b@x.test', 60_000, 'to switch the Codex account'],
])('a switch from %s that finds %s in a reading %d ms old', async (before, found, ageMs, words) => {
  row = { ...OTTO, account: before ? { email: before } : undefined }
  startEngineLogin(() => row)
  result({ note: 'login_timeout' })
  // The button asks for a plain sign-in; the new attempt is a switch only because the failed one
  // on this engine was.
  await press()
  result({ note: 'login_ok' })
  await vi.advanceTimersByTimeAsync(1000)
  row = { ...OTTO, account: { email: found }, quota: { ageMs } }
  checkAccount(true)
  expect(byId('loginstrip').textContent).toContain(words)
  // Long enough for both outcomes: 20 s for a finding, or what remains of the 120 s that "verify"
  // waits.
  await vi.advanceTimersByTimeAsync(120_000)
  expect(phase()).toBeUndefined()
})
