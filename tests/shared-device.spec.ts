/** A shared device: a session ends when its person thinks so, and goes to nobody whom they did not mean. */

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { findChromium } from '../tools/chromium.js'
import { openSettings, PASSWORD, signedInAs, signIn, signOut } from './support/account'
import { type Device, expect, installed, test, withoutStars } from './support/journey'

const ME = 'me@uvra.test'
const BOB = 'bob@uvra.test'

const gate = ({ page }: { page: Page }) => page.locator('#authgate .authview.on')
const userOf = async (phone: Device) => JSON.parse((await phone.stored('ew_backend')) ?? '{}')

async function signInOnOwnPage({ page }: { page: Page }, email: string): Promise<void> {
  await page.fill('#f_email', email)
  await page.fill('#f_pw', PASSWORD)
  await page.click('#submitBtn')
}

test('without remember-me the session ends with the browser, also when that brings its last tabs back', async ({
  cloud,
}) => {
  const profile = await mkdtemp(join(tmpdir(), 'uvra-profile-'))
  const start = (...args: string[]) =>
    chromium.launchPersistentContext(profile, { executablePath: findChromium(), args, locale: 'en-US' })
  const first = await start()
  const [page = await first.newPage()] = first.pages()
  await page.goto(cloud.url)
  await page.uncheck('#authRemember')
  await page.fill('#authEmail', ME)
  await page.fill('#authPw', PASSWORD)
  await page.press('#authPw', 'Enter')
  await gate({ page }).waitFor({ state: 'hidden' })
  await page.reload()
  await page.locator('[data-blocks] #condot.connected').waitFor({ state: 'attached' })
  expect(await gate({ page }).isVisible()).toBe(false)
  await first.close()

  const second = await start('--restore-last-session')
  const restored = () => second.pages().find((tab) => tab.url().startsWith(cloud.url))
  await expect.poll(restored).toBeDefined()
  const tab = restored()
  await tab?.locator('#authEmail').waitFor()
  expect(await tab?.evaluate(() => [localStorage.getItem('ew_acct'), sessionStorage.length > 0])).toEqual([null, true])
  await second.close()
  await rm(profile, { recursive: true, force: true })
})

test('a cloud sign-in beside the address of somebody’s own server stays with the cloud', async ({ device, cloud }) => {
  withoutStars(cloud)
  const ew_backend = JSON.stringify({ mode: 'local', endpoint: 'ws://127.0.0.1:9', token: 'theirs' })
  const phone = await device({ account: null, storage: { ew_backend }, path: null })
  const addresses: string[] = []
  phone.page.on('websocket', (socket) => addresses.push(socket.url()))
  phone.page.on('request', (request) => addresses.push(request.url()))
  await phone.visit('/login.html')
  await signInOnOwnPage(phone, ME)
  await signedInAs(phone, ME)
  expect(await userOf(phone)).toEqual({ mode: 'cloud', token: expect.any(String) })
  expect(addresses.filter((address) => new URL(address).port === '9')).toEqual([])
})

test('a sign-out holds, also where the host puts a session into every page', async ({ device, cloud }) => {
  const injected = cloud.token()
  cloud.faults.token({ inject: injected })
  const phone = await installed(device({ account: null, worker: true }))
  await signedInAs(phone, ME)
  await signOut(phone)
  await phone.connected()
  await phone.reload()
  await phone.connected()
  await gate(phone).waitFor()
  const traces = await phone.page.evaluate(
    async () => JSON.stringify(localStorage) + (await (await caches.match('/'))?.text()),
  )
  expect(traces).toContain('__WS_TOKEN__')
  expect(traces).not.toContain(injected)
})

test('a refused anonymous token disturbs neither what is being typed nor a sign-in under way', async ({
  device,
  cloud,
}) => {
  const phone = await device({ account: null })
  const { page } = phone
  await phone.connected()
  const refuse = async () => {
    const lines = cloud.journal.of('connect').length
    cloud.faults.close(1008, 'auth')
    await expect.poll(() => cloud.journal.of('connect').length).toBeGreaterThan(lines)
    await phone.connected()
  }
  await page.click('#authToggle')
  await page.fill('#authEmail', 'new@uvra.test')
  await page.fill('#authPw', PASSWORD)
  await refuse()
  expect(await page.inputValue('#authPw')).toBe(PASSWORD)

  const answer = cloud.faults.http('/auth/signup', { hang: true })
  await page.click('#authSubmit')
  await refuse()
  answer()
  await page.getByText('We sent a code to new@uvra.test').waitFor()
  await page.click('#authVerifyLater')
  await signedInAs(phone, 'new@uvra.test')
})

test.for(['Google', 'the standalone page'])(
  'one lost answer after a sign-in by %s does not bring the form back',
  async (road, { device, cloud }) => {
    withoutStars(cloud)
    const phone = await device({ account: null, path: road === 'Google' ? '/' : '/login.html' })
    const { page } = phone
    await page.addInitScript(() => {
      const note = () => document.querySelector('#authgate.show') && sessionStorage.setItem('gate', 'opened')
      new MutationObserver(note).observe(document, { subtree: true, attributeFilter: ['class'] })
    })
    if (road === 'Google') await phone.connected()
    cloud.faults.http('/auth/me', { status: 503, times: 1 })
    if (road === 'Google') await page.click('#authGoogle')
    else await signInOnOwnPage(phone, ME)
    await signedInAs(phone, road === 'Google' ? 'demo@uvra.test' : ME)
    expect(await page.evaluate(() => sessionStorage.getItem('gate'))).toBeNull()
  },
)

test('a Google sign-in that was given up vouches for nothing after another sign-in', async ({ device, cloud }) => {
  const stranger = cloud.account({ email: 'stranger@uvra.test' })
  const phone = await device({ storage: { ew_google_started: String(Date.now()) } })
  await openSettings(phone)
  await phone.page.click('#acctSwitchAdd')
  await signIn(phone, ME)
  await phone.visit(`/?from=mail#auth_token=${cloud.token(stranger)}`)
  await phone.page.getByRole('alertdialog', { name: 'Switch account' }).getByText('Cancel').click()
  await signedInAs(phone, ME)
})

test('a Google sign-in that another tab left vouches for no link that would replace somebody', async ({
  device,
  cloud,
}) => {
  const stranger = cloud.account({ email: 'stranger@uvra.test' })
  const phone = await device()
  await openSettings(phone)
  await phone.page.click('#acctSwitchAdd')
  await phone.page.route('/auth/google*', (route) => route.fulfill({ contentType: 'text/html', body: 'Google' }))
  await phone.page.click('#authGoogle')
  await phone.page.getByText('Google').waitFor()
  const tab = await phone.newTab(`/?from=mail#auth_token=${cloud.token(stranger)}`)
  await tab.page.getByRole('alertdialog', { name: 'Switch account' }).getByText('Cancel').click()
  await signedInAs(tab, ME)

  // Nor does one that ended with Back.
  await phone.visit('/')
  await openSettings(phone)
  await phone.page.click('#acctSwitchAdd')
  await phone.page.click('#authGoogle')
  await phone.page.getByText('Google').waitFor()
  await phone.page.goBack()
  await phone.connected()
  expect(await phone.stored('ew_google_started')).toBeNull()
})

test('the next person starts on a whole list, not in the chat that the last one’s address names', async ({
  phone,
  cloud,
}) => {
  const bob = cloud.account({ email: BOB, computers: false })
  await phone.page.locator('.chatfilter-chip[data-kind="codex"]').click()
  await phone.visit('/?b=agent:atlas')
  await phone.connected()
  expect(await phone.page.getAttribute('body', 'data-screen')).toBe('chat')
  await phone.page.evaluate((token) => {
    localStorage.setItem('ew_backend', JSON.stringify({ mode: 'cloud', token }))
  }, cloud.token(bob))
  await phone.reload()
  await signedInAs(phone, BOB)
  await phone.row('assistant').waitFor()
  expect(new URL(phone.page.url()).search).toBe('')
})
