/** Two people, one device: switching between them, and every road on which one could meet what the other left. */

import { PERSON_KEYS } from '@/net/storage-keys'
import { gateSays, openSettings, PASSWORD, signedInAs, signIn, signOut, submitGate, tracesOf } from './support/account'
import { type Cloud, type Device, expect, test } from './support/journey'

const ANN = 'me@uvra.test'
const BOB = 'bob@uvra.test'
/**
 * Ann's address may stay in this store while she is remembered, and tests that keep her so except
 * this key from the search. Where she signed out, was forgotten or had declined to be remembered,
 * it is searched like the rest.
 */
const REMEMBERED = 'ew_accounts_v1'

/** Ann talks to the assistant and to an agent, and leaves a line waiting and a draft. Gives what must not be found. */
async function liveAsAnn(device: Device, cloud: Cloud): Promise<string[]> {
  cloud.say('agent:nova', 'secret report')
  await device.open('assistant')
  await device.say('secret question')
  await cloud.until('reply_end')
  cloud.say('assistant', 'secret answer')
  await device.bubble('secret answer').waitFor()
  // Loses Ann's texts from here on for good, so 'secret unsent' is still waiting when she leaves.
  // It is bound to her account because Bob's 'hello from bob' has to arrive later in the same
  // test.
  cloud.faults.lose('text', Infinity, cloud.me)
  await device.say('secret unsent')
  await device.bubble('secret unsent').waitFor()
  await device.composer.fill('secret draft')
  await expect.poll(() => device.stored('tamsel_hist')).toContain('secret unsent')
  const { token } = JSON.parse((await device.stored('ew_backend')) ?? '')
  // The blank after 'secret' makes one entry cover all five lines from above, from 'secret report'
  // to 'secret draft'. Token, uid and password are looked for by value and not by key, so a copy
  // in an unexpected place counts too.
  return ['secret ', ANN, token, cloud.me.uid, 'Atlas', 'Studio', PASSWORD]
}

/** Bob is here and is asked for his own consent; nothing of Ann is in the page, in storage or on his line. */
async function expectOnlyBob(device: Device, cloud: Cloud, secrets: string[], exceptKeys: string[] = []) {
  await signedInAs(device, BOB)
  await device.open('assistant')
  await device.say('hello from bob')
  // The click waits for the consent button, so it fails if Ann's consent was taken over for Bob.
  // His line leaves after it, which the wait for the text frame confirms.
  await device.page.click('#consent_agree')
  await cloud.until('text', ({ text }) => text === 'hello from bob')
  await expect.poll(() => device.stored('tamsel_hist')).toContain('hello from bob')
  expect(await tracesOf(device, secrets, exceptKeys)).toEqual([])
  // Looks at the frames of everybody but Ann, since her own line may well carry her words. They
  // are searched as one JSON text, so a secret deep inside a frame is found too.
  const sentByOthers = JSON.stringify(cloud.journal.of('up').filter(({ uid }) => uid !== cloud.me.uid))
  expect(secrets.filter((secret) => sentByOthers.includes(secret))).toEqual([])
}

async function signInOnOwnPage(device: Device, email: string): Promise<void> {
  await device.visit('/login.html')
  await device.page.fill('#f_email', email)
  await device.page.fill('#f_pw', PASSWORD)
  await device.page.click('#submitBtn')
  await device.page.waitForURL('/')
}

async function addAccount(device: Device, email: string): Promise<void> {
  await openSettings(device)
  await device.page.click('#acctSwitchAdd')
  await signIn(device, email)
}

/** Opens the app in a tab that hears nothing of what the others store. */
async function visitAsleep(device: Device): Promise<void> {
  // An init script runs before those of the page, so this listener is first in line and keeps the
  // event from the ones added later. It works from the next load on, which is why the devices for
  // it start with path: null and are visited here.
  await device.page.addInitScript(() => addEventListener('storage', (event) => event.stopImmediatePropagation()))
  await device.visit()
}

/**
 * The record lives on window and goes with the document. After a reload undefined means that this
 * start wiped nothing, not that there was no wipe before.
 */
const wipeRecord = ({ page }: Device) => page.evaluate('window.__identityReset')
const rowOf = ({ page }: Device, email: string) => page.locator('.acct-row:visible', { hasText: email })

test.beforeEach(({ cloud }) => void cloud.account({ email: BOB, computers: false }))

test.for(['online', 'offline'])('after a sign-out while %s nothing is left', async (line, { phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  await openSettings(phone)
  await phone.setOffline(line === 'offline')
  await signOut(phone)
  // The counts are exact, so a step added to the wipe changes the numbers here and in the test of
  // the failing step, where the number of the failed one may move as well.
  expect(await wipeRecord(phone)).toMatchObject({ steps: 48, done: 48, failed: [] })
  expect(await tracesOf(phone, secrets)).toEqual([])
  await phone.setOffline(false)
  await submitGate(phone, BOB)
  await expectOnlyBob(phone, cloud, secrets)
})

test("every key that is the person's goes, whoever stored it", async ({ phone }) => {
  await openSettings(phone)
  const keys = PERSON_KEYS.map(([key]) => key).filter((key) => key !== 'ew_acct')
  // The value carries its own quotes, so it is valid JSON and code that parses the key gets a
  // string rather than an error. Writing it straight to localStorage leaves out whichever module
  // owns the key.
  await phone.page.evaluate((keys) => keys.map((key) => localStorage.setItem(key, '"secret note"')), keys)
  await signOut(phone)
  expect(await tracesOf(phone, ['secret note'])).toEqual([])
})

test('a step of the wipe that fails does not stop the others', async ({ phone, cloud, expectedErrors }) => {
  expectedErrors.push(/wipe: consent/)
  const secrets = await liveAsAnn(phone, cloud)
  // Taking the element away makes the consent step fail. Of 48 steps 47 are then done and number
  // 12 is noted as failed, while the search below still has to come back empty.
  await phone.page.evaluate(() => document.getElementById('consentgate')?.remove())
  await signOut(phone)
  expect(await wipeRecord(phone)).toMatchObject({ steps: 48, done: 47, failed: [12] })
  expect(await tracesOf(phone, secrets)).toEqual([])
})

test('a refused token wipes at once, and its row asks for the password', async ({ phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  // 1008 is the WebSocket code for a policy violation. Nobody presses sign-out here: the close
  // with the reason 'auth' has to be enough to bring up Ann's row with its demand for the
  // password.
  cloud.faults.close(1008, 'auth')
  await rowOf(phone, ANN).getByText('Password needed').click()
  expect([await gateSays(phone), await phone.page.inputValue('#authEmail')]).toEqual([
    `Enter the password for ${ANN}`,
    ANN,
  ])
  await phone.page.click('#authAddBack')
  // Her address is among the secrets and no key is excepted below, so Ann's row has to be
  // forgotten before Bob signs in.
  await rowOf(phone, ANN).getByText('Forget').click()
  await submitGate(phone, BOB)
  await expectOnlyBob(phone, cloud, secrets)
})

test('a second account is added, the first stays remembered, and a tap brings it back', async ({ phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  await openSettings(phone)
  await phone.page.click('#acctSwitchAdd')
  await phone.page.click('#authAddBack')
  expect([await phone.page.isVisible('#authgate'), await wipeRecord(phone)]).toEqual([false, undefined])

  await addAccount(phone, BOB)
  await phone.reload()
  await expectOnlyBob(phone, cloud, secrets, [REMEMBERED])

  cloud.faults.token({ renew: true })
  await openSettings(phone)
  await rowOf(phone, ANN).getByText(ANN).click()
  await expect.poll(phone.toast).toBe(`Switched to ${ANN}`)
  // The rows name the remembered accounts apart from the one in use. With Ann back, Bob's is the
  // single row.
  expect(await phone.page.locator('.acct-row bdi').allTextContents()).toEqual([BOB])
  expect(await tracesOf(phone, ['hello from bob'])).toEqual([])
  await expect.poll(() => phone.stored('tamsel_hist')).toContain('secret answer')
})

test('whoever goes back from a sign-in that takes its time stays who they are', async ({ phone, cloud }) => {
  await openSettings(phone)
  await phone.page.click('#acctSwitchAdd')
  const answer = cloud.faults.http('/auth/login', { hang: true })
  // The listener is set before the request goes out, and the answer is released only after the
  // gate has closed. That fixes the order: sign-in sent, Escape, then a late answer.
  const answered = phone.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/auth/login'))
  await submitGate(phone, BOB)
  await phone.page.keyboard.press('Escape')
  await phone.page.locator('#authgate').waitFor({ state: 'hidden' })
  answer()
  await answered
  // That nothing happens can be checked only once it had time to happen. A frame and an idle
  // moment let the page deal with the late answer first; without them the test could pass too
  // early.
  await phone.page.evaluate(() => new Promise((idle) => requestAnimationFrame(() => requestIdleCallback(idle))))
  await signedInAs(phone, ANN)
  expect(await wipeRecord(phone)).toBeUndefined()
  await addAccount(phone, BOB)
})

test('a switch that cannot be made leaves the current account as it is', async ({ phone, cloud }) => {
  await addAccount(phone, BOB)
  await openSettings(phone)
  const ann = rowOf(phone, ANN)
  await expect.poll(() => phone.stored(REMEMBERED)).toContain(BOB)
  cloud.faults.http('/auth/me', { status: 503, times: 1 })
  await ann.getByText(ANN).click()
  await expect.poll(phone.toast).toBe("Couldn't switch.")

  // The two failures are told apart. After the 503 the row still takes a tap, as the service said
  // nothing about the token; the 401 refuses it, so the row then asks for the password. Bob stays
  // signed in through both.
  cloud.faults.http('/auth/me', { status: 401, times: 1 })
  await ann.getByText(ANN).click()
  await expect.poll(() => gateSays(phone)).toBe(`Enter the password for ${ANN}`)
  await phone.page.click('#authAddBack')
  await ann.getByText('Password needed').waitFor()
  await signedInAs(phone, BOB)
})

test('forgetting an account calls off the switch to it', async ({ phone, cloud }) => {
  await addAccount(phone, BOB)
  await openSettings(phone)
  await expect.poll(() => phone.stored(REMEMBERED)).toContain(BOB)
  cloud.faults.token({ renew: true })
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await rowOf(phone, ANN).getByText(ANN).click()
  // Forgetting comes while /auth/me is still held. When the answer arrives it must neither sign
  // Ann in nor write her back into the remembered list, and both are checked after a frame has
  // passed.
  await rowOf(phone, ANN).getByText('Forget').click()
  const answered = phone.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/auth/me'))
  answer()
  await answered
  await phone.page.evaluate(() => new Promise(requestAnimationFrame))
  await signedInAs(phone, BOB)
  expect(await phone.stored(REMEMBERED)).not.toContain(ANN)
})

test('the second half of a double tap forgets no second account, and starts no Google sign-in', async ({
  phone,
  cloud,
}) => {
  await addAccount(phone, BOB)
  await addAccount(phone, cloud.account({ email: 'carol@uvra.test' }).email)
  await openSettings(phone)
  // Carol is in use, so the rows are Bob's and Ann's. Once Bob's row is gone Ann's can move up
  // under the finger, and the second click could land on her Forget.
  await rowOf(phone, BOB).getByText('Forget').dblclick()
  await expect.poll(phone.toast).toBe(`Forgot ${BOB} on this device`)
  expect(await phone.page.locator('.acct-row:visible bdi').allTextContents()).toEqual([ANN])

  await signOut(phone)
  await phone.page.locator('#authPickList button:not([aria-disabled])').first().waitFor()
  await phone.page.dblclick('#authPickOther')
  await phone.page.click('#authAddBack')
  await rowOf(phone, ANN).waitFor()
})

test('whoever goes on to a third account is not signed in to the one they tapped before', async ({ phone, cloud }) => {
  await addAccount(phone, BOB)
  await openSettings(phone)
  await expect.poll(() => phone.stored(REMEMBERED)).toContain(BOB)
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await rowOf(phone, ANN).getByText(ANN).click()
  await phone.page.click('#acctSwitchAdd')
  // A half typed address shows that the person has moved on. The late answer must not replace the
  // form or empty the field; afterwards a second tap on Ann still works, so calling off a switch
  // does not block the next one.
  await phone.page.fill('#authEmail', 'carol@')
  const answered = phone.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/auth/me'))
  answer()
  await answered
  await phone.page.evaluate(() => new Promise((idle) => requestAnimationFrame(() => requestIdleCallback(idle))))
  expect(await phone.page.inputValue('#authEmail')).toBe('carol@')
  await phone.page.click('#authAddBack')
  await signedInAs(phone, BOB)
  await rowOf(phone, ANN).getByText(ANN).click()
  await signedInAs(phone, ANN)
})

test('a switch that takes too long does not pull anybody out of a conversation', async ({ phone, cloud }) => {
  await addAccount(phone, BOB)
  await openSettings(phone)
  await expect.poll(() => phone.stored(REMEMBERED)).toContain(BOB)
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await rowOf(phone, ANN).getByText(ANN).click()
  await phone.page.click('#tabpane-me .setpg-back')
  await phone.open('assistant')
  await phone.composer.fill('half a thought')
  // The answer comes after Bob has left the settings and begun to write. The switch is then given
  // up with a message, and chat and draft stay as they are.
  answer()
  await expect.poll(phone.toast).toBe("Couldn't switch.")
  await signedInAs(phone, BOB)
  expect(await phone.composer.inputValue()).toBe('half a thought')
})

test('a sign-in on the standalone page never draws the last person’s chats', async ({ phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  await phone.page.addInitScript(() => {
    // Runs at each change of the page, so a text that flashes up and vanishes is caught as well.
    // The note survives the change of page in sessionStorage, and its value begins with 'secret ',
    // one of the strings searched for afterwards.
    const note = () => document.body?.textContent.includes('secret ') && sessionStorage.setItem('drawn', 'secret !')
    new MutationObserver(note).observe(document, { subtree: true, childList: true })
  })
  await signInOnOwnPage(phone, BOB)
  await expectOnlyBob(phone, cloud, secrets, [REMEMBERED])
})

test('while nobody is known to be signed in nothing is drawn, and it comes once the service has said who', async ({
  phone,
  cloud,
}) => {
  await liveAsAnn(phone, cloud)
  // Ann's chats are still stored, but the note of who is signed in is gone. The empty log, read
  // while connected and before /auth/me is answered, shows that a stored session alone does not
  // suffice to draw them.
  await phone.page.evaluate(() => localStorage.removeItem('ew_acct'))
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await phone.visit('/?b=assistant')
  await phone.page.locator('#authgate .authview.on').waitFor()
  await phone.connected()
  expect(await phone.bubbles()).toEqual([])
  answer()
  await phone.bubble('secret answer').waitFor()
  expect(await wipeRecord(phone)).toBeUndefined()
})

test('without remember-me a reload keeps the session, and a cold start keeps nothing', async ({ device, cloud }) => {
  const first = await device({ account: null })
  await first.page.uncheck('#authRemember')
  await signIn(first, ANN)
  // This device starts without an account, so consent is stored by hand: liveAsAnn waits for a
  // reply and does not press the consent button.
  await first.page.evaluate(() => localStorage.setItem('ew_consent_v1', '1'))
  await first.reload()
  await signedInAs(first, ANN)
  const secrets = await liveAsAnn(first, cloud)
  // Closing the last tab is what makes the next one a cold start; the reload above kept the
  // session because the tab lived on.
  await first.page.close()

  const cold = await first.newTab()
  await cold.page.locator('#authEmail').waitFor()
  expect(await tracesOf(cold, secrets)).toEqual([])
  await cold.page.close()

  const own = await first.newTab('/login.html')
  await signInOnOwnPage(own, BOB)
  await expectOnlyBob(own, cloud, secrets)
})

test.for(['the app', 'the standalone page'])(
  'a tab that stayed open follows when Bob signs in by %s in another',
  async (road, { phone, cloud }) => {
    const secrets = await liveAsAnn(phone, cloud)
    const other = await phone.newTab()
    if (road === 'the app') {
      // The waiter is set up before the sign-out, since the reload may come at once. Bob signs in
      // after the first tab has restarted and connected, so on this road it meets two changes, one
      // after the other.
      const restarted = phone.page.waitForEvent('load')
      await signOut(other)
      await restarted
      await phone.connected()
      await submitGate(other, BOB)
    } else {
      await signInOnOwnPage(other, BOB)
    }
    await signedInAs(other, BOB)
    cloud.say('assistant', 'secret latecomer')
    // A sign-out takes Ann off the remembered list, so no key is excepted on that road. On the
    // standalone page Bob signs in over her session and she stays remembered.
    await expectOnlyBob(phone, cloud, secrets, road === 'the app' ? [] : [REMEMBERED])
  },
)

test('a tab that another signs out shows the gate, also where it has no line to start again on', async ({
  phone,
  cloud,
}) => {
  const secrets = await liveAsAnn(phone, cloud)
  const other = await phone.newTab()
  // With the requests of this page refused a reload could load nothing, so the gate has to appear
  // in the page that is there. Once they get through again the restart follows by itself, without
  // a tap.
  await phone.page.route('**', (route) => route.abort())
  await signOut(other)
  await phone.page.locator('#authgate.show').waitFor()
  expect(await tracesOf(phone, secrets)).toEqual([])

  const restarted = phone.page.waitForEvent('load')
  await phone.page.unroute('**')
  await restarted
  await signIn(phone, BOB)
})

test('a tab that hears of one change many times starts again once', async ({ phone, cloud }) => {
  const other = cloud.account()
  const reloads = await phone.page.evaluate(
    async (theirs) => {
      let count = 0
      // Cancelling the navigation keeps the page alive, so that it can go on counting. The two
      // events for one change would give 2 if each of them led to a reload.
      Reflect.get(window, 'navigation').addEventListener('navigate', (reload: Event) => {
        count++
        reload.preventDefault()
      })
      Object.assign(localStorage, theirs)
      // A tab gets no storage event for its own writes, so the events are dispatched by hand, as
      // if another tab had written.
      for (const key of ['ew_backend', 'ew_acct']) dispatchEvent(new StorageEvent('storage', { key }))
      while (count === 0) await new Promise(requestAnimationFrame)
      return count
    },
    { ew_backend: JSON.stringify({ mode: 'cloud', token: cloud.token(other) }), ew_owner: other.uid },
  )
  expect(reloads).toBe(1)
})

// Tabs hear of each other's writes late, so whatever this one wrote could land on top of a sign-in.
test('a start at the gate leaves the stored session to whoever is signing in elsewhere', async ({ phone, cloud }) => {
  await signOut(phone)
  await expect.poll(() => phone.stored('ew_backend')).not.toContain('"token":""')
  const owner = await phone.stored('ew_owner')
  const answer = cloud.faults.http('/auth/me', { hang: true })
  await phone.reload()
  await phone.connected()
  const hint = JSON.stringify({ email: BOB })
  // Written from the same tab, so it raises no storage event there and the page is not told. When
  // /auth/me then answers, the start must leave both this hint and the owner as they stand.
  await phone.page.evaluate((hint) => localStorage.setItem('ew_acct', hint), hint)
  const answered = phone.page.waitForEvent('requestfinished', (request) => request.url().endsWith('/auth/me'))
  answer()
  await answered
  await phone.page.evaluate(() => new Promise((idle) => requestIdleCallback(idle)))
  expect([await phone.stored('ew_owner'), await phone.stored('ew_acct')]).toEqual([owner, hint])
})

test('on the user’s own endpoint a new token wipes once, not at every start', async ({ cloud, device }) => {
  const ew_backend = JSON.stringify({ mode: 'local', token: cloud.token(cloud.me) })
  // The stored owner does not fit the token, so the first start wipes. After the reload there must
  // be no record of a wipe, and that is read once the tick in #ver is there, not before the start
  // got that far.
  const phone = await device({ account: null, storage: { ew_backend, ew_owner: 'somebody else' } })
  await phone.page.waitForFunction('window.__identityReset')
  await phone.reload()
  await phone.page.locator('#ver', { hasText: '✓' }).waitFor({ state: 'attached' })
  expect(await wipeRecord(phone)).toBeUndefined()
})

test('on the user’s own endpoint, where no gate covers the page, the wipe empties the log', async ({
  cloud,
  device,
}) => {
  const ew_backend = JSON.stringify({ mode: 'local', endpoint: cloud.url, token: cloud.token() })
  const phone = await device({ storage: { ew_backend } })
  await phone.open('assistant')
  cloud.say('assistant', 'secret answer')
  await phone.bubble('secret answer').waitFor()
  await phone.backToList()
  const left = await phone.call('identity', 'wipeAndReadLog')
  expect(left).toBe('')
})

test('while another tab signs Ann out, this one does not write again what waits to be sent', async ({ phone }) => {
  await phone.open('assistant')
  await phone.setOffline(true)
  await phone.say('secret line')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('secret line')
  // Plays the other tab in one uninterrupted piece: the owner is taken away, the queue removed,
  // then the event sent. dispatchEvent returns after the listeners have run, so the value read
  // next includes what they may have written back.
  const left = await phone.page.evaluate(() => {
    localStorage.setItem('ew_owner', '-')
    localStorage.removeItem('ew_outbox_v1')
    dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
    return localStorage.getItem('ew_outbox_v1')
  })
  expect(left).toBeNull()
})

test('a tab that slept through the change writes nothing, and its refusal leaves Bob’s data alone', async ({
  device,
  cloud,
}) => {
  const asleep = await device({ path: null })
  await visitAsleep(asleep)
  const secrets = await liveAsAnn(asleep, cloud)
  const other = await asleep.newTab()
  await addAccount(other, BOB)
  await other.reload()
  await expectOnlyBob(other, cloud, secrets, [REMEMBERED])

  cloud.say('assistant', 'secret latecomer')
  await asleep.bubble('secret latecomer').waitFor()
  const session = await other.stored('ew_backend')
  const restarted = asleep.page.waitForEvent('load')
  // Closes Ann's line and leaves Bob's alone. The refusal reaches a tab that still takes itself
  // for Ann's while the storage is already Bob's, so his session and consent must come through
  // unchanged.
  cloud.faults.close(1008, 'auth', cloud.me)
  await restarted
  await signedInAs(asleep, BOB)
  expect([await other.stored('ew_backend'), await other.stored('ew_consent_v1')]).toEqual([session, '1'])
  expect(await tracesOf(asleep, secrets, [REMEMBERED])).toEqual([])
})

test('a tab that slept through a sign-out stores nothing more, and follows when it is looked at', async ({
  device,
  cloud,
}) => {
  const asleep = await device({ path: null })
  await visitAsleep(asleep)
  const secrets = await liveAsAnn(asleep, cloud)
  const other = await asleep.newTab()
  cloud.faults.http('/auth/anon', { status: 503 })
  await signOut(other)
  await expect.poll(() => asleep.stored('ew_acct')).toBeNull()
  cloud.say('assistant', 'secret latecomer')
  await asleep.bubble('secret latecomer').waitFor()
  // pagehide is a last moment for a page to save, so it is raised here by hand. The history must
  // stay absent: the sleeping tab still shows Ann's chat, but the storage is no longer hers.
  await asleep.page.evaluate(() => dispatchEvent(new Event('pagehide')))
  expect(await asleep.stored('tamsel_hist')).toBeNull()

  await asleep.page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await asleep.page.locator('#authEmail').waitFor()
  expect(await tracesOf(asleep, secrets)).toEqual([])
})

test('a tab that slept while Ann signed out and in again starts again, and stores what she writes', async ({
  phone,
}) => {
  const owner = await phone.stored('ew_owner')
  const restarted = phone.page.waitForEvent('load')
  await phone.page.evaluate(() => {
    // The changed owner is all that tells of the sign-out here, and without a storage event the
    // page notices it when visibilitychange fires. The restart then puts the owner back, and a
    // draft is stored again.
    localStorage.setItem('ew_owner', '-')
    document.dispatchEvent(new Event('visibilitychange'))
  })
  await restarted
  await expect.poll(() => phone.stored('ew_owner')).toBe(owner)
  await phone.composer.fill('a draft')
  await expect.poll(() => phone.stored('ew_draft')).toContain('a draft')
})

test('the refusal of a tab that slept at the gate does not sign Ann out', async ({ device, cloud }) => {
  const asleep = await device({ account: null, path: null })
  await visitAsleep(asleep)
  await asleep.connected()
  const other = await asleep.newTab()
  await signIn(other, ANN)
  // Leaving the app takes this tab's line away, so the close below meets the sleeping tab alone.
  // Ann's new session is in storage by then, and the sleeping tab has to pick it up rather than
  // wipe it.
  await other.page.goto('/terms.html')
  const restarted = asleep.page.waitForEvent('load')
  cloud.faults.close(1008, 'auth')
  await restarted
  await signedInAs(asleep, ANN)
})

test('what another tab wrote just after the wipe is nobody’s', async ({ phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  const history = (await phone.stored('tamsel_hist')) ?? ''
  await signOut(phone)
  await phone.visit('/terms.html')
  // The copy of Ann's history taken before the sign-out is put back from the terms page, like a
  // write that arrives after the wipe. Bob's sign-in has to clear it although the wipe is already
  // done.
  await phone.page.evaluate((history) => localStorage.setItem('tamsel_hist', history), history)
  await signInOnOwnPage(phone, BOB)
  await signedInAs(phone, BOB)
  expect(await tracesOf(phone, secrets)).toEqual([])
})

test('the browser’s Back key brings back neither a draft nor a sign-in form', async ({ phone, cloud }) => {
  const secrets = await liveAsAnn(phone, cloud)
  await signInOnOwnPage(phone, BOB)
  await signedInAs(phone, BOB)
  await phone.page.goBack()
  // The step back must end at the app and not at /login.html, where the filled-in form could
  // return.
  expect(new URL(phone.page.url()).pathname).toBe('/')
  await signedInAs(phone, BOB)
  expect(await tracesOf(phone, secrets, [REMEMBERED])).toEqual([])
})

test('the browser’s Undo and Redo bring back neither a password nor a draft', async ({ device }) => {
  const desktop = await device({ account: null, size: 'desktop' })
  await signIn(desktop, ANN)
  await desktop.open('assistant')
  await desktop.composer.pressSequentially('secret draft')
  await signOut(desktop)
  await desktop.page.focus('#authPw')
  // The search follows every single key press, because a value can come back at one step and be
  // gone at the next. The draft was typed key by key so that the browser has steps to undo.
  for (const key of [...Array(8).fill('ControlOrMeta+z'), ...Array(8).fill('ControlOrMeta+Shift+z')]) {
    await desktop.page.keyboard.press(key)
    expect(await tracesOf(desktop, ['secret ', ANN, PASSWORD])).toEqual([])
  }
})

test('a provider key that Ann left on the device is not handed over for Bob', async ({ device, cloud }) => {
  const ew_backend = JSON.stringify({ mode: 'byo', key: 'secret key', token: cloud.token(cloud.me) })
  // path: null lets the stored key lie there before a page has run, and the first page is then the
  // standalone sign-in. No byo_key frame may be sent at all, whatever it contains.
  const phone = await device({ storage: { ew_backend, ew_owner: cloud.me.uid }, path: null })
  await signInOnOwnPage(phone, BOB)
  await signedInAs(phone, BOB)
  expect(cloud.journal.frames('byo_key')).toEqual([])
})
