/** Sheets and pages that no screen leads to: engines, adding, moving and removing an agent, and the work orders. */

import { agentsOf } from '../cloud/store'
import { type Device, expect, stopClock, test, textOf } from './support/journey'

const tap = ({ page }: Device, name: string | RegExp) => page.getByRole('dialog').getByRole('button', { name }).click()

test('the engines page switches one account at a time, and gives the screen back', async ({ phone, cloud }) => {
  const { page } = phone
  const card = (computer: string, kind: string) => `[data-computer="${computer}"] [data-engine="${kind}"]`
  cloud.freeze()
  await page.focus('#cosmos-settings')
  await phone.call('unlisted', 'openEnginesPage')
  await textOf(phone, card('studio', 'claude-code')).toMatch(/2\.1.*demo@uvra\.test.*Current session34%/)
  await textOf(phone, card('studio', 'codex')).toContain('Sign-in statusSigned in')

  await page.click(`${card('studio', 'claude-code')} button`)
  await page.click('.uicfm .cfmok')
  await cloud.until('set_computer_agent')
  await cloud.skip(1000)
  await expect.poll(() => page.locator('.engcard button:enabled').count()).toBe(1)
  cloud.changeAgent('atlas', { quota: { ageMs: 0, account: { email: 'other@uvra.test' } } })
  await cloud.skip(4000)
  await textOf(phone, `${card('studio', 'claude-code')} [role="status"]`).toContain('other@uvra.test')

  cloud.change((me) => me.computers.splice(0))
  await textOf(phone, '#engines-page').toContain('No computers online yet')
  await page.keyboard.press('Escape')
  await page.locator('[data-tab="chat"] #cosmos-settings:focus').waitFor()
})

test('an agent is added in a folder of choice, and the second of its kind is moved', async ({ phone, cloud }) => {
  const { page } = phone
  const ticked = () => page.locator('.choice[aria-pressed="true"] > b').allTextContents()
  const folderOf = (name: string) => expect.poll(() => agentsOf(cloud.me).find((one) => one.name === name)?.cwd)
  await phone.call('unlisted', 'addAgent', 'office')
  await expect.poll(phone.toast).toContain('No addable AI detected')

  await phone.call('unlisted', 'addAgent', 'studio')
  await tap(phone, 'Codex')
  const typed = page.getByLabel('Advanced')
  await typed.fill('/elsewhere')
  expect(await ticked()).toEqual([])
  await typed.fill(' ')
  expect(await ticked()).toEqual(['📁 New dedicated workspace (recommended)'])
  await typed.fill('/elsewhere')
  await tap(phone, 'Inherit “Nova”')
  await page.getByLabel('Name this assistant').fill(' ')
  await tap(phone, 'Add assistant')
  await folderOf('Codex').toBe('/code/shop')

  await phone.call('unlisted', 'moveAgent', 'agent:iris')
  await tap(phone, 'Save & reconnect')
  await page.getByLabel('Name a working folder').fill(' albums ')
  await tap(phone, 'Save & reconnect')
  await folderOf('Iris').toBe('albums')
  await folderOf('Atlas').toBe('/code/site')
})

test('a conversation goes only when its folder has gone', async ({ phone, cloud }) => {
  const kept = () => expect.poll(() => phone.stored('tamsel_hist'))
  const result = { type: 'set_computer_agent_result', action: 'remove_wipe', agentKind: 'claude-code', ok: true }
  async function remove(thread: string, how: RegExp): Promise<void> {
    await phone.call('unlisted', 'agentPanel', thread)
    await tap(phone, 'Remove assistant')
    await tap(phone, how)
  }
  cloud.say('agent:nova', 'Of Nova')
  cloud.say('agent:iris', 'Of Iris')
  await phone.open('agent:iris')
  await phone.bubble('Of Iris').waitFor()

  cloud.faults.lose('set_computer_agent')
  await remove('agent:iris', /^Delete with/)
  await phone.page.click('.uicfm .cfmok')
  cloud.faults.send({ ...result, computerId: 'office', instanceId: '2' })
  cloud.faults.send({ ...result, computerId: 'studio', instanceId: '1' })
  cloud.faults.send({ ...result, computerId: 'studio', instanceId: '2', ok: false, error: 'The folder is in use' })
  await expect.poll(phone.toast).toContain('The folder is in use')
  expect(await phone.bubbles()).toEqual(['Of Iris'])

  await remove('agent:nova', /^Remove connection only/)
  await phone.row('agent:nova').waitFor({ state: 'detached' })
  await remove('agent:iris', /^Delete with/)
  await phone.page.click('.uicfm .cfmok')
  await expect.poll(phone.bubbles).toEqual([])
  await kept().not.toContain('Of Iris')
  await kept().toContain('Of Nova')
})

test('the work orders are drilled into, and say so when they cannot be read', async ({ device, cloud }) => {
  const phone = await device({ fakeClock: true })
  const shown = () => textOf(phone, '#mirror')
  const failOnce = (status: number) => cloud.faults.http('/me/state-mirror', { status, times: 1 })
  async function tick(): Promise<void> {
    await phone.page.clock.fastForward(4001)
    await phone.call('unlisted', 'stateMirrorPaint')
  }
  await stopClock(phone)
  failOnce(500)
  await phone.call('unlisted', 'mirror')
  await shown().toContain('Connection failed')
  await tap(phone, 'Retry')
  await shown().toMatch(/spring sale onlineRunning1\/3 steps done.*Recently finished.*none oversized/)

  await tap(phone, 'spring sale')
  await tap(phone, '#0 Add the discount')
  await shown().toMatch(/Step 0Done.*src\/cart\.ts, 612 lines.*48 tests pass.*Claimed by Nova.*not enforced/s)
  failOnce(500)
  await tick()
  await shown().toMatch(/below is what we read last time.*48 tests pass/s)

  // The copy of one step is never shown for another.
  await tap(phone, 'Back')
  await shown().not.toContain('read last time')
  failOnce(500)
  await tap(phone, '#2 Publish')
  await shown().toBe('← BackStep 2Connection failedRetry')

  failOnce(401)
  await tick()
  await shown().toContain('Session expired')
  failOnce(503)
  await tick()
  await phone.page.locator('#mirror').waitFor({ state: 'hidden' })
  await tick()
  await shown().toContain('Unclaimed')
})
