/** Whether replies are spoken, in which voice, and what that means for a call. */

import { openSettings } from './support/account'
import { caller } from './support/call'
import { expect, test } from './support/journey'
import { watchNotices } from './support/listener'

test('the speak switch moves only when the cloud has answered, for one thread and on every device', async ({
  cloud,
  phone,
  desktop,
}) => {
  const pressedOn = (device: typeof phone) => () => device.page.locator('#speaktoggle').getAttribute('aria-pressed')
  const notices = await watchNotices(phone)
  for (const device of [phone, desktop]) await device.open('agent:nova')

  const release = cloud.faults.hold('set_speak')
  await phone.page.getByRole('button', { name: /Voice replies on/ }).click()
  expect(await pressedOn(phone)()).toBe('true')
  release()
  await expect.poll(notices).toContainEqual(expect.stringContaining('Nova will reply in text only'))
  for (const device of [phone, desktop]) await expect.poll(pressedOn(device)).toBe('false')
  expect(cloud.journal.frames('set_speak')).toMatchObject([{ brain: 'agent:nova', on: false }])

  await phone.open('assistant')
  expect(await pressedOn(phone)()).toBe('true')
  await phone.setOffline(true)
  await phone.page.locator('#speaktoggle').click()
  await expect.poll(notices).toContain('Didn’t switch')
  expect(await pressedOn(phone)()).toBe('true')
})

test('status announcements are the account’s, and a switch that was not sent goes back', async ({ phone, desktop }) => {
  const key = (device: typeof phone) => device.page.getByRole('switch', { name: 'Status announcements' })
  for (const device of [phone, desktop]) await openSettings(device)

  await key(phone).click()
  await expect.poll(() => key(desktop).isChecked()).toBe(false)

  await desktop.setOffline(true)
  const notices = await watchNotices(desktop)
  await key(desktop).click()
  await expect.poll(notices).toContainEqual(expect.stringContaining('this didn’t send'))
  expect(await key(desktop).isChecked()).toBe(false)
})

test('a call asks for spoken replies, and ends without them, saying truly who turned them off', async ({
  cloud,
  device,
}) => {
  cloud.me.mutedThreads.add('assistant')
  const phone = await caller(device)
  const { page } = phone
  const notices = await watchNotices(phone)
  const endsWith = async (words: string, turnOff: () => unknown) => {
    await phone.button.click()
    await page.getByRole('button', { name: 'Turn on and call' }).click()
    await page.locator('#talkbar.live').waitFor()
    await turnOff()
    await expect.poll(notices).toContainEqual(expect.stringContaining(words))
    await phone.expectIdle()
  }

  await page.locator('#speaktoggle[aria-pressed="false"]').waitFor()
  await phone.button.click()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect([await phone.mic.asked(), cloud.journal.frames('set_speak')]).toEqual([[], []])

  await endsWith('so the call ended', () => page.click('#speaktoggle'))
  expect((await notices()).join()).not.toContain('another device')
  await endsWith('turned off on another device', () => cloud.change((me) => me.mutedThreads.add('assistant')))
  await expect.poll(() => cloud.journal.frames('call_end')).toHaveLength(2)
})

test('a look into a chat without spoken replies leaves the call alone', async ({ cloud, device }) => {
  cloud.me.mutedThreads.add('agent:nova')
  const phone = await caller(device)
  const notices = await watchNotices(phone)
  const silent = phone.page.locator('#speaktoggle[aria-pressed="false"]')
  await phone.startCall()
  await phone.open('agent:nova')
  await silent.waitFor()
  // Any news brings a dashboard, and so does this.
  cloud.change((me) => me.mutedThreads.add('agent:atlas'))
  await phone.open('agent:atlas')
  await silent.waitFor()
  expect([await phone.label(), await notices()]).toEqual(['● End call (in call)', []])

  cloud.change((me) => me.mutedThreads.add('assistant'))
  await expect.poll(notices).toContainEqual(expect.stringContaining('the call ended'))
  await phone.expectIdle()
})

test('a voice is picked for one thread, follows other devices, and goes back when it was not sent', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  const list = page.getByRole('combobox', { name: /’s voice/ })
  const openSheet = async (thread: string) => {
    await phone.open(thread)
    await phone.backToList()
    await page.click('#cosmos-agentset')
  }
  await openSheet('assistant')
  await expect.poll(() => list.inputValue()).toBe('female-yujie')
  const notices = await watchNotices(phone)
  await list.selectOption('female-tianmei')
  await expect.poll(notices).toContain('Voice switched: 🔊 Sweet')
  await expect.poll(() => ({ ...cloud.me.voices })).toEqual({ assistant: 'female-tianmei' })

  cloud.change((me) => Object.assign(me.voices, { assistant: 'a-new-voice' }))
  await expect.poll(() => list.locator(':checked').textContent()).toBe('🔊 a-new-voice')

  await page.keyboard.press('Escape')
  await openSheet('agent:nova')
  expect(await list.inputValue()).toBe('female-yujie')

  await phone.setOffline(true)
  await list.selectOption('presenter_male')
  await expect
    .poll(async () => [await list.inputValue(), await phone.stored('tamsel_voice')])
    .toEqual(['female-yujie', 'female-yujie'])
})

test('a thread of which no voice was told shows none, and any can be picked', async ({ cloud, device }) => {
  cloud.faults.lose('brain_settings', Infinity)
  cloud.me.voices.assistant = 'male-qn-badao'
  const phone = await device()
  const list = phone.page.getByRole('combobox', { name: /’s voice/ })
  const openSheet = async (thread: string) => {
    await phone.open(thread)
    await phone.backToList()
    await phone.page.click('#cosmos-agentset')
  }
  await openSheet('assistant')
  await expect.poll(() => list.inputValue()).toBe('male-qn-badao')
  await phone.page.keyboard.press('Escape')
  await openSheet('agent:nova')
  expect(await list.locator(':checked').textContent()).toBe('…')
  await list.selectOption('male-qn-badao')
  await expect.poll(() => cloud.me.voices['agent:nova']).toBe('male-qn-badao')
})
