import { expect, test } from './support/journey'

test('the speak switch moves only when the cloud has answered, for one thread and on every device', async ({
  cloud,
  phone,
  desktop,
}) => {
  const pressedOn = (device: typeof phone) => () => device.page.locator('#speaktoggle').getAttribute('aria-pressed')
  for (const device of [phone, desktop]) await device.open('agent:nova')

  const release = cloud.faults.hold('set_speak')
  await phone.page.getByRole('button', { name: /Voice replies on/ }).click()
  expect(await pressedOn(phone)()).toBe('true')
  const told = phone.page.locator('#toast', { hasText: 'Nova will reply in text only' }).waitFor()
  release()
  await told
  for (const device of [phone, desktop]) await expect.poll(pressedOn(device)).toBe('false')
  expect(cloud.journal.frames('set_speak')).toMatchObject([{ brain: 'agent:nova', on: false }])

  await phone.open('assistant')
  expect(await pressedOn(phone)()).toBe('true')
  await phone.setOffline(true)
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await phone.page.locator('#speaktoggle').click()
  await expect.poll(phone.toast).toBe('Didn’t switch')
  expect(await pressedOn(phone)()).toBe('true')
})

test('status announcements are the account’s, and a switch that was not sent goes back', async ({ phone, desktop }) => {
  const key = (device: typeof phone) => device.page.getByRole('switch', { name: 'Status announcements' })
  for (const { page } of [phone, desktop])
    await page.locator('[data-tab-target="me"]:visible, .tabnav-btn[data-tab="me"]:visible').click()

  await key(phone).click()
  await expect.poll(() => key(desktop).isChecked()).toBe(false)

  await desktop.setOffline(true)
  await desktop.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await key(desktop).click()
  await desktop.page.getByText('this didn’t send').waitFor()
  expect(await key(desktop).isChecked()).toBe(false)
})
