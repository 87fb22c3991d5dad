/** The "Me" tab: the ways to it, and that every row does its job. */

import type { Page } from 'playwright-core'
import { APPVER } from '@/app-version'
import { type Device, expect, test } from './support/journey'
import { plugMicrophone } from './support/microphone'

async function openSettings({ page }: Device): Promise<Page> {
  await page.locator('#cosmos-settings:visible, .tabnav-btn[data-tab="me"]:visible').click()
  await page.locator('#setpg').waitFor()
  return page
}

const groupTitles = (page: Page) => page.locator('.setpg-ttl:visible').allTextContents()
const accountCard = (page: Page) => page.locator('#metab-acctname, #metab-acctsub').allTextContents()
const focused = (page: Page) => page.evaluate(() => document.activeElement?.id || document.activeElement?.className)

test.for([
  { size: 'phone', columns: 1 },
  { size: 'desktop', columns: 2 },
] as const)('on a $size it shows the account and its groups', async ({ size, columns }, { device }) => {
  const page = await openSettings(await device({ size }))
  expect(await accountCard(page)).toEqual(['me@uvra.test', 'Signed in'])
  await expect
    .poll(() => groupTitles(page))
    .toEqual(['General', 'Voice', 'Connections', 'Usage source', 'Devices', 'Data controls', 'About'])
  expect(await page.locator('#setpg-ver .setpg-val').textContent()).toBe(APPVER)
  const edges = await page
    .locator('.setpg-card:visible')
    .evaluateAll((cards) => cards.map((card) => card.getBoundingClientRect().x))
  expect(new Set(edges).size).toBe(columns)
})

test('without an answer about the account it does not call it unverified', async ({ device, cloud }) => {
  cloud.faults.http('/auth/me', { hang: true })
  const page = await openSettings(await device())
  expect(await accountCard(page)).toEqual(['me@uvra.test', 'Signed in'])
  await page.locator('#acctSwitchAdd').waitFor()
  expect(await page.locator('#acctVerifyBtn').isVisible()).toBe(false)
  expect(await page.locator('#authgate').isVisible()).toBe(false)
})

test('a new language rewrites every row, and leaves the address and the icons alone', async ({ phone }) => {
  const page = await openSettings(phone)
  await page.locator('#mycompEntry').waitFor()
  const texts = page.locator('#tabpane-me :is(.setpg-htitle, .setpg-ttl, .metab-rt, .danger-row, #acctDeleteSub)')
  const icons = page.locator('.setpg-row > .ic')
  const [english, iconCount] = [await texts.allTextContents(), await icons.count()]

  await page.locator('#langslot button').first().click()
  await page.getByText('العربية').click()
  await expect
    .poll(async () => (await texts.allTextContents()).filter((text) => english.includes(text)))
    .toEqual(['MCP'])
  expect(await page.getAttribute('html', 'dir')).toBe('rtl')
  expect(await page.textContent('#metab-acctname')).toBe('me@uvra.test')
  expect(await icons.count()).toBe(iconCount)
})

test('the computers row counts along, opens their sheet, and leaves with its group', async ({ phone, cloud }) => {
  const page = await openSettings(phone)
  await expect.poll(() => page.textContent('#mycompCount')).toBe('2')
  await page.click('#mycompEntry')
  await page.getByRole('dialog').getByText('Office').waitFor()
  await page.keyboard.press('Escape')

  cloud.change((me) => me.computers.pop())
  await expect.poll(() => page.textContent('#mycompCount')).toBe('1')
  cloud.change((me) => me.computers.pop())
  await expect
    .poll(() => groupTitles(page))
    .toEqual(['General', 'Voice', 'Connections', 'Usage source', 'Data controls', 'About'])
})

test.for(['#acctVerifyBtn', '#metab-acct'])(
  'an unverified account is verified by way of %s',
  async (way, { device, cloud }) => {
    const page = await openSettings(await device({ account: cloud.account({ verified: false }) }))
    await page.click(way)
    await page.click('#authResend')
    await expect.poll(() => cloud.mail.length).toBe(1)
    await page.fill('#authCode', /\d{6}/.exec(JSON.stringify(cloud.mail))?.[0] ?? '')
    await page.press('#authCode', 'Enter')
    await page.locator('#acctVerifyBtn').waitFor({ state: 'hidden' })
    expect(await page.isDisabled('#metab-acct')).toBe(true)
  },
)

test('consent can be read again and withdrawn, and the privacy policy says the same', async ({ phone }) => {
  const page = await openSettings(phone)
  await page.click('#metab-privacy')
  const policy = await page.frameLocator('#privacydoc iframe').locator('main').textContent()
  await page.keyboard.press('Escape')

  await page.click('#metab-consent')
  expect(policy).toContain(await page.textContent('#consentgate [data-i18n="consent.who"]'))
  expect(await page.isVisible('#consent_agree')).toBe(false)
  await page.click('#consent_withdraw')
  expect(await phone.stored('ew_consent_v1')).toBeNull()
  expect(await page.isVisible('#chatlist')).toBe(true)
})

test('a double tap on a row opens it, and answers nothing there', async ({ phone }) => {
  const page = await openSettings(phone)
  for (const [row, opened] of [
    ['#metab-feedback', '#feedback'],
    ['#metab-consent', '#consentgate'],
  ] as const) {
    // The first time its code may still be on its way.
    await page.click(row)
    await page.locator(opened).waitFor()
    await page.keyboard.press('Escape')
    await page.locator(opened).waitFor({ state: 'hidden' })
    await page.dblclick(row)
    await page.locator(opened).waitFor()
    await page.keyboard.press('Escape')
  }
  expect(await phone.stored('ew_consent_v1')).toBe('1')
})

test('deleting the account asks first', async ({ phone, cloud }) => {
  const deletions = () => cloud.journal.of('request').filter(({ path }) => path === '/auth/delete').length
  const page = await openSettings(phone)
  await page.click('#acctDeleteBtn')
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(deletions()).toBe(0)

  await page.click('#acctDeleteBtn')
  await page.getByRole('button', { name: 'Delete permanently' }).click()
  await page.locator('#authEmail').waitFor()
  expect(deletions()).toBe(1)
})

test('signing out takes two taps and leaves nothing of the person on the page', async ({ phone }) => {
  const page = await openSettings(phone)
  await page.click('#acctLogoutBtn')
  expect(await page.textContent('#acctLogoutBtn')).toBe('Tap again to sign out')
  await page.click('#acctLogoutBtn')
  await page.locator('#authEmail').waitFor()
  expect(await accountCard(page)).toEqual(['Not signed in', 'Tap to sign in / sign up'])
  expect(await page.textContent('#mycompCount')).toBe('0')
  expect(await page.textContent('#acctLogoutBtn')).toBe('Sign out')
})

test('a second account is added, and one tap switches back', async ({ phone, cloud }) => {
  cloud.account({ email: 'other@uvra.test', computers: false })
  const page = await openSettings(phone)
  await page.click('#acctSwitchAdd')
  await page.fill('#authEmail', 'other@uvra.test')
  await page.fill('#authPw', 'correct horse')
  await page.click('#authSubmit')
  await page.locator('#authgate').waitFor({ state: 'hidden' })
  expect(await accountCard(page)).toEqual(['other@uvra.test', 'Signed in'])
  expect(await page.textContent('#mycompCount')).toBe('0')

  await page.locator('#acctSwitchList').getByText('me@uvra.test').click()
  await expect.poll(() => accountCard(page)).toEqual(['me@uvra.test', 'Signed in'])
  await expect.poll(() => page.textContent('#mycompCount')).toBe('2')
})

test('on the user’s own endpoint nobody is signed in, and no row needs an account', async ({ device }) => {
  const local = await device({ account: null, storage: { ew_backend: '{"mode":"local"}' } })
  const page = await openSettings(local)
  expect(await accountCard(page)).toEqual(['Not signed in', 'Tap to sign in / sign up'])
  expect(await groupTitles(page)).toEqual(['General', 'Voice', 'Connections', 'Usage source', 'Data controls', 'About'])
  expect(await page.locator('.danger-row:visible, .setpg-out:visible, .setpg-acctx:visible').count()).toBe(0)
  await page.click('#metab-acct')
  await page.locator('#authEmail').waitFor()
})

test('the keyboard reaches every row in order, and a document gives the focus back', async ({ desktop }) => {
  const page = await openSettings(desktop)
  await page.locator('#mycompEntry').waitFor()
  await page.locator('#acctSwitchAdd').waitFor()
  await page.locator('#langslot button').last().focus()
  const rows = [
    'metab-projects',
    'statusVoiceSw',
    'metab-apis',
    'setpg-quota',
    'mycompEntry',
    'metab-consent',
    'acctDeleteBtn',
    'metab-feedback',
    'setpg-terms',
    'metab-privacy',
    'setpg-oss',
    'acctSwitchAdd',
    'acctLogoutBtn',
  ]
  for (const row of rows) {
    await page.keyboard.press('Tab')
    expect(await focused(page)).toBe(row)
  }

  await page.press('#setpg-terms', 'Enter')
  const terms = page.frameLocator('#privacydoc iframe')
  await terms.getByRole('heading', { name: 'Terms of Service' }).waitFor()
  await terms.locator('a[href="/"]').waitFor({ state: 'hidden' })
  await page.keyboard.press('Escape')
  expect(await focused(page)).toBe('setpg-terms')
})

test('a key that is held too long writes nothing into what it opened, and leaves one dialog only', async ({
  desktop,
}) => {
  const page = await openSettings(desktop)
  const hold = async (key: string) => {
    for (const _ of 'held') await page.keyboard.down(key)
    await page.keyboard.up(key)
  }
  await page.focus('#metab-feedback')
  await page.keyboard.down('Enter')
  const words = page.getByRole('textbox', { name: 'Send feedback' })
  await expect.poll(() => words.evaluate((field) => field === document.activeElement)).toBe(true)
  await hold('Enter')
  expect(await words.inputValue()).toBe('')
  await page.keyboard.press('Escape')

  await page.click('#mycompEntry')
  await page.getByRole('button', { name: 'Remove Studio' }).click()
  await page.getByRole('alertdialog').waitFor()
  await hold('Escape')
  expect(await page.getByRole('alertdialog').count()).toBe(0)
  expect(await page.getByRole('dialog', { name: 'My Computers' }).count()).toBe(1)
})

test('no row joins in sight, however long the system takes to list its microphones', async ({ device }) => {
  const phone = await device()
  await plugMicrophone(phone)
  await phone.page.evaluate(() => {
    microphone.devices.push('headset')
    const list = navigator.mediaDevices.enumerateDevices.bind(navigator.mediaDevices)
    navigator.mediaDevices.enumerateDevices = () => new Promise((go) => setTimeout(() => go(list()), 300))
  })
  const page = await openSettings(phone)
  const rows = () =>
    page.locator('#setpg .setpg-row:visible').evaluateAll((all) => all.map((row) => row.getBoundingClientRect().top))
  const atFirst = await rows()
  expect(await page.locator('#mic option').allTextContents()).toEqual(['Default microphone', 'built-in', 'headset'])
  expect(await rows()).toEqual(atFirst)
})

test.for(['phone', 'desktop'] as const)(
  'on a %s what is known late moves nothing in sight',
  async (size, { device, cloud }) => {
    const account = cloud.account({ verified: false })
    const answers = [cloud.faults.http('/auth/me', { hang: true }), cloud.faults.hold('dashboard')]
    const one = await device({ size, account, path: null })
    await one.visit()
    await one.page.locator('html[data-blocks]').waitFor()
    const page = await openSettings(one)
    const places = () =>
      page
        .locator('#setpg .setpg-row:visible')
        .evaluateAll((rows) =>
          Object.fromEntries(rows.map((row) => [row.textContent, row.getBoundingClientRect().top])),
        )
    const atFirst = await places()

    for (const answer of answers) answer()
    await page.locator('#acctVerifyBtn').waitFor()
    await page.locator('#mycompEntry').waitFor()
    expect(await places()).toMatchObject(atFirst)

    cloud.change((me) => me.computers.splice(0), account)
    await page.locator('#mycompEntry').waitFor({ state: 'hidden' })
    expect(await places()).toMatchObject(atFirst)
  },
)
