/** The sign-in gate, consent, Google, and leaving for good. */

import {
  gateSays,
  lastCode,
  openSettings,
  PASSWORD,
  requestsTo,
  signedInAs,
  signIn,
  signOut,
  submitCode,
  submitGate,
} from './support/account'
import { type Device, expect, hold, test } from './support/journey'

/**
 * Takes people through the sign-in gate and what surrounds it: sign-up, codes by mail, consent,
 * password reset, Google, links that carry a token, and deletion. A device runs the app in a
 * browser, helpers fill in the gate's forms, and cloud plays the service: its faults shape the
 * answers, its mail holds the codes, and its journal shows what arrived. A fault or a route has to
 * be in place before the step that sends the request it is meant for. Answers come in their own
 * time, so checks that depend on one poll or wait for it.
 */
const ME = 'me@uvra.test'
const DEMO = 'demo@uvra.test'
const HALF_AN_HOUR_MS = 30 * 60_000
const DAY_MS = 24 * 3_600_000
/**
 * [^/]* leaves room for a build hash but stays within the last part of the path:
 * /assets/gate-room-1a2b.js matches, /gate-room/x.js does not.
 */
const GATE_CODE = /gate-room[^/]*\.js$/

/** Counts how often the gate opens, from before the app's first line. */
async function watchGate({ page }: Device): Promise<() => Promise<string | null>> {
  // An init script runs in every new document before the page's own scripts, so the observer is
  // there when the gate gets its class. A page that is already open is not affected; the watching
  // starts with its next navigation.
  await page.addInitScript(() => {
    // This is a mark and not a tally: one opening or five leave the same 'opened', and none leaves
    // null.
    const note = () => document.querySelector('#authgate.show') && sessionStorage.setItem('gate', 'opened')
    // Clearing the mark at the start of a document ties the result to the page that is open now. A
    // gate that rightly showed before a sign-in led to a new page does not count.
    sessionStorage.removeItem('gate')
    new MutationObserver(note).observe(document, { subtree: true, attributeFilter: ['class'] })
  })
  return () => page.evaluate(() => sessionStorage.getItem('gate'))
}

test('a new person signs up, verifies, lands in the chat, and agrees before the first line goes out', async ({
  device,
  cloud,
}) => {
  const phone = await device({ account: null })
  const { page } = phone
  // Switches the gate from sign-in to sign-up, and the submits below rely on it staying there.
  await page.click('#authToggle')
  // seven77 has 7 characters, one below the minimum of 8. The message is read without polling, so
  // it has to stand there as soon as the submit is done.
  await submitGate(phone, 'new@uvra.test', 'seven77')
  expect(await gateSays(phone)).toBe('Password must be at least 8 characters')
  await submitGate(phone, ME)
  await expect.poll(() => gateSays(phone)).toContain('already registered')

  await submitGate(phone, 'new@uvra.test')
  await page.getByText('We sent a code to new@uvra.test').waitFor()
  await submitCode(phone, '000000')
  await expect.poll(() => gateSays(phone)).toBe('Incorrect or expired code')
  // times: 1 spoils one request, so the same code can still succeed afterwards. An HTML error page
  // has to read as a server out of reach, not as a wrong code.
  cloud.faults.http('/auth/verify', { status: 502, html: 'Bad gateway', times: 1 })
  await submitCode(phone, lastCode(cloud))
  await expect.poll(() => gateSays(phone)).toBe("Couldn't reach the server")
  // Without a g flag only the first three characters are replaced, and $& puts them back between
  // spaces: 123456 becomes ' 123 456'. A code written in groups has to be accepted.
  await submitCode(phone, lastCode(cloud).replace(/.../, ' $& '))
  await expect.poll(() => gateSays(phone)).toBe('Email verified ✓')
  await signedInAs(phone, 'new@uvra.test')

  await phone.say('hello there')
  await page.click('#consent_decline')
  // Declining keeps the line in the composer, and the empty journal shows that it did not slip out
  // before the choice.
  expect([await phone.composer.inputValue(), cloud.journal.frames('text')]).toEqual(['hello there', []])
  // The hint brings the question back, and Escape closes it without an answer, so the next send
  // has to ask again.
  await page.click('#consentHint')
  await page.keyboard.press('Escape')
  await page.click('#send')
  await page.click('#consent_agree')
  await phone.bubble('hello there').first().waitFor()
  await cloud.until('reply_end')
  // The question came up three times for one line, which still may go out just once.
  expect(cloud.journal.frames('text')).toHaveLength(1)
  expect(await page.isVisible('#consentHint')).toBe(false)
})

test('where storage refuses the consent, agreeing once is still enough', async ({ device, cloud }) => {
  const phone = await device({ consented: false })
  // Only writes under the consent key fail, as in a full storage; other keys are stored as usual.
  // A reload would undo the patch, so the test stays in this document.
  await phone.page.evaluate(() => {
    const { setItem } = Storage.prototype
    Storage.prototype.setItem = function (key, value) {
      if (key === 'ew_consent_v1') throw new Error('full')
      setItem.call(this, key, value)
    }
  })
  await phone.open('assistant')
  await phone.say('first')
  await phone.page.click('#consent_agree')
  await cloud.until('reply_end')
  // Storage cannot give the consent back, so the second line gets through only if the page itself
  // remembers it.
  await phone.say('second')
  await cloud.until('text', ({ text }) => text === 'second')
  expect(await phone.page.isVisible('#consentgate')).toBe(false)
})

test('a sign-in says what went wrong, and works in the end', async ({ device, cloud }) => {
  const phone = await device({ account: null })
  // On a screen this small the error line must be visible without scrolling, which is why its
  // lower edge is measured against 568.
  await phone.page.setViewportSize({ width: 320, height: 568 })
  await submitGate(phone, ME, 'wrong')
  await expect.poll(() => gateSays(phone)).toMatch(/email or password/i)
  const lowerEdge = await phone.page.locator('#authMsg').evaluate((line) => line.getBoundingClientRect().bottom)
  expect(lowerEdge).toBeLessThanOrEqual(568)
  cloud.faults.http('/auth/login', { status: 429, times: 1 })
  await submitGate(phone, ME)
  await expect.poll(() => gateSays(phone)).toMatch(/too many/i)

  await phone.setOffline(true)
  await submitGate(phone, ME)
  await expect.poll(() => gateSays(phone)).toBe("Couldn't reach the server")
  expect(await phone.page.textContent('#authSubmit')).toBe('Retry')
  await phone.setOffline(false)
  // Nothing is typed again before this click: Retry has to send what the form still holds.
  await phone.page.click('#authSubmit')
  await signedInAs(phone, ME)
  await phone.row('agent:atlas').waitFor()
})

test('a returning person never sees the gate, also while the service is silent', async ({ device, cloud }) => {
  // path: null puts off the first navigation, so that the watcher and the fault are ready before
  // the page loads.
  const phone = await device({ path: null })
  const gateOpened = await watchGate(phone)
  // There is no times here, so the fault is not limited to one request. A 503 says nothing about
  // the token, and the person must be kept.
  cloud.faults.http('/auth/me', { status: 503 })
  await phone.visit()
  await phone.row('agent:atlas').waitFor()
  expect(await gateOpened()).toBeNull()
})

test('a slow answer at the start does not disturb somebody who is filling in the form', async ({ device, cloud }) => {
  const phone = await device({ account: null })
  // The first start has to be over, or the fault below could catch its request instead of the one
  // from the reload.
  await phone.connected()
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await phone.reload()
  await phone.page.click('#authToggle')
  // The wait begins before answer() lets the response go; begun later, it could miss the event.
  const answered = phone.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/auth/me'))
  answer()
  await answered
  // If the late answer had turned the form back to sign-in, this new address would not reach the
  // code step.
  await submitGate(phone, 'new@uvra.test')
  await phone.page.locator('#authCode').waitFor()
})

test('when the gate’s code does not come, it still covers the page and offers another try', async ({ device }) => {
  const phone = await device({ account: null, path: null })
  await phone.page.route(GATE_CODE, (route) => route.abort())
  await phone.visit()
  // The gate's own script was aborted, so this message has to come from code outside it.
  await expect.poll(() => gateSays(phone)).toBe("Couldn't reach the server")
  await phone.page.unroute(GATE_CODE)
  await phone.page.click('#authReload')
  await signIn(phone, ME)
})

test('a gate whose code neither comes nor fails says so, and opens once it is here', async ({ device }) => {
  const phone = await device({ account: null, path: null, fakeClock: true })
  const code = hold()
  // The request stays open until code.end(): no error arrives that the app could react to, so only
  // its own time limit can bring up the message.
  await phone.page.route(GATE_CODE, (route) => code.over.then(() => route.continue()))
  await phone.visit()
  await phone.page.locator('#authgate').waitFor()
  await phone.page.clock.fastForward(10_000)
  await phone.page.locator('#authReload').waitFor()
  expect(await gateSays(phone)).toBe("Couldn't reach the server")
  // Nobody clicks the reload button here. The late script has to replace the message with the form
  // by itself.
  code.end()
  await signIn(phone, ME)
})

test('a verify-only token is kept nowhere and opens nothing until the code is in', async ({ device, cloud }) => {
  const { uid, email = '' } = cloud.account({ verified: false })
  cloud.faults.token({ verifyOnly: true })
  const mailWorks = cloud.faults.mail(false)
  const phone = await device({ account: null })
  const { page } = phone
  await phone.connected()
  // Kept for comparison: if the value is the same after the sign-in below, the verify-only token
  // was not stored in its place.
  const anonymous = await phone.stored('ew_backend')
  await submitGate(phone, email)
  await page.getByText(`Couldn't send the code to ${email}.`).waitFor()
  expect(await page.locator('#authVerify .authlink:visible').allTextContents()).toEqual([
    'Use a different email',
    'Use another account',
    'Resend code',
  ])

  mailWorks()
  cloud.skip(3000)
  await page.click('#authResend')
  await expect.poll(() => gateSays(phone)).toBe('Code resent — check your inbox')
  expect([await page.isVisible('#authVerifyExit'), await page.isDisabled('#authResend')]).toEqual([false, true])
  expect(await phone.stored('ew_backend')).toBe(anonymous)
  // A connect entry with this uid would mean that the verify-only token had opened a connection
  // before the code was in.
  expect(cloud.journal.of('connect').map((line) => line.uid)).not.toContain(uid)

  await submitCode(phone, lastCode(cloud))
  await signedInAs(phone, email)
})

test('whoever verified elsewhere is led from a verify-only token to the sign-in', async ({ device, cloud }) => {
  const account = cloud.account({ verified: false })
  cloud.faults.token({ verifyOnly: true })
  const phone = await device({ account: null })
  const { page } = phone
  await submitGate(phone, account.email ?? '')
  await page.getByText('We sent a code').waitFor()
  // Acts as a verification on another device, after the code form was opened here. The code then
  // no longer leads on, and the page has to offer the sign-in.
  account.verified = true
  await submitCode(phone, lastCode(cloud))
  await page.getByRole('button', { name: 'Already verified? Sign in' }).click()
  expect(await gateSays(phone)).toBe(`Enter the password for ${account.email}`)
  // The keys go to whatever has the focus, so this also shows that the password field has it. The
  // newline submits the form.
  await page.keyboard.type(`${PASSWORD}\n`)
  await signedInAs(phone, account.email ?? '')
})

test('when the socket demands verification, the code signs the same person in again', async ({ device, cloud }) => {
  const account = cloud.account({ email: 'late@uvra.test', verified: false })
  const phone = await device({ account })
  // 1008 is the WebSocket close code for a policy violation; the reason text tells the app that a
  // code is what is needed.
  cloud.faults.close(1008, 'verify_required')
  await phone.page.getByText('Enter the latest code from your mail at late@uvra.test').waitFor()
  expect(await phone.stored('ew_acct')).toBeNull()
  await phone.page.click('#authResend')
  await expect.poll(() => cloud.mail).toHaveLength(1)
  await submitCode(phone, lastCode(cloud))
  await signedInAs(phone, 'late@uvra.test')
})

test('an app that is never loaded anew stays signed in for as long as the service renews its token', async ({
  phone,
  cloud,
}) => {
  cloud.faults.token({ renew: true })
  await phone.open('assistant')
  await phone.composer.fill('half a line')
  for (let month = 0; month < 3; month++) {
    // Each round notes the token, moves the service's clock, and cuts the connection so that the
    // app has to come back. Waiting for a different token keeps the rounds apart.
    const token = await phone.stored('ew_backend')
    cloud.faults.clock(20 * DAY_MS)
    cloud.faults.drop(phone)
    await expect.poll(() => phone.stored('ew_backend')).not.toBe(token)
  }
  await phone.connected()
  expect(await phone.page.isVisible('#authgate')).toBe(false)
  expect(await phone.composer.inputValue()).toBe('half a line')
})

test('a sign-in that asks for a code has one sent', async ({ device, cloud }) => {
  const { email = '' } = cloud.account({ verified: false })
  const phone = await device({ account: null })
  const mailWorks = cloud.faults.mail(false)
  await submitGate(phone, email)
  await phone.page.getByText(`Couldn't send the code to ${email}.`).waitFor()
  // Putting the code off lets the person in unverified, so there is a session to sign out of
  // before the second sign-in.
  await phone.page.click('#authVerifyLater')
  await signOut(phone)

  mailWorks()
  cloud.faults.clock(HALF_AN_HOUR_MS)
  await submitGate(phone, email)
  await phone.page.getByText(`We sent a code to ${email}`).waitFor()
  // The mail that failed at first is not sent later on: the one here belongs to the second
  // sign-in.
  expect(cloud.mail).toHaveLength(1)
  await submitCode(phone, lastCode(cloud))
  await signedInAs(phone, email)
})

test('an address that was verified on one device is verified on the other', async ({ device, cloud }) => {
  const account = cloud.account({ verified: false })
  const [phone, desktop] = [await device({ account }), await device({ account, size: 'desktop' })]
  // Two more tabs on the phone: waiting will have the code form open, tab just the settings, and
  // both have to learn of the verification.
  const [waiting, tab] = [await phone.newTab(), await phone.newTab()]
  for (const one of [waiting, tab]) {
    await one.connected()
    await openSettings(one)
  }
  await waiting.page.click('#acctVerifyBtn')
  for (const one of [phone, desktop]) {
    await openSettings(one)
    await one.page.click('#acctVerifyBtn')
    await one.page.getByText(`Enter the latest code from your mail at ${account.email}`).waitFor()
  }
  // Three code forms are open and no mail has gone out. On this path it takes the resend, so phone
  // and desktop can enter the same code.
  expect(cloud.mail).toEqual([])
  await phone.page.click('#authResend')
  await expect.poll(() => cloud.mail).toHaveLength(1)
  await submitCode(phone, lastCode(cloud))
  await phone.page.locator('#authgate').waitFor({ state: 'hidden' })

  // The code has done its work on the phone already. For an address that is verified by now, the
  // second device must hear success and not a refusal.
  await submitCode(desktop, lastCode(cloud))
  await expect.poll(() => gateSays(desktop)).toBe('Email verified ✓')
  await desktop.page.locator('#authgate').waitFor({ state: 'hidden' })
  expect(await desktop.page.isVisible('#acctVerifyBtn')).toBe(false)

  // Nobody touches these tabs any more, so the form and the buttons have to disappear by
  // themselves.
  for (const { page } of [waiting, tab]) {
    await page.locator('#authgate').waitFor({ state: 'hidden' })
    await page.locator('#acctVerifyBtn').waitFor({ state: 'hidden' })
  }
})

test('a forgotten password: from the gate to the mail, the reset page, and into the app', async ({ device, cloud }) => {
  const desktop = await device({ account: null, size: 'desktop' })
  const { page } = desktop
  await page.fill('#authEmail', ME)
  await page.click('#authForgot')
  await page.click('#authResetBtn')
  await expect.poll(() => gateSays(desktop)).toContain('a reset link is on its way')

  await desktop.visit(cloud.mail.at(-1)?.link)
  await page.fill('#f_pw', 'a new password')
  await page.fill('#f_pw2', 'a new password')
  await page.click('#submitBtn')
  await signedInAs(desktop, ME)
  await signOut(desktop)
  // The old password has to fail, or the reset would have added a second one instead of replacing
  // it.
  await submitGate(desktop, ME, PASSWORD)
  await expect.poll(() => gateSays(desktop)).toMatch(/email or password/i)
  await submitGate(desktop, ME, 'a new password')
  await signedInAs(desktop, ME)
})

test('Google signs in without the form showing again, and leaves no token in the address', async ({ device }) => {
  const phone = await device({ account: null, path: null })
  const gateOpened = await watchGate(phone)
  await phone.visit()
  // The last check rests on this: a person who is not to be remembered must not appear in
  // ew_accounts_v1.
  await phone.page.uncheck('#authRemember')
  await phone.page.click('#authGoogle')
  await signedInAs(phone, DEMO)
  expect([await gateOpened(), new URL(phone.page.url()).hash]).toEqual([null, ''])
  expect([await phone.stored('ew_google_started'), await phone.stored('ew_accounts_v1')]).toEqual([null, null])
})

test('after a sign-in on the standalone page the form does not show again', async ({ device }) => {
  const phone = await device({ account: null, path: '/login.html' })
  // The standalone page is already open, so the watcher first runs in the page that follows the
  // sign-in, which is the one in question.
  const gateOpened = await watchGate(phone)
  await phone.page.fill('#f_email', ME)
  await phone.page.fill('#f_pw', PASSWORD)
  await phone.page.click('#submitBtn')
  await signedInAs(phone, ME)
  expect(await gateOpened()).toBeNull()
})

test.for([
  { who: 'me', mark: 'none' },
  { who: 'nobody', mark: 'stale' },
])('a link with a token asks first ($who signed in, mark: $mark)', async ({ who, mark }, { device, cloud }) => {
  const stranger = cloud.account({ email: 'stranger@uvra.test' })
  const link = `/?from=mail#auth_token=${cloud.token(stranger)}`
  // A note of a Google sign-in that was started 15 minutes ago is too old to vouch for this link,
  // so the question still has to come.
  const storage = mark === 'stale' ? { ew_google_started: String(Date.now() - 15 * 60_000) } : undefined
  const phone = await device({ account: who === 'me' ? cloud.me : null, storage, path: link })
  const sheet = phone.page.getByRole('alertdialog', { name: 'Switch account' })
  await phone.connected()
  await sheet.getByText('Cancel').click()
  // Only the fragment with the token goes; the query in front of it stays.
  expect(phone.page.url()).toBe(`${cloud.url}/?from=mail`)
  expect(cloud.journal.of('connect').map(({ uid }) => uid)).not.toContain(stranger.uid)
  expect(await phone.page.isVisible('#authgate')).toBe(who === 'nobody')

  // mail becomes chat because an address that differs in nothing but its fragment would not load
  // the page anew.
  await phone.visit(link.replace('mail', 'chat'))
  await sheet.getByText('Sign in').click()
  await signedInAs(phone, 'stranger@uvra.test')
})

test('a token in a link is named or ignored, and never stays in the address or the timing records', async ({
  device,
  cloud,
}) => {
  const token = cloud.token(cloud.account({ email: 'stranger@uvra.test' }))
  const phone = await device({ path: `/#auth_token=${token}` })
  const { page } = phone
  const sheet = page.getByRole('alertdialog')
  // Joins the address with the performance entries, whose names hold the full URLs of requests.
  const records = () => page.evaluate(() => `${location.href} ${JSON.stringify(performance.getEntries())}`)
  await sheet.getByText('stranger@uvra.test').waitFor()
  await sheet.getByText('Cancel').click()

  // Listening starts before the address changes. finished() waits for the whole answer, so the
  // sheet is not checked too early.
  const refused = page.waitForResponse((response) => response.status() === 401)
  await page.evaluate(() => location.assign('#auth_token=junk'))
  await (await refused).finished()
  await phone.open('assistant')
  expect(await sheet.count()).toBe(0)

  await page.click('#histsearch')
  await page.getByRole('searchbox').fill('diagnosis')
  // The search word has to show up in the records first; otherwise its absence after the sign-out
  // would prove nothing.
  await expect.poll(records).toContain('diagnosis')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await signOut(phone)
  expect(await records()).not.toMatch(/auth_token|diagnosis/)
})

test('a sign-in page leads on without the fragment of its link', async ({ device, cloud }) => {
  // The inner link is encoded as a whole, so its ? and # belong to next and not to the address of
  // the sign-in page.
  const next = encodeURIComponent(`/?from=mail#auth_token=${cloud.token(cloud.account())}`)
  const { page } = await device({ account: null, path: `/login.html?next=${next}` })
  // Decoded, next is /?from=mail: path and query are handed on, the fragment is not.
  expect(await page.locator('a[href^="/signup.html"]').getAttribute('href')).toBe('/signup.html?next=%2F%3Ffrom%3Dmail')
})

test('after a sign-in the keyboard stands on the list', async ({ device }) => {
  const desktop = await device({ account: null, size: 'desktop' })
  await submitGate(desktop, ME)
  await desktop.page.locator('.chatrow:focus').waitFor()
})

/**
 * Returns after the last click without waiting for the service's answer, so a caller can hold that
 * answer or confirm once more meanwhile.
 */
async function confirmDeletion(device: Device): Promise<void> {
  await openSettings(device)
  await device.page.click('#acctDeleteBtn')
  await device.page.getByRole('button', { name: 'Delete permanently' }).click()
}

test('a deletion waits out a handover, says that it is done, and forgets the account', async ({ phone, cloud }) => {
  // The account has to be in the list first, or the null at the end would show nothing.
  await expect.poll(() => phone.stored('ew_accounts_v1')).toContain(ME)
  const body = { ok: false, reason: 'handover' }
  const answer = cloud.faults.http('/auth/delete', { status: 503, body, hang: true })
  await confirmDeletion(phone)
  // A second confirmation while the first request hangs must not send another. The two requests
  // counted below are the held one and the retry after the handover.
  await confirmDeletion(phone)
  answer()
  await phone.page.locator('#authEmail').waitFor()
  await expect.poll(() => gateSays(phone)).toBe('Account deleted')
  expect([requestsTo(cloud, '/auth/delete'), await phone.stored('ew_accounts_v1')]).toEqual([2, null])
})

test('a deletion that failed says how far it got, and signs nobody out', async ({ phone, cloud }) => {
  const incomplete = (step: string) => ({ ok: false, error: 'delete_incomplete', failedSteps: [step] })
  // The words may not claim more than the answer shows: after a 401 the outcome is open, without
  // deleteAccount the account still exists, and without files a part is left over.
  for (const [status, body, words] of [
    [401, { ok: false }, "Couldn't confirm your account was deleted"],
    [500, incomplete('deleteAccount'), 'your account is still here'],
    [500, incomplete('files'), "wasn't fully removed"],
  ] as const) {
    cloud.faults.http('/auth/delete', { status, body, times: 1 })
    await confirmDeletion(phone)
    await expect.poll(phone.toast).toContain(words)
  }
  await signedInAs(phone, ME)
})
