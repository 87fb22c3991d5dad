/** The standalone pages: sign up, sign in, reset. */

import { lastCode, PASSWORD, requestsTo, signedInAs } from './support/account'
import { type Device, expect, test, withoutStars } from './support/journey'

/**
 * The account that exists from the start. Signing up with it is therefore refused, and other tests
 * expect it to stay signed in.
 */
const ME = 'me@uvra.test'

/**
 * Only the named fields are filled, and the rest keep what was typed before. An empty object just
 * presses the key again, and { pw } changes the password beside an address that stays.
 */
async function submit({ page }: Device, fields: Record<string, string>): Promise<void> {
  for (const [name, value] of Object.entries(fields)) await page.fill(`#f_${name}`, value)
  await page.click('#submitBtn')
}

/**
 * Reads without waiting. Checks made in the page can be compared at once, while an error that
 * comes from the server needs a poll around it.
 */
const errors = ({ page }: Device) => page.locator('.help.err, #msg.err:visible').allTextContents()

test.beforeEach(({ cloud }) => withoutStars(cloud))

test('a sign-up checks its fields one by one, verifies at the sixth digit, and goes on', async ({ device, cloud }) => {
  // The destination is '/?from=site' in encoded form. It has to survive the link to the sign-in
  // page and the whole verification.
  const phone = await device({ account: null, path: '/signup.html?next=%2F%3Ffrom%3Dsite' })
  const { page } = phone
  // Password and agreement are missing as well, but a single complaint comes back: the first field
  // that fails ends the check.
  await submit(phone, { email: 'a..b@uvra.test' })
  expect(await errors(phone)).toEqual(["That email doesn't look right"])
  // 'seven77' has seven characters, one fewer than the limit of eight.
  await submit(phone, { email: ME, pw: 'seven77' })
  expect(await errors(phone)).toEqual(['Password needs at least 8 characters'])
  await submit(phone, { pw: 'abcdEFGH1234' })
  expect([await errors(phone), await page.textContent('#pwlv')]).toEqual([['Please agree to continue'], 'Strong'])
  // Three attempts were turned down and none has reached the server, so these checks are the
  // page's own.
  expect(requestsTo(cloud, '/auth/signup')).toBe(0)

  await page.check('#f_consent')
  await submit(phone, {})
  // The address is taken. The way out is a link to the sign-in, which has to carry the destination
  // along.
  expect(await page.getAttribute('#emailhelp a', 'href')).toBe('/login.html?next=%2F%3Ffrom%3Dsite')
  await submit(phone, { email: 'new@uvra.test' })
  await page.getByText('We sent a code to new@uvra.test.').waitFor()
  // Typed key by key: the letter is dropped, and the last zero is the sixth digit. Nothing is
  // clicked, so the refusal shows that the code was sent by itself.
  await page.locator('#f_code').pressSequentially('00a0000')
  await expect.poll(() => errors(phone)).toEqual(['Wrong or expired code'])
  // The code goes in at one stroke and with a space after the third digit, 123456 as '123 456',
  // the way people copy it. The space must not count as a character.
  await page.fill('#f_code', lastCode(cloud).replace(/.../, '$& '))
  await page.waitForURL('/?from=site')
  await signedInAs(phone, 'new@uvra.test')
})

test('a verify-only token is stored only once verified, and a mail that failed is never called sent', async ({
  device,
  cloud,
}) => {
  cloud.account({ email: 'new@uvra.test', verified: false })
  cloud.faults.token({ verifyOnly: true })
  // The call returns a function that gets the mail going again. Until then every code fails to go
  // out.
  const mailWorks = cloud.faults.mail(false)
  const phone = await device({ account: null, path: '/login.html', fakeClock: true })
  const { page } = phone
  await submit(phone, { email: 'new@uvra.test', pw: PASSWORD })
  await page.getByText("Couldn't send the code to new@uvra.test.").waitFor()
  // The failed mail belongs to the sign-in itself, hence no request to resend yet. The key for
  // another address is offered because the code may never come.
  expect([await page.isVisible('#otherEmailBtn'), requestsTo(cloud, '/auth/resend-code')]).toEqual([true, 0])

  await page.click('#resendBtn')
  // Asked again too soon, the server refuses. The page has to say so, and must not report a mail
  // as sent.
  await expect.poll(() => errors(phone)).toEqual(["Too many attempts — this one wasn't processed"])
  expect(await page.isDisabled('#resendBtn')).toBe(true)
  mailWorks()
  // Two clocks have to advance: the cloud's, or it would refuse again, and the page's, or the key
  // would stay disabled.
  cloud.skip(30_000)
  await page.clock.fastForward(30_000)
  await page.getByRole('button', { name: 'Resend code' }).click()
  await page.getByText('Sent — check your inbox').waitFor()
  // Storage is still empty, although the page already has a token to ask for codes with. It could
  // not open the app, and so must not look like a session.
  expect([await page.isVisible('#otherEmailBtn'), await phone.stored('ew_backend')]).toEqual([false, null])

  await page.fill('#f_code', lastCode(cloud))
  await signedInAs(phone, 'new@uvra.test')
})

// The row says which kind of token the sign-in gives: false for a full one, true for one that
// serves for verification only.
test.for([false, true])(
  'an address that was verified on another device needs no code any more: verify-only %s',
  async (verifyOnly, { device, cloud }) => {
    const account = cloud.account({ email: 'new@uvra.test', verified: false })
    cloud.faults.token({ verifyOnly })
    const phone = await device({ account: null, path: '/login.html' })
    const credentials = { email: 'new@uvra.test', pw: PASSWORD }
    await submit(phone, credentials)
    await phone.page.getByText('We sent a code').waitFor()
    // Set only once the page is asking for the code, as if the link had been opened elsewhere in
    // the meantime.
    account.verified = true
    await phone.page.fill('#f_code', lastCode(cloud))
    // A full token is good as soon as the account is verified. The limited one stays limited, so
    // the page offers a link, and the credentials have to be entered again.
    if (verifyOnly) {
      await phone.page.getByRole('link', { name: 'Already verified? Sign in' }).click()
      await submit(phone, credentials)
    }
    await signedInAs(phone, 'new@uvra.test')
  },
)

test('whoever asks for a code after the session ended elsewhere is led to the sign-in', async ({ device, cloud }) => {
  cloud.account({ email: 'new@uvra.test', verified: false })
  // With no mail sent there is no waiting time either, so the resend key is enabled from the
  // start.
  cloud.faults.mail(false)
  const phone = await device({ account: null, path: '/login.html' })
  const { page } = phone
  await submit(phone, { email: 'new@uvra.test', pw: PASSWORD })
  await page.locator('#resendBtn:enabled').waitFor()
  // The session disappears behind the back of the open page, as it would after a sign-out in
  // another tab.
  await page.evaluate(() => localStorage.clear())
  await page.click('#resendBtn')
  await page.locator('#f_email').waitFor()
})

test('a sign-in says why it failed, asks an unverified account for its code, and changes only the token', async ({
  device,
  cloud,
}) => {
  cloud.account({ email: 'new@uvra.test', verified: false })
  const storage = { ew_backend: '{"mode":"byo","provider":"other"}' }
  const phone = await device({ account: null, path: '/login.html', storage })
  await submit(phone, { email: ME, pw: 'wrong password' })
  await expect.poll(() => errors(phone)).toEqual(['Wrong email or password'])
  // The focus returns to the key, so the next attempt needs no search for it.
  await phone.page.locator('#submitBtn:focus').waitFor()
  // Every plain object inherits a property called 'constructor'. Looking the reason up in a table
  // of messages without checking for own keys would find a function. Expected is the general
  // sentence with the reason in brackets.
  cloud.faults.http('/auth/login', { status: 500, body: { reason: 'constructor' }, times: 1 })
  await submit(phone, {})
  await expect.poll(() => errors(phone)).toEqual(["That didn't work (constructor)"])
  // The third cause has its own words: without a network there is neither a status nor a reason to
  // show.
  await phone.setOffline(true)
  await submit(phone, {})
  await expect.poll(() => errors(phone)).toEqual(["Couldn't reach the server"])

  await phone.setOffline(false)
  await submit(phone, { email: 'new@uvra.test', pw: PASSWORD })
  await phone.page.getByText('We sent a code').waitFor()
  // One mail in all. Of the four attempts only the last, with the unverified account, asks for a
  // code.
  expect(cloud.mail).toHaveLength(1)
  // The stored settings keep their values and their order, and the token is added at the end.
  // Writing a fresh object would lose mode and provider.
  expect(await phone.stored('ew_backend')).toMatch(/^{"mode":"byo","provider":"other","token":"[^"]+"}$/)
})

test('a reset: asked for, refused when its link is stale, and on a phone it points back to the app', async ({
  device,
  cloud,
}) => {
  const phone = await device({ account: null, path: '/reset.html' })
  const { page } = phone
  // Without a token in the address there is no password to set, so only the e-mail field is shown.
  expect(await page.isVisible('#f_pw')).toBe(false)
  await submit(phone, { email: ME })
  await page.click('#resetAgain')
  await page.getByText('Sent — check your inbox').waitFor()
  expect(await page.isDisabled('#resetAgain')).toBe(true)

  // The second request makes the first link invalid. The mails are in the order of sending, so the
  // older link comes first.
  const [stale, fresh] = cloud.mail.map(({ link }) => link)
  await phone.visit(stale)
  await submit(phone, { pw: 'a new password', pw2: 'another password' })
  expect(await errors(phone)).toEqual(["Passwords don't match"])
  // pw still holds the earlier entry and now matches. This attempt reaches the server and fails
  // there, because of the link.
  await submit(phone, { pw2: 'a new password' })
  await page.getByRole('link', { name: 'Request a new reset' }).waitFor()

  // For one request the server agrees without giving a token. The page then has nobody to sign in
  // and can only point to the sign-in, with the language kept. Since this answer bypasses the real
  // reset, the fresh link still works further down.
  cloud.faults.http('/auth/reset', { status: 200, body: { ok: true }, times: 1 })
  await phone.visit(`${fresh}&lang=en`)
  await submit(phone, { pw: 'a new password', pw2: 'a new password' })
  expect(await page.getAttribute('#doneExtra a', 'href')).toBe('/login.html?lang=en')
  expect(await phone.stored('ew_backend')).toBeNull()

  // The definition on navigator itself hides the inherited value. It takes effect with the next
  // visit, when the page looks at the device anew.
  await page.addInitScript(() => Object.defineProperty(navigator, 'userAgent', { value: 'iPhone' }))
  await phone.visit(fresh)
  await submit(phone, { pw: 'a new password', pw2: 'a new password' })
  await page.getByText('Go back to the UVRA app').waitFor()
})

test('a stranger’s reset link signs nobody over, and one’s own signs in as ever', async ({ device, cloud }) => {
  const stranger = cloud.account({ email: 'stranger@uvra.test' })
  cloud.say('assistant', 'Only for me')
  const phone = await device({ size: 'desktop' })
  const { page } = phone
  await phone.connected()
  // The reset is requested from inside the page and its link followed in the same browser, whoever
  // is signed in there. at(-1) takes the newest mail, since each call adds one.
  const follow = async (email: string) => {
    await page.evaluate((email) => {
      const body = JSON.stringify({ email })
      return fetch('/auth/request-reset', { method: 'POST', headers: { 'content-type': 'application/json' }, body })
    }, email)
    await phone.visit(cloud.mail.at(-1)?.link)
    await submit(phone, { pw: 'a new password', pw2: 'a new password' })
  }

  await follow(stranger.email)
  await page.getByText('please sign in with your new password').waitFor()
  // The page names the account whose password has changed, as it is not the one signed in here.
  expect(await page.textContent('#doneExtra bdi')).toBe(stranger.email)
  await phone.visit('/')
  await signedInAs(phone, ME)
  await phone.open('assistant')
  await phone.bubble('Only for me').waitFor()
  // Besides what is on screen, the connections are checked: at no moment may the page have
  // connected as the stranger.
  expect(cloud.journal.of('connect').map(({ uid }) => uid)).not.toContain(stranger.uid)

  await follow(ME)
  await page.getByText("you're signed in").waitFor()
  await signedInAs(phone, ME)

  // Somebody who has only just signed up here, and has not seen the app yet.
  await page.evaluate(() => localStorage.removeItem('ew_acct'))
  // The account's name is gone from storage but its token is still there. The token alone has to
  // be enough to keep the stranger from taking over.
  await follow(stranger.email)
  await page.getByText('please sign in with your new password').waitFor()
  // With storage empty nobody is displaced any more, and the same link signs its owner in.
  await page.evaluate(() => localStorage.clear())
  await follow(stranger.email)
  await signedInAs(phone, stranger.email)
})

test('Google’s token is taken only when the sign-in was started here', async ({ device, cloud }) => {
  // The token is a valid one, placed behind another parameter in the fragment. It is refused for
  // where it comes from, not for its value.
  const phone = await device({ account: null, path: `/login.html#x=1&auth_token=${cloud.token()}` })
  await phone.page.locator('#f_email').waitFor()
  // The fragment is gone from the address too, so the token does not stay in the history or get
  // copied along with a link.
  expect([phone.page.url(), await phone.stored('ew_backend')]).toEqual([`${cloud.url}/login.html`, null])
  await phone.page.click('#gbtn')
  await signedInAs(phone, 'demo@uvra.test')
})

test.for([false, true])(
  'a page that lost its script and its style sheet has both a moment later (notices: %s)',
  async (notices, { device, expectedErrors }) => {
    // Markup that is run as a script ends in this error at its first character. It comes up only
    // in the row with notices.
    expectedErrors.push(/Unexpected token/)
    // No page is opened yet, because the route has to be in place before the first request.
    const { page, visit } = await device({ account: null, path: null })
    const lost = new Set<string>()
    await page.route(/\.(js|css)$/, async (route) => {
      const url = route.request().url()
      // Each address fails exactly once and is passed through from then on, so the page recovers
      // only if it asks again.
      if (lost.has(url)) return route.continue()
      lost.add(url)
      // Two kinds of loss: an answer with the right status but the wrong content, and no answer at
      // all. The first raises no network error, so it has to be noticed in another way.
      await (notices
        ? route.fulfill({ contentType: 'text/html', body: '<p>Back soon' })
        : route.abort('connectionreset'))
    })
    await visit('/login.html')
    await page.locator('#f_email').waitFor()
    // A key without the style sheet has the browser's own border. A width of 0px therefore shows
    // that the styles have arrived and apply.
    await expect
      .poll(() => page.locator('#submitBtn').evaluate((key) => getComputedStyle(key).borderTopWidth))
      .toBe('0px')
  },
)

test('where storage refuses everything, a sign-up still leads into the app', async ({ device, cloud }) => {
  const phone = await device({ account: null, path: null })
  const { page } = phone
  // Installed before the first document, so every attempt to write fails from the beginning.
  // Reading is left as it is.
  await page.addInitScript(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('', 'QuotaExceededError')
    }
  })
  await phone.visit('/signup.html')
  await page.check('#f_consent')
  await submit(phone, { email: 'new@uvra.test', pw: PASSWORD })
  await page.getByText('We sent a code to new@uvra.test.').waitFor()
  await page.fill('#f_code', lastCode(cloud))
  // The app cannot find a stored session, so it asks before it signs in and names the address. The
  // user can tell whose account it is.
  const question = page.getByRole('alertdialog').filter({ hasText: 'new@uvra.test' })
  await question.getByText('Sign in').click()
  await page.locator('#authgate').waitFor({ state: 'hidden' })
  await phone.connected()
  // Whichever way the token took into the app, the address must not keep it.
  expect(page.url()).not.toContain('token')
})

test('no destination leads off this origin', async ({ device }) => {
  const { page, visit } = await device({ account: null, path: null })
  // Each of these leaves the origin by a different route, or is no path. Browsers read a backslash
  // as a slash and drop a tab, so '/\t/evil.test' becomes '//evil.test', which names another host.
  for (const next of ['//evil.test', '/\\evil.test', '/\t/evil.test', 'https://evil.test', 'javascript:1', '/\\']) {
    await visit(`/login.html?next=${encodeURIComponent(next)}`)
    // The link shows what the page made of the destination: all of them become '/', encoded as
    // %2F. The second argument of expect names the case that failed.
    expect(await page.getAttribute('#switchline a', 'href'), next).toBe('/signup.html?next=%2F')
  }
})

test('the language is the address’s, else the stored one', async ({ device }) => {
  const { page, visit } = await device({ account: null, path: null, storage: { ew_lang: 'ko' } })
  // Without a parameter the stored ko applies. ZH-cn becomes zh, without regard to case or region.
  // pt is not offered and gives en, not the stored ko. ar also turns the direction of writing.
  for (const [query, lang, dir] of [
    ['', 'ko', 'ltr'],
    ['?lang=ZH-cn', 'zh', 'ltr'],
    ['?lang=pt', 'en', 'ltr'],
    ['?lang=ar', 'ar', 'rtl'],
  ]) {
    await visit(`/signup.html${query}`)
    expect([await page.getAttribute('html', 'lang'), await page.getAttribute('html', 'dir')]).toEqual([lang, dir])
    // The links are part of the translated sentences, so the count makes sure that none is lost in
    // any of these languages.
    expect(await page.locator('#consentText a, #switchline a').count()).toBe(3)
  }
})
