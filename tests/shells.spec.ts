/** The same pages inside the iPhone and Android shells, against the stand-in for their native half. */

import { createHash } from 'node:crypto'
import { PASSWORD, tracesOf } from './support/account'
import { expect } from './support/journey'
import { plugMicrophone } from './support/microphone'
import { test } from './support/shell'

const PLATFORMS = ['ios', 'android'] as const
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

for (const platform of PLATFORMS) {
  test(`${platform}: sign in, type, call, lock and return, sign out in the call`, async ({ shell, cloud }) => {
    cloud.script((turn) => turn.say('Noted.'))
    const phone = await shell({ platform, account: null })
    const mic = await plugMicrophone(phone)
    await phone.shows({ visible: true, surface: 'auth', signedIn: false, accountName: 'Not signed in' })
    expect(await phone.page.locator('footer').count()).toBe(0)

    await phone.tap('authSubmit', { email: cloud.me.email, password: 'wrong horse' })
    await phone.shows({ message: 'Incorrect email or password' })
    await phone.tap('authSubmit', { email: cloud.me.email, password: PASSWORD })
    await phone.shows({ surface: 'chat', signedIn: true, accountName: cloud.me.email })
    await phone.open('assistant')

    // The line waits for the consent, and goes by itself afterwards.
    await phone.tap('send', { text: 'Buy oat milk' })
    await phone.shows({ surface: 'consentWeb', draft: 'Buy oat milk' })
    await phone.page.click('#consent_agree')
    await expect.poll(phone.bubbles).toEqual(['Buy oat milk', 'Noted.'])
    await phone.shows({ visible: true, surface: 'chat', draft: '' })

    await phone.startCall()
    await phone.shows({ pickup: 'live', callLabel: '● End call (in call)' })
    await phone.expectLine(platform === 'ios' ? 'runtime' : 'page')
    expect(await mic.open()).toBe(platform === 'ios' ? 0 : 1)
    if (platform === 'android') await expect.poll(() => phone.calls('start')).toEqual([{ lang: 'en' }])

    await phone.setLocked(true)
    await phone.shows({ visible: false, running: true })
    cloud.hear('And bread')
    await (platform === 'ios' ? phone.page.evaluate(() => window.__shell.say()) : mic.speak())
    await cloud.until('stt')
    await phone.setLocked(false)
    await phone.shows({ visible: true, running: true })
    await phone.bubble('And bread').waitFor()
    expect(await phone.error()).toBe('')

    await phone.tap('logout')
    await phone.shows({ visible: true, surface: 'auth', signedIn: false, running: false })
    await phone.expectLine('page')
    expect(await mic.open()).toBe(0)
    expect(await phone.page.evaluate('__identityReset.failed')).toEqual([])
    expect(await tracesOf(phone, ['oat milk', 'And bread', PASSWORD, cloud.me.email])).toEqual([])
    if (platform === 'android') expect(await phone.calls('stop')).toHaveLength(2)
  })

  test(`${platform}: a bundle is checked, offered, and switched to by a tap`, async ({ shell, cloud }) => {
    const phone = await shell({ platform })
    const checksum = createHash('sha256').update('bundle').digest('hex')
    const offer = (checksum: string) =>
      cloud.faults.http('/ota/latest.json', { status: 200, body: { bundleId: 'b2', url: 'data:,bundle', checksum } })
    const check = () => phone.page.evaluate(() => window.otaCheck?.(false))

    const withdraw = offer('0'.repeat(64))
    await expect.poll(check).toBe('error')
    expect(await phone.calls('setNextBundle')).toEqual([])
    withdraw()
    offer(checksum)
    await expect.poll(check).toMatch(/ready|deferred/)
    await Promise.all([phone.page.waitForEvent('load'), phone.page.click('#otabtn')])
    await phone.expectLine('page')
    await expect.poll(check).toBe('latest')
    expect(await phone.stored('ew_ota_installed')).toBe('b2')
  })
}

test('a browser fetches none of the bridges', async ({ device, cloud }) => {
  await device()
  const paths = cloud.journal.of('request').map(({ path }) => path)
  expect(paths.filter((path) => /^\/assets\/call-/.test(path))).not.toEqual([])
  expect(paths.filter((path) => /native-(call|chat|push)-|capacitor/.test(path))).toEqual([])
})

test('the surface drives menus and picker, and steps aside for whatever covers the page', async ({ shell, cloud }) => {
  const phone = await shell({ platform: 'android' })
  const { page } = phone
  await phone.shows({ visible: false, surface: 'chat', voiceInput: true, mode: 'rt' })
  expect((await phone.calls('configure'))[0]).toMatchObject({ visible: false, accountName: '', signedIn: false })
  await phone.open('agent:atlas')

  await phone.tap('bottomInset', { px: 300.4 })
  expect(await page.locator('#log').evaluate((log) => innerHeight - log.getBoundingClientRect().bottom)).toBe(300)

  await phone.tap('draft', { text: '/comp', composerMenu: 'true' })
  await page.locator('#slashmenu').getByText('compact').first().click()
  const fills = async () => (await phone.calls('configure')).filter(({ composerFocus }) => composerFocus)
  await expect.poll(fills).toMatchObject([{ draft: '/compact ', voiceInput: false }])

  await page.evaluate((dataBase64) => {
    const attachments = [{ dataBase64, name: 'dot.png', mime: 'image/png' }]
    window.__shell.on('NativeChatInteraction', 'pickAttachments', () => ({ attachments }))
  }, PIXEL)
  await phone.tap('composerPlus')
  await page.click('[data-action="file"]')
  await page.locator('.attachcell').waitFor()
  await phone.shows({ hasStaged: true })
  await phone.tap('send', { text: 'Look' })
  expect(await cloud.until('user_file')).toMatchObject({ caption: 'Look' })
  await phone.shows({ hasStaged: false, draft: '' })

  // From another origin, and without the cookie: only the bearer opens it.
  await phone.reload()
  await phone.connected()
  await phone.open('agent:atlas')
  await page.locator('#log img[src^="blob:"]').click()
  await phone.shows({ visible: false, allowLandscape: true })
  await page.keyboard.press('Escape')
  await phone.shows({ visible: true, allowLandscape: false })

  cloud.say('agent:atlas', 'Worth quoting')
  await phone.bubble('Worth quoting').click({ button: 'right' })
  await page.getByText('Quote', { exact: true }).click()
  await page.locator('#logwrap > .hqbar').waitFor()

  await phone.tap('privacy')
  await phone.shows({ visible: false, signedIn: false, accountName: '' })
  await page.click('#privacydoc > button')
  await phone.shows({ signedIn: true })
})

test.for([
  ['absent', { without: ['NativeChatInteraction'] }],
  ['without its operation', { without: ['NativeChatInteraction.configure'] }],
  ['too old', { surface: 'v2' }],
  ['refusing', { prepare: () => window.__shell.on('NativeChatInteraction', 'configure', () => Promise.reject()) }],
  ['silent', { prepare: () => window.__shell.on('NativeChatInteraction', 'configure', () => new Promise(() => {})) }],
] satisfies [string, object][])('a surface that is %s leaves the page its own controls', async ([, how], { shell }) => {
  const phone = await shell({ platform: 'ios', ...how })
  await phone.row('assistant').click()
  await phone.page.click('#talkbar')
  await phone.page.click('#pickuptoggle')
  await expect.poll(() => phone.calls('setPickup')).toEqual([{ mode: 'ptt', holding: false, cancel: false }])
  expect((await phone.calls('configure')).length).toBeLessThanOrEqual(1)
})

test('an older surface holds to talk in its own words, and a lost configuration is sent again', async ({ shell }) => {
  const phone = await shell({ platform: 'ios', surface: 'v3', storage: { ew_call_pickup: 'ptt' } })
  await phone.open('assistant')
  await phone.startCall()
  await phone.page.evaluate(() =>
    window.__shell.on('NativeChatInteraction', 'configure', () => {
      window.__shell.on('NativeChatInteraction', 'configure')
      throw new Error('Busy')
    }),
  )
  await phone.tap('pttStart')
  await expect
    .poll(async () => (await phone.calls('configure')).filter(({ holding }) => holding).length)
    .toBeGreaterThan(1)
  await phone.tap('pttEnd')
  await phone.page.locator('#log .bubble .voice').first().waitFor()
  await phone.shows({ running: true, holding: false })
  expect(await phone.page.evaluate('__legacyShellActions')).toMatchObject([
    { action: 'pttStart', routed: 'call-hold', shell: 3 },
    { action: 'pttEnd' },
  ])
})

test('Android: a reload resets the keep-alive, and a call that nothing holds ends with the screen', async ({
  shell,
}) => {
  const phone = await shell({ platform: 'android' })
  const mic = await plugMicrophone(phone)
  await phone.open('assistant')
  await phone.startCall()
  await phone.reload()
  await expect.poll(() => phone.calls('stop')).toHaveLength(1)
  await phone.shows({ running: false, signedIn: true })

  await phone.page.evaluate(() => window.__shell.on('NativeCallKeepAlive', 'start', () => ({ active: false })))
  await phone.startCall()
  await expect.poll(phone.error).toContain('minimizing will drop the call')
  const reports = await phone.page.evaluate(() => window.__voiceErrs)
  expect(reports).toMatchObject([{ kind: 'call_keepalive_fail', step: 'start', detail: 'bad_reply' }])
  await phone.setLocked(true)
  await phone.shows({ running: false })
  expect(await mic.open()).toBe(0)
})

test('push: one question, a renewed token, a tap, and nothing for somebody who is leaving', async ({
  shell,
  cloud,
}) => {
  const phone = await shell({ platform: 'ios', patient: true })
  const registered = () => cloud.journal.frames('apns_register').map(({ token }) => token)
  const dashboard = async (apns: boolean, name: string) => {
    cloud.change((account) => Object.assign(account.dashboardExtras, { apns }))
    cloud.changeAgent('nova', { name })
    await phone.row('agent:nova').getByText(name).waitFor({ state: 'attached' })
  }
  await dashboard(false, 'Switched off')
  expect(await phone.calls('register')).toEqual([])
  await dashboard(true, 'Switched on')
  await expect.poll(registered).toEqual(['a1b2c3'])
  await phone.emit('PushNotifications', 'registration', { value: 'renewed' })
  await expect.poll(registered).toEqual(['a1b2c3', 'renewed'])
  expect(await phone.calls('requestPermissions')).toHaveLength(1)

  // The sign-out waits for the runtime, which then says that it still runs.
  await phone.page.evaluate(() => {
    const released = new Promise((release) => addEventListener('release', release))
    window.__shell.on('AudioSession', 'stopCall', () => released)
    window.__shell.on('AudioSession', 'getStatus', () => ({ active: true }))
  })
  await phone.tap('logout')
  await cloud.until('apns_unregister')
  await dashboard(true, 'Leaving')
  expect(registered()).toHaveLength(2)
  await phone.page.evaluate(() => dispatchEvent(new Event('release')))
  await expect.poll(registered).toHaveLength(3)
  await phone.page.evaluate(() => window.__shell.on('AudioSession', 'getStatus'))
  await phone.page.evaluate(() => window.__shell.on('AudioSession', 'stopCall'))

  const notification = { data: { b: 'agent:atlas' } }
  await phone.emit('PushNotifications', 'pushNotificationActionPerformed', { notification })
  await phone.page.locator('#brainname', { hasText: 'Atlas' }).waitFor()

  // In a call the farewell must pass before the runtime's socket closes.
  await phone.startCall()
  await phone.tap('logout')
  expect(await cloud.until('apns_unregister')).toMatchObject({ token: 'renewed' })
  await phone.shows({ signedIn: false })
  expect(await phone.calls('removeAllDeliveredNotifications')).toHaveLength(2)
})

test('push: a shell that gets no token never asks the user', async ({ shell, cloud }) => {
  cloud.me.dashboardExtras.apns = true
  const phone = await shell({
    platform: 'ios',
    prepare: () =>
      window.__shell.on('PushNotifications', 'register', () =>
        window.__shell.emit('PushNotifications', 'registrationError'),
      ),
  })
  cloud.changeAgent('nova', { name: 'Once more' })
  await phone.row('agent:nova').getByText('Once more').waitFor()
  expect([await phone.calls('register'), await phone.calls('requestPermissions')]).toEqual([[{}], []])
})
