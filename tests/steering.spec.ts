/** Usage, model, depth, permission and sign-in: the screen claims nothing that the computer has not confirmed. */

import type { UpName } from '@/wire/types'
import type { Fields } from '../cloud/service'
import { agentsOf } from '../cloud/store'
import { openSettings, tracesOf } from './support/account'
import { type Cloud, type Device, expect, stopClock, test, textOf, watchPage } from './support/journey'

/**
 * One row of the table that drives a single shared journey. `thread` says whose settings to open,
 * `key` is the selector of the button under test, and `choice` is text found in the option to
 * pick.
 */
interface Control {
  name: string
  thread: string
  key: string
  choice: string
  /**
   * Used twice, to count the frames the page sends and to name the frames the service loses, so it
   * must be the exact type on the wire.
   */
  request: UpName
  /** What its key says at first, and while it waits. In the end it says the choice. */
  before: string
  /**
   * Where this equals `before`, the key goes on showing the old value until an answer comes; only
   * the model has a text of its own for waiting.
   */
  waiting: string
  /** How long it waits before it can be used again. */
  patienceMs: number
  /**
   * Laid over a copy of the request just sent: ids in the request stay as they were, while `type`
   * and the outcome replace its own.
   */
  refusal: Fields
  refused: string
}

/**
 * A `patienceMs` of 0 means the control can be used again straight away, so the second choice
 * follows without any time passing.
 */
const CONTROLS: Control[] = [
  {
    name: 'the model',
    thread: 'agent:atlas',
    key: '#setmodelbtn',
    choice: 'Sonnet 4.5',
    request: 'set_model',
    before: 'Default · Opus 4.5',
    waiting: 'Switching…',
    patienceMs: 22_000,
    refusal: { type: 'set_model_result', ok: false, reason: 'agent_rejected' },
    refused: 'The agent rejected that model',
  },
  {
    name: "the cloud assistant's depth",
    thread: 'assistant',
    key: '#mode',
    choice: 'Deep thinking',
    request: 'set_mode',
    before: 'Automatic',
    waiting: 'Automatic',
    patienceMs: 8000,
    refusal: { type: 'mode', effortOk: false },
    refused: 'Not changed',
  },
  {
    name: 'the permission',
    thread: 'agent:iris',
    key: '#permbtn',
    choice: 'Full (whole computer)',
    request: 'set_computer_agent',
    before: 'Can go online',
    waiting: 'Can go online',
    patienceMs: 0,
    refusal: { type: 'set_computer_agent_result', ok: false, error: 'Locked by its owner' },
    refused: 'Locked by its owner',
  },
]

/**
 * The assistant's settings open from a different button than an agent's, but both lead to the same
 * `#agentset`, which is awaited so callers can click inside it.
 */
async function openThreadSettings(device: Device, thread: string): Promise<void> {
  await device.open(thread)
  await device.page.click(thread === 'assistant' ? '#brainnamebtn' : '#chat-head-settings')
  await device.page.locator('#agentset').waitFor()
}

/** The app's frames of one name, also those that never reach the service. */
function watchRequests({ page }: Device, type: UpName): Fields[] {
  const sent: Fields[] = []
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      // The closing quote is part of the prefix, so watching `set_mode` does not also collect
      // `set_model`. It relies on `type` being the first field of the serialised frame.
      if (String(payload).startsWith(`{"type":"${type}"`)) sent.push(JSON.parse(String(payload)))
    }),
  )
  return sent
}

/** Comes back once the page has handled one more dashboard, which changes nothing. */
async function sameDashboardAgain({ page }: Device, cloud: Cloud): Promise<void> {
  // Needs `countDashboards` installed in the page. Without it this gives NaN, no count is greater
  // than NaN, and the poll below runs out of time.
  const seen = () => page.evaluate(() => Number(Reflect.get(window, 'dashboards')))
  const before = await seen()
  cloud.change(() => {})
  await expect.poll(seen).toBeGreaterThan(before)
}

/**
 * Playwright runs this inside the page, so it may use nothing from this module's scope. It runs
 * anew for each document, which starts the count at 0 again.
 */
function countDashboards(): void {
  // Kept before the replacement below, which would otherwise call itself without end.
  const parse = JSON.parse
  Reflect.set(window, 'dashboards', 0)
  JSON.parse = (text, reviver) => {
    const value = parse(text, reviver)
    // Counted while parsing, before the caller gets the value. A later `evaluate` therefore also
    // finds done whatever the page did synchronously with it.
    if (value?.type === 'dashboard') Reflect.set(window, 'dashboards', Reflect.get(window, 'dashboards') + 1)
    return value
  }
}

// Three rounds of the same choice: the first request is lost and times out, the second is lost too
// but the test answers it with a refusal, and the third reaches the service and is confirmed.
test.for(CONTROLS)('$name: never answered, refused, and confirmed', async (control, { device, cloud }) => {
  // With no path the page is not loaded yet, which leaves room to attach the frame watcher before
  // `visit` opens the socket.
  const phone = await device({ fakeClock: true, path: null })
  const { page } = phone
  const requests = watchRequests(phone, control.request)
  await phone.visit()
  await openThreadSettings(phone, control.thread)
  await stopClock(phone)
  // Exactly two, for the first two rounds. With one, the service could answer the second request
  // itself; with three, the last would never be confirmed.
  cloud.faults.lose(control.request, 2)

  async function choose(): Promise<void> {
    const asked = requests.length
    // A click on an open key would close its menu, and the option below could not be found.
    if ((await page.getAttribute(control.key, 'aria-expanded')) !== 'true') await page.click(control.key)
    await page.locator('.mdlrow, .permopt').filter({ hasText: control.choice }).click()
    // Waiting for the frame makes `requests.at(-1)` the request of this very choice, which the
    // refusal below is built from.
    await expect.poll(() => requests.length).toBe(asked + 1)
  }

  await choose()
  await textOf(phone, control.key).toContain(control.waiting)
  // The page's clock stands still, so its waiting ends only through this jump: 22 seconds for the
  // model, 8 for the depth.
  await page.clock.fastForward(control.patienceMs)

  await choose()
  cloud.faults.send({ ...requests.at(-1), ...control.refusal })
  await expect.poll(phone.toast).toContain(control.refused)
  await textOf(phone, control.key).toContain(control.before)

  await choose()
  await textOf(phone, control.key).toContain(control.choice)
  // The choice must also hold in a freshly loaded page, which has none of the earlier page's
  // memory. The clock runs again first, so that loading is not stuck on timers.
  await page.clock.resume()
  await phone.reload()
  await openThreadSettings(phone, control.thread)
  await textOf(phone, control.key).toContain(control.choice)
})

test('the second half of a double tap on a permission is not a tap on what lay below', async ({ phone }) => {
  await openThreadSettings(phone, 'agent:atlas')
  await phone.page.click('#permbtn')
  // The first click picks the option and the list goes away, so the second lands on whatever is
  // then under the pointer. No option may be left afterwards, which shows that the list was not
  // opened again.
  await phone.page.locator('.permopt', { hasText: 'Full' }).dblclick()
  await textOf(phone, '#permbtn').toContain('Full')
  expect(await phone.page.locator('.permopt').count()).toBe(0)
})

test('a permission that its sleeping computer never heard of is not announced later', async ({ phone, cloud }) => {
  // The refusal is not that of the sign-in that another computer was asked for.
  await phone.open('agent:otto')
  // Signing in and setting a permission use the same request type. Losing this one leaves the
  // sign-in open while the permission is tried on another computer.
  cloud.faults.lose('set_computer_agent')
  await phone.page.getByRole('button', { name: 'Sign in again' }).click()
  await textOf(phone, '#loginstrip').toContain('Asking “Office”')
  await openThreadSettings(phone, 'agent:atlas')
  const computer = cloud.me.computers.find(({ agents }) => agents.some(({ agentId }) => agentId === 'atlas'))
  // Changes the service's own record directly, without `cloud.change`, which is what other tests
  // use to bring the page a new dashboard.
  Object.assign(computer ?? {}, { online: false })
  await phone.page.click('#permbtn')
  await phone.page.locator('.permopt', { hasText: 'Full' }).click()
  await textOf(phone, '#status-error').toBe('That computer is offline.')

  const { computerId, agentKind, instanceId } = await cloud.until('set_computer_agent')
  const result = { type: 'set_computer_agent_result', action: 'setperm', ok: true }
  cloud.faults.send({ ...result, computerId, agentKind, instanceId })
  await expect.poll(phone.toast).toBe('Permission updated')
})

test('a double tap compacts once', async ({ phone, cloud }) => {
  await phone.open('agent:atlas')
  await phone.page.locator('#compactbtn').dblclick()
  // A marker: once this later message is in the journal, a second `/compact` from the double tap
  // would be there before it.
  await phone.say('Go on')
  await cloud.until('text', ({ text }) => text === 'Go on')
  expect(cloud.journal.frames('text').map(({ text }) => text)).toEqual(['/compact', 'Go on'])
})

test("an agent's depth is its own, shows in its header, and reaches the other devices", async ({ phone, desktop }) => {
  await desktop.open('agent:nova')
  await openThreadSettings(phone, 'agent:atlas')
  await phone.page.focus('#mode')
  // The first Enter and ArrowUp are abandoned with Escape; the second round is confirmed with
  // Enter. Only the confirmed move may count, so the depth ends at "high".
  for (const key of ['Enter', 'ArrowUp', 'Escape', 'Enter', 'ArrowUp', 'Enter']) await phone.page.keyboard.press(key)
  // `:focus` also demands that the keyboard user is back on the key after choosing.
  await textOf(phone, '#mode:focus').toBe('Thinking depth · high\u00a0▾')
  await textOf(phone, '#chat-head-summary').toBe('Can go online · Opus 4.5 · high')

  // Nova must keep its own "medium" although Atlas was just changed; the new depth shows on the
  // desktop once Atlas is opened there.
  await textOf(desktop, '#chat-head-summary').toBe('Can go online · GPT-5 Codex · medium')
  await desktop.open('agent:atlas')
  await textOf(desktop, '#chat-head-summary').toBe('Can go online · Opus 4.5 · high')
})

test('a conversation is compacted, and its context stays unread until the next turn', async ({ phone, cloud }) => {
  const { page } = phone
  // Holds the service's time, so the compacting state stays on screen until `skip` moves it on.
  cloud.freeze()
  await phone.open('agent:atlas')
  await phone.composer.fill('a draft')
  await page.getByRole('button', { name: 'Context 44% · open context and plan usage' }).click()
  await page.click('.us-ctx')
  // The figures agree with each other: 88.9k of 200k is 44.45 %, shown as 44%, the same as on the
  // button that opened the sheet.
  await textOf(phone, '#usheet').toMatch(/88\.9k \/ 200k \(44%\).*Messages65\.9k.*Max \(5x\).*Current session.*34%/)
  await page.click('.us-compact')

  await phone.bubble('/compact').waitFor()
  await textOf(phone, '#log > :last-child').toBe('Compacting conversation…')
  // Compacting sends its own message, so the unsent draft must still be in the composer.
  expect([await page.isDisabled('#compactbtn'), await phone.composer.inputValue()]).toEqual([true, 'a draft'])
  await cloud.skip(4500)
  await page.getByRole('separator', { name: 'Conversation compacted' }).waitFor()
  await page.getByRole('button', { name: 'Context · Not read since compacting' }).waitFor()
  expect(await page.locator('.cmp-live, #compactbtn:visible').count()).toBe(0)

  await phone.say('Go on')
  await cloud.until('reply_start', ({ turn }) => turn === 2)
  await cloud.skip(10_000)
  // Only a new turn brings a reading again: 24.2k of 200k is 12.1 %, shown as 12%.
  await textOf(phone, '.mobile-compact-context').toBe('Context 24.2k / 200k (12%)')
})

test('the stuck agent is signed in from the phone, after a refusal and a silence', async ({ device, cloud }) => {
  const phone = await device({ fakeClock: true })
  const key = phone.page.getByRole('button', { name: 'Sign in again' })
  cloud.freeze()
  await phone.open('agent:otto')
  await stopClock(phone)
  await textOf(phone, '#loginstrip').toContain('Codex on “Office” needs you to sign in again')

  // The first two requests get no answer from the service: the test refuses one by hand and lets
  // 45 seconds pass on the other. The third goes through.
  cloud.faults.lose('set_computer_agent', 2)
  await key.click()
  await textOf(phone, '#loginstrip').toContain('Asking “Office”')
  cloud.faults.send({ type: 'error', where: 'set_computer_agent', msg: 'Not now.' })
  await textOf(phone, '#loginstrip').toContain('Not now.')
  // The refusal belongs in the sign-in strip alone and must not appear a second time in the
  // general error line.
  expect(await phone.page.textContent('#status-error')).toBe('')

  await key.click()
  await phone.page.clock.fastForward(45_000)
  await textOf(phone, '#loginstrip').toContain('No answer from “Office”')

  await key.click()
  await cloud.until('set_computer_agent')
  await cloud.skip(1000)
  await textOf(phone, '#loginstrip').toContain('The Codex sign-in page is open')
  await cloud.skip(4000)
  await textOf(phone, '#loginstrip').toContain('Signed in.')
  // With the sign-in solved, the agent's row shows what still holds it up.
  await expect.poll(() => phone.row('agent:otto').textContent()).toContain('Out of quota')
  await phone.page.clock.fastForward(6000)
  await phone.page.locator('#loginstrip').waitFor({ state: 'hidden' })
})

test('a failed sign-in is no longer reported once the engine was signed in at the computer itself', async ({
  phone,
  cloud,
}) => {
  await phone.open('agent:otto')
  cloud.faults.lose('set_computer_agent')
  await phone.page.getByRole('button', { name: 'Sign in again' }).click()
  await textOf(phone, '#loginstrip').toContain('Asking “Office”')
  const outcome = { action: 'login', agentKind: 'codex', ok: false, note: 'login_timeout' }
  cloud.faults.send({ type: 'set_computer_agent_result', ...outcome })
  await textOf(phone, '#loginstrip').toContain('No one clicked “Authorize”')
  // Stands for a sign-in made elsewhere: the trouble vanishes from the agent's record, and the
  // strip with the failure must go without a tap.
  cloud.changeAgent('otto', { loginTrouble: undefined })
  await phone.page.locator('#loginstrip').waitFor({ state: 'hidden' })
})

test('figures that no dashboard renews: the bar dims them, the ring drops them', async ({ device, cloud }) => {
  const phone = await device({ fakeClock: true })
  const { page } = phone
  await phone.open('agent:iris')
  await stopClock(phone)
  await page.clock.fastForward(30_000)
  await textOf(phone, '#qcells').toBe('—5h—This week—')

  await phone.open('agent:otto')
  await page.click('#ringbtn')
  await textOf(phone, '#usheet').toContain('100%')
  // Refusing comes before dropping; otherwise the page could reconnect at once and get fresh
  // figures.
  cloud.faults.refuse()
  cloud.faults.drop()
  await page.locator('#condot.connecting').waitFor()
  await page.clock.fastForward(150_000)
  expect(await page.getAttribute('#quotabar.qstale', 'title')).toContain('Last read at')
  // Adds up to 330 seconds without a dashboard. After 150 the bar was only marked stale; now ring
  // and sheet are gone, while the bar still shows its last 100%.
  await page.clock.fastForward(180_000)
  await page.locator('#usheet').waitFor({ state: 'detached' })
  expect([await page.isVisible('#ringbtn'), await page.textContent('#qseg7 b')]).toEqual([false, '100%'])
})

test('what an agent has no source for is not shown, and the ring finds another place', async ({ phone, cloud }) => {
  await openThreadSettings(phone, 'agent:atlas')
  await phone.page.locator('#modegrp').waitFor()
  // A working directory of one space counts as none, so its group must disappear like those of the
  // two unavailable capabilities.
  cloud.changeAgent('atlas', { cwd: ' ', capabilities: { unavailable: ['quota', 'effortInjectable'] } })
  await phone.page.locator('#hright > #ringbtn').waitFor()
  expect(await phone.page.locator(':is(#quotabar, #modegrp, #agcwdgrp):visible').count()).toBe(0)
})

test('an unchanged dashboard of 40 agents touches nothing, whatever is open', async ({ device, cloud }) => {
  const five = agentsOf(cloud.me)
  // Eight computers with the five agents each make 40. The suffix keeps ids unique, so `atlas-7`
  // is Atlas on the last computer.
  cloud.me.computers = Array.from({ length: 8 }, (_, n) => ({
    computerId: `pc-${n}`,
    name: `Computer ${n}`,
    online: true,
    connectorVersion: '210',
    agents: five.map((agent) => ({
      ...agent,
      agentId: `${agent.agentId}-${n}`,
      loginTrouble: { at: 1, kind: 'expired' },
    })),
  }))
  cloud.freeze()
  const phone = await device({ fakeClock: true, path: null })
  const { page } = phone
  await page.addInitScript(countDashboards)
  await phone.visit()
  await phone.open('agent:atlas-7')
  await stopClock(phone)

  async function touchesOfADashboard(): Promise<string[]> {
    // One dashboard passes before the watch begins, so that work left over from opening a menu is
    // not counted against the second.
    await sameDashboardAgain(phone, cloud)
    const touches = await watchPage(phone)
    await sameDashboardAgain(phone, cloud)
    return touches()
  }

  await page.click('#modelchip')
  // The model list must have arrived, or its late arrival would count as a touch.
  await cloud.until('models', ({ status }) => status === 'fresh')
  await page.fill('#modelmenu input', 'claude-half')
  expect(await touchesOfADashboard()).toEqual([])
  // The counterpart to touching nothing: a real change must reach the open menu, yet leave the
  // half-typed search and its focus alone.
  cloud.changeAgent('atlas-7', { selectedModel: 'claude-haiku-4-5' })
  await textOf(phone, '#modelmenu .on').toContain('Haiku 4.5')
  expect(await page.inputValue('#modelmenu input:focus')).toBe('claude-half')

  await page.click('#ringbtn')
  expect(await touchesOfADashboard()).toEqual([])
  await page.keyboard.press('Escape')

  await page.click('#chat-head-settings')
  await page.click('#mode')
  expect(await touchesOfADashboard()).toEqual([])
  expect(await page.isVisible('#modemenu')).toBe(true)
  await page.click('#agentset .cdpx')

  await openSettings(phone)
  await page.click('#setpg-quota')
  await page.click('#brainbyo')
  await page.selectOption('#brainprov', 'deepseek')
  await page.fill('#brainkey', 'half-a-key')
  expect(await touchesOfADashboard()).toEqual([])
  // Another provider's key comes into use while this form is half filled. Its option label must
  // change, but the chosen provider, the typed key and the focus must stay.
  cloud.change((me) => Object.assign(me.byoKey, { set: true, provider: 'claude', saved: ['claude'] }))
  await textOf(phone, '#brainprov').toContain('Claude · in use')
  expect([await page.inputValue('#brainprov'), await page.inputValue('#brainkey:focus')]).toEqual([
    'deepseek',
    'half-a-key',
  ])
})

test.for(['en', 'ru', 'ar'])('the row above the composer holds at 320 px in "%s"', async (locale, { device }) => {
  const phone = await device({ locale })
  await phone.page.setViewportSize({ width: 320, height: 640 })
  await phone.open('agent:atlas')
  await phone.page.locator('#compactbtn').waitFor()
  // Sorted by left edge, because in Arabic the order on screen can run against the order in the
  // document.
  const keys = await phone.page
    .locator('#modelchip, #mobile-compact-controls > button')
    .evaluateAll((all) => all.map((key) => key.getBoundingClientRect().toJSON()).sort((a, b) => a.left - b.left))
  expect(keys).toHaveLength(4)
  for (const [at, { left, right, top, width, height }] of keys.entries()) {
    // Each key may overlap its left neighbour by half a pixel at most: after a right edge of 100,
    // a left edge of 99.5 passes and 99.4 fails. Equal tops prove a single row.
    const fits = left >= (keys[at - 1]?.right ?? 0) - 0.5 && right <= 320 && top === keys[0].top
    expect([fits, width >= 44, height >= 44]).toEqual([true, true, true])
  }
})

test('home shows usage only where there is some, and its key opens the settings', async ({ phone, cloud }) => {
  const { page, context } = phone
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await phone.open('agent:nova')
  await phone.backToList()
  expect(await page.isVisible('#quotabar')).toBe(false)
  // Nova alone brought no usage bar; naming Atlas as the assistant's agent brings his 34%. The
  // settings opened next are still Nova's.
  cloud.change((me) => Object.assign(me, { assistantAgentId: 'atlas' }))
  await page.locator('#quotabar', { hasText: '34%' }).waitFor()
  await page.click('#cosmos-agentset')
  await page.getByRole('dialog', { name: 'Nova · settings' }).waitFor()
  await page.getByRole('button', { name: 'Working directory /code/shop, tap to copy' }).click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('/code/shop')
  await page.keyboard.press('Escape')
  await page.locator('#cosmos-agentset:focus').waitFor()
})

test('a connector is updated', async ({ device, cloud }) => {
  const phone = await device({ fakeClock: true })
  cloud.freeze()
  await stopClock(phone)
  await phone.call('connector', 'startConnUpdate', { cloudId: 'office', name: 'Office' })
  await cloud.until('connector_update_status')
  await cloud.skip(3000)
  await expect.poll(phone.toast).toBe('Connector is already up to date')
})

test('the ring, its sheet and the compacting line do not outlive their person', async ({ phone, cloud }) => {
  cloud.changeAgent('atlas', { compacting: 1, loginTrouble: { at: 1, kind: 'expired' } })
  await phone.open('agent:atlas')
  await phone.page.click('#modelchip')
  await phone.page.fill('#modelmenu input', 'claude-private')
  await phone.page.locator('#ringbtn').press('Enter')
  await phone.page.locator('#usheet').waitFor()

  // The token is revoked before the socket closes, so the page cannot simply reconnect with it.
  cloud.faults.token({ revoke: true })
  cloud.faults.close(1008, 'auth')
  await phone.page.locator('#usheet').waitFor({ state: 'detached' })
  expect(await phone.page.locator('.cmp-live, #ringbtn:not([hidden])').count()).toBe(0)
  // Looks beyond what is visible: names, figures and the typed search text must also be gone from
  // the markup, the address, the fields and the storage.
  expect(
    await tracesOf(phone, ['Atlas', 'Studio', 'Opus', 'claude-private', '88.9k', '34%', '44%', 'demo@uvra.test']),
  ).toEqual([])
})
