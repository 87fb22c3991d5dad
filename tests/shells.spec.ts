/** The same pages inside the iPhone and Android shells, against the stand-in for their native half. */

import { createHash } from 'node:crypto'
import { t } from '@/i18n'
import { PASSWORD, tracesOf } from './support/account'
import { crash, expect, test as inBrowser } from './support/journey'
import { watchNotices } from './support/listener'
import { plugMicrophone } from './support/microphone'
import { level, recordOutput } from './support/output-recorder'
import { type InShell, test } from './support/shell'

/**
 * The const assertion keeps both literals, so platform has the type 'ios' | 'android' and a
 * comparison with a misspelt name does not compile.
 */
const PLATFORMS = ['ios', 'android'] as const
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * The promise never settles, so a configure call stays pending for good: neither an answer nor a
 * refusal. The function runs inside the page as prepare, and therefore uses nothing but window.
 */
const silenceSurface = () => window.__shell.on('NativeChatInteraction', 'configure', () => new Promise(() => {}))

// Each platform gets all three tests below, six in all. Where the platforms differ, the test
// branches inside, so the steps both share stay identical.
for (const platform of PLATFORMS) {
  // One phone goes through the whole path, and each step builds on the state that the one before
  // has left. The platforms part in the call: on iOS the runtime holds the line and the
  // microphone, on Android the page does, and this decides who speaks and what can be observed.
  test(`${platform}: sign in, type, call, lock and return, sign out in the call`, async ({ shell, cloud }) => {
    cloud.script((turn) => turn.say('Noted.'))
    const phone = await shell({ platform, account: null })
    const mic = await plugMicrophone(phone)
    await phone.shows({ visible: true, surface: 'auth', signedIn: false, accountName: 'Not signed in' })
    // count() does not wait, so the check means something only because the auth surface has been
    // seen on the line before.
    expect(await phone.page.locator('footer').count()).toBe(0)

    // The refused attempt comes first on the same page, so it also shows that a failure leaves the
    // form usable for the right password.
    await phone.tap('authSubmit', { email: cloud.me.email, password: 'wrong horse' })
    await phone.shows({ message: 'Incorrect email or password' })
    await phone.tap('authSubmit', { email: cloud.me.email, password: PASSWORD })
    await phone.shows({ surface: 'chat', signedIn: true, accountName: cloud.me.email })
    await phone.open('assistant')

    // The line waits for the consent, and goes by itself afterwards.
    await phone.tap('send', { text: 'Buy oat milk' })
    // The draft still holds the text while the consent covers the chat. If it were emptied here, a
    // user who declines would lose the line.
    await phone.shows({ surface: 'consentWeb', draft: 'Buy oat milk' })
    await phone.page.click('#consent_agree')
    // No second send is tapped. Both bubbles have to follow from the agreement alone, and exactly
    // once.
    await expect.poll(phone.bubbles).toEqual(['Buy oat milk', 'Noted.'])
    await phone.shows({ visible: true, surface: 'chat', draft: '' })

    await phone.startCall()
    await phone.shows({ pickup: 'live', callLabel: '● End call (in call)' })
    // The line's owner decides the numbers that follow: with the runtime the page has no
    // microphone open (0), with the page as owner it has one (1).
    await phone.expectLine(platform === 'ios' ? 'runtime' : 'page')
    expect(await mic.open()).toBe(platform === 'ios' ? 0 : 1)
    // Only Android needs the keep-alive, since there the call lives in the page. The list is
    // compared whole, so a second start would fail too.
    if (platform === 'android') await expect.poll(() => phone.calls('start')).toEqual([{ lang: 'en' }])

    // Locking hides the surface but must not end the call. The sentence below is spoken and
    // recognised before the phone is unlocked again.
    await phone.setLocked(true)
    await phone.shows({ visible: false, running: true })
    cloud.hear('And bread')
    // The sound has to come from whoever holds the microphone: the shell on iOS, the page's
    // microphone on Android.
    await (platform === 'ios' ? phone.page.evaluate(() => window.__shell.say()) : mic.speak())
    // Waiting for the recognition here keeps it in the locked phase. Unlocking earlier would let a
    // page that slept through the lock pass.
    await cloud.until('stt')
    await phone.setLocked(false)
    await phone.shows({ visible: true, running: true })
    await phone.bubble('And bread').waitFor()
    // Read once, after the bubble has arrived: neither the lock nor the return may have left an
    // error text behind.
    expect(await phone.error()).toBe('')

    // The sign-out comes in the middle of a running call, so it has to end the call as well as the
    // session.
    await phone.tap('logout')
    await phone.shows({ visible: true, surface: 'auth', signedIn: false, running: false })
    // On iOS the line has to go back from the runtime to the page. On Android it has been there
    // all along.
    await phone.expectLine('page')
    expect(await mic.open()).toBe(0)
    // The expression is a string, so it is evaluated in the page and this file needs no type for
    // the global.
    expect(await phone.page.evaluate('__identityReset.failed')).toEqual([])
    // The list covers the typed line, the spoken one, the password and the address. 'oat milk' is
    // only a part of what was sent, so a longer text that contains it counts as a trace too.
    expect(await tracesOf(phone, ['oat milk', 'And bread', PASSWORD, cloud.me.email])).toEqual([])
    // One stop comes with the page's load, as the reload test further down shows, and the second
    // with the end of this call.
    if (platform === 'android') expect(await phone.calls('stop')).toHaveLength(2)
  })

  test(`${platform}: hold to talk, let go of it unsent, and silence the answer`, async ({ shell, cloud }) => {
    // A hundred seconds of sound outlast the test, so silence later can only come from speakStop
    // and not from the answer running out.
    const answer = { text: 'A long story.', sound: level(0.3, 100_000) }
    cloud.script((turn) => turn.speak({ sentences: [answer] }))
    const phone = await shell({ platform })
    const mic = await plugMicrophone(phone)
    const ear = await recordOutput(phone)
    await phone.open('assistant')
    await phone.startCall()
    // The toggle goes from live to ptt without naming a mode. Further down, pickup names the mode
    // outright.
    await phone.tap('pickupToggle')
    await phone.shows({ pickup: 'ptt', holding: false })

    // The cancelled hold comes first and the real one second. Had the first been sent, the count
    // of audio_start below would be two instead of one.
    for (const end of ['holdCancel', 'holdEnd']) {
      await phone.tap('holdStart')
      await phone.shows({ holding: true })
      // On iOS the runtime has the microphone, so there is nothing to speak into from the page.
      if (platform === 'android') await mic.speak()
      await phone.tap(end)
      await phone.shows({ running: true, holding: false })
      // Holding is what opens the microphone in this mode. After either way of letting go the page
      // has none open, though the call still runs.
      expect(await mic.open()).toBe(0)
    }
    await cloud.until('reply_start')
    // The wait for reply_start comes first, so the second hold has certainly reached the cloud
    // when the frames are counted.
    expect(cloud.journal.frames('audio_start')).toHaveLength(1)

    if (platform === 'android') {
      // Sound has to be there before the tap, or the silence after it would prove nothing.
      await expect.poll(ear.sounding).toBe(true)
      await phone.tap('speakStop')
      await expect.poll(ear.sounding).toBe(false)
    } else {
      await phone.tap('speakStop')
      // Here the runtime plays the answer and the page's output stays out of it. What can be seen
      // is the request to stop, with its reason.
      await expect.poll(() => phone.calls('stopPlayback')).toContainEqual({ reason: 'speak-stop' })
    }
    await phone.tap('pickup', { mode: 'live' })
    await phone.shows({ running: true, pickup: 'live' })
  })

  test(`${platform}: a bundle is checked, offered, and switched to by a tap`, async ({ shell, cloud }) => {
    const phone = await shell({ platform })
    // The digest is taken over the same word that the data: address carries, so an offer with this
    // checksum matches its content.
    const checksum = createHash('sha256').update('bundle').digest('hex')
    // The offer returns what the fault returns, a function that takes it back. Its parameter hides
    // the outer checksum, which lets a wrong one be passed in.
    const offer = (checksum: string) =>
      cloud.faults.http('/ota/latest.json', { status: 200, body: { bundleId: 'b2', url: 'data:,bundle', checksum } })
    // Until the page has defined otaCheck this gives undefined, and the polls below simply try
    // again.
    const check = () => phone.page.evaluate(() => window.otaCheck?.(false))

    // Sixty-four zeros have the length of a SHA-256 digest in hex, so the offer is refused for its
    // value and not for its form.
    const withdraw = offer('0'.repeat(64))
    await expect.poll(check).toBe('error')
    // A bundle that failed its check must not be handed to the shell at all, not even as the one
    // for the next start.
    expect(await phone.calls('setNextBundle')).toEqual([])
    withdraw()
    offer(checksum)
    await expect.poll(check).toMatch(/ready|deferred/)
    // The wait for the load is registered before the click. The other way round, a quick reload
    // could be over before anybody listens.
    await Promise.all([phone.page.waitForEvent('load'), phone.page.click('#otabtn')])
    await phone.expectLine('page')
    // The second offer is still being made. The answer is now 'latest' because b2 is the installed
    // bundle, not because there is no offer.
    await expect.poll(check).toBe('latest')
    expect(await phone.stored('ew_ota_installed')).toBe('b2')
  })
}

// Without https, whose certificate no worker would accept.
inBrowser('a browser fetches none of the bridges, nor does its worker', async ({ device, cloud }) => {
  const { page } = await device({ worker: true })
  // A worker becomes activated only after its installation is done, so what it fetches while
  // installing is already in the journal when the list is drawn up.
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated')
  // flatMap drops every path that is no script, because an empty array adds nothing. The set
  // removes those that page and worker both asked for.
  const scripts = new Set(cloud.journal.of('request').flatMap(({ path }) => (path.endsWith('.js') ? path : [])))
  const paths = [...scripts]
  // Without this, an empty list of scripts would pass the test below without having examined
  // anything.
  expect(paths.filter((path) => /^\/assets\/viewer-/.test(path))).not.toEqual([])
  // The texts are searched, not the names of the files. What comes back are the paths with a hit,
  // so a failure names the scripts concerned.
  const speakToPlugins = await page.evaluate(async (paths) => {
    const texts = await Promise.all(paths.map(async (path) => (await fetch(path)).text()))
    const operations = /drainEvents|chatAction|removeAllDelivered|shareFile|downloadBundle|getVersionCode|PluginHeaders/
    // Promise.all keeps the order of its input, so the text at an index belongs to the path at the
    // same index.
    return paths.filter((_, at) => operations.test(texts[at] ?? ''))
  }, paths)
  expect(speakToPlugins).toEqual([])
})

/** The iPhone shell serves the page from a scheme of its own. Here "blob:" plays it. */
async function visitOwnScheme({ page, context }: InShell): Promise<void> {
  // The script has to be registered before the navigation below, since it takes effect only in
  // documents that are created afterwards.
  await context.addInitScript(() => {
    const note = () => Object.assign(window, { heldAtFirst: document.documentElement.dataset.nativeShell === '1' })
    // The first change is to 'interactive', when the markup is parsed and deferred scripts have
    // not run yet. It therefore shows what the page held back before its program could decide.
    // Without once, the change to 'complete' would overwrite the value.
    document.addEventListener('readystatechange', note, { once: true })
  })
  const address = await page.evaluate(async () => {
    // Under a blob: address, paths such as /assets/… have nothing to resolve against. The base
    // element points them back to the server's origin.
    const html = (await (await fetch('/')).text()).replace('<head>', `<head><base href="${location.origin}">`)
    return URL.createObjectURL(new Blob([html], { type: 'text/html' }))
  })
  // The address is assigned from inside the page, and the wait for it starts first so that the
  // navigation cannot be missed.
  await Promise.all([page.waitForURL(address), page.evaluate((address) => location.assign(address), address)])
}

// In each row the last value is the expected data-native-shell attribute: '1' where the surface
// takes over, null where the attribute is removed again.
test.for([
  ['takes over', {}, '1'],
  ['is absent', { without: ['NativeChatInteraction'] }, null],
  ['is too old', { surface: 'v2' }, null],
] satisfies [string, object, unknown][])(
  'on its own scheme the page holds its composer back until the surface %s',
  async ([, how, hold], { shell }) => {
    // The row's options are spread last, so they add to the common ones and would win over them.
    const phone = await shell({ platform: 'ios', account: null, patient: true, ...how })
    await visitOwnScheme(phone)
    await phone.expectLine('page')
    // True in all three rows: at first the page cannot know whether a surface will answer, so it
    // holds back even where none exists.
    expect(await phone.page.evaluate('heldAtFirst')).toBe(true)
    if (hold) await phone.shows({ surface: 'auth' })
    // getAttribute gives null for a missing attribute, so one poll serves both outcomes.
    await expect.poll(() => phone.page.getAttribute('html', 'data-native-shell')).toBe(hold)
    await phone.page.locator('#authEmail').waitFor()
    // The e-mail field is awaited first, so the form is drawn by now and the missing Google key is
    // not just late.
    expect(await phone.page.getByText(t('auth.google')).count()).toBe(0)
  },
)

test('a surface that never answers gives the composer back in the end', async ({ shell }) => {
  // The fake clock lets the page's patience run out without a real wait.
  const phone = await shell({ platform: 'ios', fakeClock: true, prepare: silenceSurface })
  await visitOwnScheme(phone)
  expect(await phone.page.evaluate('heldAtFirst')).toBe(true)
  // Eight seconds pass at once, so the page has to give up on the surface within that time.
  await phone.page.clock.fastForward(8000)
  await phone.page.locator('#talkbar').waitFor()
  expect(await phone.page.getAttribute('html', 'data-native-shell')).toBeNull()
})

test("the surface's account and consent keys, from a forgotten password to the deletion", async ({ shell, cloud }) => {
  const phone = await shell({ platform: 'android', account: null })
  // The watch starts before anything is tapped, so no notice that appears for a moment is missed.
  const notices = await watchNotices(phone)
  // Signed out, the curtain cannot be left: there is nothing behind it to go back to. Once signed
  // in below, the same surface reports true.
  await phone.shows({ surface: 'auth', complianceBackable: false })
  await phone.tap('authReset', { email: cloud.me.email })
  await phone.shows({ surface: 'auth', message: t('auth.reset.sent') })

  // A curtain that was asked for stays until Back.
  await phone.tap('account')
  await phone.tap('authSubmit', { email: cloud.me.email, password: PASSWORD })
  // The sign-in has succeeded and yet the surface is still auth. Elsewhere, where nobody asked for
  // the curtain, it goes to chat by itself.
  await phone.shows({ surface: 'auth', signedIn: true, complianceBackable: true })
  await phone.tap('complianceBack')
  await phone.shows({ surface: 'chat' })
  await phone.tap('account')
  // With the account signed in, the same key answers with a notice that names it.
  await expect.poll(notices).toContain(`Signed in as ${cloud.me.email}`)

  await phone.tap('consent')
  await phone.shows({ surface: 'consentWeb' })
  await phone.tap('consentAccept')
  await phone.shows({ surface: 'chat' })
  expect(await phone.stored('ew_consent_v1')).toBe('1')

  // The turn never finishes, so the reply stays open and the stop key has something to stop.
  cloud.script(() => new Promise(() => {}))
  await phone.open('assistant')
  await phone.tap('inputToggle')
  await phone.tap('send', { text: 'Take your time' })
  await phone.shows({ voiceInput: false, replyStop: true })
  // A draft takes the stop key's place: 'And' turns replyStop to false although the reply is still
  // running.
  await phone.tap('draft', { text: 'And' })
  await phone.shows({ replyStop: false, draft: 'And' })
  // The draft is emptied before the stop. Otherwise replyStop would be false because of the text,
  // and the check after the tap would prove nothing.
  await phone.tap('draft', { text: '' })
  await phone.tap('stopReply')
  await phone.shows({ replyStop: false })
  await phone.tap('backChat')
  await phone.shows({ visible: false })

  // Declining works from the list too, with no consent surface open, and takes back the agreement
  // given above.
  await phone.tap('consentDecline')
  await expect.poll(() => phone.stored('ew_consent_v1')).not.toBe('1')
  await phone.tap('deleteAccount')
  // The curtain has to come up by itself over the list, where the surface was hidden, and has to
  // carry the farewell.
  await phone.shows({ visible: true, surface: 'auth', signedIn: false, message: t('auth.delete_account.done') })
})

test('the surface drives menus and picker, and steps aside for whatever covers the page', async ({ shell, cloud }) => {
  const phone = await shell({ platform: 'android' })
  const { page } = phone
  await phone.shows({ visible: false, surface: 'chat', voiceInput: true, mode: 'rt' })
  // Index 0 is the first configuration of all. It goes out hidden and without an account, even on
  // a phone that is signed in, so nothing is shown before the page knows its state.
  expect((await phone.calls('configure'))[0]).toMatchObject({ visible: false, accountName: '', signedIn: false })
  // The list ends exactly at the lower edge: while the surface is hidden, no room is kept free for
  // it.
  expect(await page.locator('#chatlist').evaluate((list) => innerHeight - list.getBoundingClientRect().bottom)).toBe(0)
  await phone.open('agent:atlas')

  // The shell may report fractions. 300.4 becomes a gap of exactly 300 pixels.
  await phone.tap('bottomInset', { px: 300.4 })
  expect(await page.locator('#log').evaluate((log) => innerHeight - log.getBoundingClientRect().bottom)).toBe(300)

  await phone.tap('draft', { text: '/comp', composerMenu: 'true' })
  await page.locator('#slashmenu').getByText('compact').first().click()
  // Keeps only the configurations that ask for the focus. The comparison below is with a list of
  // one, so a focus that is asked for twice fails.
  const fills = async () => (await phone.calls('configure')).filter(({ composerFocus }) => composerFocus)
  // The choice in the page's menu replaces '/comp' as a whole and ends in a space, ready for an
  // argument. It also switches the composer to typing.
  await expect.poll(fills).toMatchObject([{ draft: '/compact ', voiceInput: false }])

  // Both halves take part in staging a file: the key is native, the menu belongs to the page, and
  // the file comes from the shell's picker.
  async function stageDot(): Promise<void> {
    // The function runs in the page and cannot see this module, so the picture is passed as an
    // argument.
    await page.evaluate((dataBase64) => {
      const attachments = [{ dataBase64, name: 'dot.png', mime: 'image/png' }]
      window.__shell.on('NativeChatInteraction', 'pickAttachments', () => ({ attachments }))
    }, PIXEL)
    await phone.tap('composerPlus')
    await page.click('[data-action="file"]')
    await page.locator('.attachcell').waitFor()
  }
  await stageDot()
  await phone.shows({ hasStaged: true })
  await phone.tap('send', { text: 'Look' })
  // With a file staged, the typed line travels as its caption.
  expect(await cloud.until('user_file')).toMatchObject({ caption: 'Look' })
  await phone.shows({ hasStaged: false, draft: '' })

  // From another origin, and without the cookie: only the bearer opens it.
  await phone.reload()
  await phone.connected()
  await phone.open('agent:atlas')
  await page.locator('#log img[src^="blob:"]').click()
  // The picture viewer belongs to the page, so the surface steps aside and the phone may turn.
  // Escape takes back both.
  await phone.shows({ visible: false, allowLandscape: true })
  await page.keyboard.press('Escape')
  await phone.shows({ visible: true, allowLandscape: false })

  cloud.say('agent:atlas', 'Worth quoting')
  await phone.bubble('Worth quoting').click({ button: 'right' })
  await page.getByText('Quote', { exact: true }).click()
  await page.locator('#logwrap > .hqbar').waitFor()
  // A quotation and a staged file exclude each other: the file that comes later removes the bar
  // above the composer.
  await stageDot()
  await page.locator('.hqbar').waitFor({ state: 'detached' })

  await phone.tap('privacy')
  // The account is withheld from the surface while the page is covered. Nobody has signed out:
  // closing the document brings signedIn back without a password.
  await phone.shows({ visible: false, signedIn: false, accountName: '' })
  await page.click('#privacydoc > button')
  await phone.shows({ signedIn: true })
})

test('what is typed natively outlives a crash, and what was deleted or sent there does not come back', async ({
  shell,
  expectedErrors,
}) => {
  // The crash is caused on purpose, so its message has to be among the expected ones before it
  // happens.
  expectedErrors.push(/The tab crashed/)
  const phone = await shell({ platform: 'ios' })
  const kept = () => phone.stored('ew_draft')
  // Waits until the text has reached storage. Without the poll, the crash below could come before
  // the write, and the test would depend on timing.
  const type = async (text: string) => {
    await phone.tap('draft', { text })
    await expect.poll(kept).toContain(text)
  }
  await phone.open('agent:atlas')
  await type('Not like this')
  await phone.tap('draft', { text: '' })
  // Read once, without a poll: an emptied draft has to be gone from storage as soon as the tap has
  // been handled. A delay would leave a moment in which deleted text comes back.
  expect(await kept()).toBeNull()
  await type('Buy oat milk')
  await phone.tap('send', { text: 'Buy oat milk' })
  await expect.poll(kept).toBeNull()

  await type('And bread')
  await crash(phone)
  const next = await phone.newTab()
  // The last configuration counts, since the first may go out before the draft is restored. Before
  // any call findLast gives undefined, and the poll goes on.
  await expect
    .poll(() => next.page.evaluate(() => window.__shell.calls.findLast(({ op }) => op === 'configure')?.args))
    .toMatchObject({ draft: 'And bread' })
})

// The first two rows lack the plugin or its operation, the third has an old version, and the last
// two take the call but reject it or never answer. The page has to end up with its own controls in
// all five.
test.for([
  ['absent', { without: ['NativeChatInteraction'] }],
  ['without its operation', { without: ['NativeChatInteraction.configure'] }],
  ['too old', { surface: 'v2' }],
  ['refusing', { prepare: () => window.__shell.on('NativeChatInteraction', 'configure', () => Promise.reject()) }],
  ['silent', { prepare: silenceSurface }],
] satisfies [string, object][])('a surface that is %s leaves the page its own controls', async ([, how], { shell }) => {
  const phone = await shell({ platform: 'ios', ...how })
  await phone.row('assistant').click()
  await phone.page.click('#talkbar')
  await phone.page.click('#pickuptoggle')
  // Exactly one message to the runtime, from the page's own toggle. The switch to ptt therefore
  // works without the surface.
  await expect.poll(() => phone.calls('setPickup')).toEqual([{ mode: 'ptt', holding: false, cancel: false }])
  // Zero where there is nothing to call, one where the attempt failed. A page that kept trying
  // would exceed it.
  expect((await phone.calls('configure')).length).toBeLessThanOrEqual(1)
})

test('an older surface holds to talk in its own words, and a lost configuration is sent again', async ({ shell }) => {
  // The stored pickup lets the call begin in ptt, so no toggle is needed before the hold.
  const phone = await shell({ platform: 'ios', surface: 'v3', storage: { ew_call_pickup: 'ptt' } })
  await phone.open('assistant')
  await phone.startCall()
  await phone.page.evaluate(() =>
    window.__shell.on('NativeChatInteraction', 'configure', () => {
      // The handler takes itself out before it throws. Only one configuration is lost, and the
      // next gets the shell's usual answer.
      window.__shell.on('NativeChatInteraction', 'configure')
      throw new Error('Busy')
    }),
  )
  await phone.tap('pttStart')
  // The lost configuration and its repetition both carry holding, hence more than one. A page that
  // sent it once and relied on it would stop at one.
  await expect
    .poll(async () => (await phone.calls('configure')).filter(({ holding }) => holding).length)
    .toBeGreaterThan(1)
  await phone.tap('pttEnd')
  await phone.page.locator('#log .bubble .voice').first().waitFor()
  await phone.shows({ running: true, holding: false })
  // The old words are recorded in their order, the first together with what it was turned into and
  // the shell's version. For the second, the name is all that is compared.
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
  // The reload cuts the call off without a hang-up, so the new page has to release a keep-alive
  // that it never started itself.
  await phone.reload()
  await expect.poll(() => phone.calls('stop')).toHaveLength(1)
  await phone.shows({ running: false, signedIn: true })

  // The shell answers the start, but says that nothing is active. The page must read the answer
  // and not take any reply for success.
  await phone.page.evaluate(() => window.__shell.on('NativeCallKeepAlive', 'start', () => ({ active: false })))
  await phone.startCall()
  await expect.poll(phone.error).toContain('minimizing will drop the call')
  const reports = await phone.page.evaluate(() => window.__voiceErrs)
  // 'bad_reply' tells this case apart from a call that failed: an answer came, but not a usable
  // one.
  expect(reports).toMatchObject([{ kind: 'call_keepalive_fail', step: 'start', detail: 'bad_reply' }])
  // In the first test the call outlived the lock. Here nothing holds it, so it has to end in an
  // orderly way and close the microphone.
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
  // The new name is a marker. Once it is on screen, the update that carried the apns switch has
  // been handled, so even the absence of a registration can be checked. 'attached' is enough,
  // because the row may be hidden behind another view.
  const dashboard = async (apns: boolean, name: string) => {
    cloud.change((account) => Object.assign(account.dashboardExtras, { apns }))
    cloud.changeAgent('nova', { name })
    await phone.row('agent:nova').getByText(name).waitFor({ state: 'attached' })
  }
  await dashboard(false, 'Switched off')
  // As long as the cloud has push switched off, the shell is not even asked for a token.
  expect(await phone.calls('register')).toEqual([])
  await dashboard(true, 'Switched on')
  await expect.poll(registered).toEqual(['a1b2c3'])
  await phone.emit('PushNotifications', 'registration', { value: 'renewed' })
  await expect.poll(registered).toEqual(['a1b2c3', 'renewed'])
  // The renewed token is passed on to the cloud, but the user is not asked a second time.
  expect(await phone.calls('requestPermissions')).toHaveLength(1)

  // The sign-out waits for the runtime, which then says that it still runs.
  await phone.page.evaluate(() => {
    // The event lets the test decide when stopCall returns, so the sign-out can be held open for
    // as long as the check needs.
    const released = new Promise((release) => addEventListener('release', release))
    window.__shell.on('AudioSession', 'stopCall', () => released)
    window.__shell.on('AudioSession', 'getStatus', () => ({ active: true }))
  })
  await phone.tap('logout')
  await cloud.until('apns_unregister')
  // This update would normally lead to a registration. It arrives while the sign-out is still
  // waiting, so the count has to stay at two.
  await dashboard(true, 'Leaving')
  expect(registered()).toHaveLength(2)
  await phone.page.evaluate(() => dispatchEvent(new Event('release')))
  // The runtime reports that it is still active, so the phone remains signed in and registers
  // again: three frames in all.
  await expect.poll(registered).toHaveLength(3)
  // Without a handler, on() brings back the shell's usual answers, which the second sign-out needs
  // in order to succeed.
  await phone.page.evaluate(() => window.__shell.on('AudioSession', 'getStatus'))
  await phone.page.evaluate(() => window.__shell.on('AudioSession', 'stopCall'))

  const notification = { data: { b: 'agent:atlas' } }
  await phone.emit('PushNotifications', 'pushNotificationActionPerformed', { notification })
  // The tap on the notification opens the thread it names, which also shows that the account is
  // still there.
  await phone.page.locator('#brainname', { hasText: 'Atlas' }).waitFor()

  // In a call the farewell must pass before the runtime's socket closes.
  await phone.startCall()
  await phone.tap('logout')
  // What is withdrawn is the token that was valid last, not the first one.
  expect(await cloud.until('apns_unregister')).toMatchObject({ token: 'renewed' })
  await phone.shows({ signedIn: false })
  expect(await phone.calls('removeAllDeliveredNotifications')).toHaveLength(2)
})

test('push: a shell that gets no token never asks the user', async ({ shell, cloud }) => {
  cloud.me.dashboardExtras.apns = true
  const phone = await shell({
    platform: 'ios',
    // Every attempt to register fails at once, before the page has had a token.
    prepare: () =>
      window.__shell.on('PushNotifications', 'register', () =>
        window.__shell.emit('PushNotifications', 'registrationError'),
      ),
  })
  // The new name brings a second update, after which a page that keeps trying would register
  // again.
  cloud.changeAgent('nova', { name: 'Once more' })
  await phone.row('agent:nova').getByText('Once more').waitFor()
  // One registration with empty arguments, and no question. The user would otherwise be asked for
  // something this shell cannot deliver.
  expect([await phone.calls('register'), await phone.calls('requestPermissions')]).toEqual([[{}], []])
})
