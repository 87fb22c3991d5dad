/** The local mode: the members of one's own server, and the engine of each. */

import { tracesOf } from './support/account'
import { type Cloud, type Device, expect, stopClock, test, textOf } from './support/journey'

/**
 * The page is pointed at the test's cloud as if it were the user's own server; the fake clock
 * serves the waits for a confirmation.
 */
const onOwnServer = (cloud: Cloud) => ({
  fakeClock: true,
  storage: { ew_backend: JSON.stringify({ mode: 'local', endpoint: cloud.url, token: cloud.token() }) },
})

/**
 * Goes past the list and calls the page's own function by name.
 */
const openMember = (device: Device, id: string) => device.call('unlisted', 'pickThreadLocal', id)

test('the engine: a secret is sent once, and a refused switch shows what is true', async ({ device, cloud }) => {
  const inCloud = await device()
  await inCloud.page.click('#cosmos-agentset')
  await inCloud.page.locator('#enggrp').waitFor({ state: 'attached' })
  // The group exists in the page but is hidden, as engines are not chosen in the cloud mode.
  expect(await inCloud.page.isVisible('#enggrp')).toBe(false)

  const phone = await device(onOwnServer(cloud))
  const { page } = phone
  await page.click('#cosmos-agentset')
  await page.selectOption('#engtype', 'anthropic-api')
  await page.click('#engsave')
  await expect.poll(phone.toast).toBe('Paste a token / API key first')
  await page.fill('#engkey', ' secret-0123456789 ')
  await page.fill('#engbase', 'https://<b>.test')
  // As a new connection would repeat it.
  cloud.faults.send({ type: 'brain_settings', brain: 'assistant', backend: cloud.me.backends.assistant })
  // The cloud repeats its old settings while the form is half filled; the choice not yet saved
  // must survive.
  cloud.faults.send({ type: 'catchup' })
  await expect.poll(phone.toast).not.toContain('Paste a token')
  expect(await page.inputValue('#engtype')).toBe('anthropic-api')
  await page.click('#engsave')
  // Only the last four characters come back, 6789 of secret-0123456789, and the address with its
  // markup is shown as text.
  await textOf(phone, '#engstatus').toMatch(/API key.*on file …6789 \(forwarding https:\/\/<b>\.test）.*real money/)
  // One entry with the blanks trimmed: the secret went out once.
  expect(cloud.journal.frames('set_backend')).toMatchObject([{ brain: 'assistant', secret: 'secret-0123456789' }])
  expect(await tracesOf(phone, ['secret-0123'])).toEqual([])

  // A key typed but not saved belongs to this thread; it must not appear in another, nor be there
  // on return.
  await page.fill('#engkey', 'meant for this thread')
  await openMember(phone, 'agent:atlas')
  await textOf(phone, '#engstatus').toContain('Engine settings not loaded yet')
  await openMember(phone, 'assistant')
  expect([await page.inputValue('#engtype'), await page.inputValue('#engkey')]).toEqual(['anthropic-api', ''])

  await phone.setOffline(true)
  await page.locator('#condot.connecting').waitFor({ state: 'attached' })
  // Offline the switch cannot be made, so the field falls back to the engine that is in force.
  await page.selectOption('#engtype', 'claude-sub')
  await expect.poll(() => page.inputValue('#engtype')).toBe('anthropic-api')
})

test('a member is added after a silence, edited, and let go', async ({ device, cloud }) => {
  const phone = await device(onOwnServer(cloud))
  const { page } = phone
  const tap = (name: string) => page.getByRole('button', { name }).click()
  await stopClock(phone)
  await phone.call('unlisted', 'memberForm')
  await page.click('#memberadd')
  await tap('Codex · Needs sidecar')
  await expect.poll(phone.toast).toBe('Start its sidecar first.')
  await tap('General assistant')
  // "assistant" is taken by the first member, so the proposed id gets a number.
  expect(await page.inputValue('#m_id')).toBe('assistant2')

  await tap('Connect a remote agent')
  // The id is cleaned before it is sent: this one becomes "far-away", by which it is opened below.
  await page.fill('#m_id', ' Far-Away! ')
  await page.click('#membersave')
  await expect.poll(phone.toast).toBe('A remote member needs an endpoint')
  await page.fill('#m_endpoint', 'far.test')
  await page.fill('#m_token', 'its token')
  // The request is lost, so the form has to stay filled for the second save, which uses the same
  // entries.
  cloud.faults.lose('add_brain')
  await page.click('#membersave')
  await page.clock.fastForward(10_000)
  await textOf(phone, '#status-error').toContain('No confirmation from the cloud within 10 seconds')
  await page.click('#membersave')
  await page.locator('#memberform').waitFor({ state: 'hidden' })
  await expect.poll(phone.toast).toContain('Member “Connect a remote agent” added')

  await openMember(phone, 'far-away')
  await page.click('#memberedit')
  await page.getByPlaceholder('Leave blank = keep the existing token').waitFor()
  // Going to another thread closes the form, so that an edit cannot land on the wrong member.
  await openMember(phone, 'assistant')
  expect(await page.isVisible('#memberform')).toBe(false)
  await openMember(phone, 'far-away')
  await page.click('#memberedit')
  await page.fill('#m_name', 'Far')
  // Id and type are fixed once the member exists.
  expect(await page.locator('#m_id:disabled, #m_type:disabled').count()).toBe(2)
  await page.click('#membersave')
  await textOf(phone, '#brainname').toBe('Far')
  // The token field was left blank, so the patch has no token at all; an empty one would replace
  // the stored token.
  expect(cloud.journal.frames('update_brain').map(({ patch }) => patch)).toEqual([
    { name: 'Far', self: 'You are a remote AI member that has been connected.', endpoint: 'far.test' },
  ])

  // The answer is set up before the click, because Playwright dismisses a dialog that nobody
  // handles.
  page.once('dialog', (question) => void question.accept())
  await page.click('#memberdel')
  await expect.poll(phone.toast).toBe('Member let go (chat history kept)')
})
