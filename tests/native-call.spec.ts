/** The iPhone's native call, against everything that its runtime may do. Never two connections, and none lost. */

import { t } from '@/i18n'
import type { Fields } from '../cloud/service'
import { openSettings, PASSWORD, requestsTo } from './support/account'
import { type Cloud, expect } from './support/journey'
import { bar, watchNotices } from './support/listener'
import { plugMicrophone } from './support/microphone'
import { level } from './support/output-recorder'
import { type InShell, test } from './support/shell'
import { spokenReply } from './support/voice-frames'

declare global {
  // Set from inside the page by the tests that keep an answer back. It is optional because a fresh
  // page has none until the kept operation has been called.
  interface Window {
    /** Lets an answer through that was kept back. */
    letAnswer?(): void
  }
}

/** What an operation does instead: nothing ever, refuse with a code, or answer with other fields. */
type Misdeed = 'silent' | { code: string } | { answer: Fields } | { instead: Fields }

const NOT_CONNECTED = 'Not connected yet'
const ios = { platform: 'ios' } as const

/**
 * A misdeed stays in force until the same operation is given another, or null, which restores the
 * usual behaviour. With "answer" the runtime still does its work and just some fields of the
 * result change; with "instead" it does nothing. So { answer: { uid: 'somebody' } } on startCall
 * starts a call that claims another owner.
 */
function misbehave({ page }: InShell, operations: Record<string, Misdeed | null>): Promise<void> {
  return page.evaluate((operations) => {
    for (const [op, how] of Object.entries(operations)) {
      window.__shell.on('AudioSession', op, async (_, usual) => {
        if (!how) return usual()
        // The promise never settles, so only a timeout of the page can end the wait.
        if (how === 'silent') return new Promise(() => {})
        if ('code' in how) throw Object.assign(new Error('Refused'), how)
        // The given fields are assigned last and win over those of the usual answer.
        return 'instead' in how ? how.instead : Object.assign({}, await usual(), how.answer)
      })
    }
  }, operations)
}

/**
 * Goes by way of the store, so a line that just appears on screen does not count. A test that
 * calls it twice needs new words, or the first line would satisfy the second check.
 */
async function expectUsable(phone: InShell, cloud: Cloud, words = 'Still here'): Promise<void> {
  await phone.tap('send', { text: words })
  await expect.poll(() => cloud.texts('assistant')).toContain(words)
}

test('a reload in a call: it is adopted with what was said meanwhile, and its end is told once', async ({
  shell,
  cloud,
}) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // Remembered so that the connections made after the reload can be told from the earlier ones.
  const connects = cloud.journal.of('connect').length

  await phone.reload()
  // Nobody starts a call here: the new page finds the running one and takes it over.
  await phone.shows({ running: true, pickup: 'live' })
  await phone.expectLine('runtime')
  expect(
    cloud.journal
      .of('connect')
      .slice(connects)
      .filter(({ query }) => query.rsid),
  ).toEqual([])
  await phone.open('agent:nova')
  // In a call, changing the thread is told to the runtime, which keeps its connection.
  expect(await phone.calls('updateCall')).toContainEqual({ brain: 'agent:nova', lang: 'en' })
  await phone.open('assistant')
  await expectUsable(phone, cloud)

  await phone.page.evaluate(() => window.__shell.endCall('audio-start-failed'))
  await phone.shows({ running: false })
  expect(await phone.error()).toContain("The microphone couldn't be opened")
  await phone.expectLine('page')
  // The reason reaches the cloud as well as the user.
  await cloud.until('client_voice_error', ({ terminal_reason }) => terminal_reason === 'audio-start-failed')

  // The second reload shows that the end has been dealt with: no error appears again, and the
  // diagnostics were acknowledged a single time.
  await phone.reload()
  await phone.expectLine('page')
  expect(await phone.error()).toBe('')
  expect(await phone.calls('ackTerminalDiagnostics')).toEqual([{ sequence: 1 }])
})

test('a hold-to-talk call that outlives a reload can still be talked to', async ({ shell, cloud }) => {
  const phone = await shell({
    ...ios,
    // Not every runtime tells the next page again what it can do.
    prepare: () =>
      window.__shell.on('AudioSession', 'drainEvents', async (_, usual) =>
        Object.assign({}, await usual(), { pickup: '' }),
      ),
  })
  await phone.open('assistant')
  await phone.startCall()
  await phone.tap('pickupToggle')
  await phone.shows({ pickup: 'ptt' })
  // The key is down when the page goes away, and no release will ever reach the new one.
  await phone.tap('holdStart')
  await phone.shows({ holding: true })
  await phone.reload()
  await phone.shows({ running: true, pickup: 'ptt', holding: false })
  // The new page does not know of the key, and the runtime would hold its microphone open.
  await expect.poll(() => phone.calls('setPickup')).toEqual([{ mode: 'ptt', holding: false, cancel: false }])
  // "Just speak" would be wrong in this mode, where nothing is heard until the key is held.
  expect(await phone.status()).not.toContain('just speak')
  await phone.tap('holdStart')
  await phone.shows({ holding: true })
  await phone.tap('holdEnd')
  // The end of the audio arrives at the cloud, so the key works again after the release that the
  // new page sent.
  await cloud.until('audio_end')
})

test('the header says that it listens for as long as the key is held', async ({ shell }) => {
  const phone = await shell({ ...ios, fakeClock: true })
  await phone.open('assistant')
  await phone.startCall()
  await phone.tap('pickupToggle')
  await phone.tap('holdStart')
  await phone.shows({ holding: true })
  // Twenty seconds of timers are played through, so a label that fades after a while would be
  // caught.
  await phone.page.clock.runFor(20_000)
  expect(await phone.status()).toBe('Listening…')
})

test('the header no longer says that it speaks once its voice was cut off', async ({ shell, cloud }) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  const reply = spokenReply(cloud, 1)
  reply.start()
  reply.file('A long story.', level(0.3, 100))
  await expect.poll(phone.status).toBe("It's speaking…")
  await phone.tap('speakStop')
  await expect.poll(phone.status).toBe('In call · just speak')
  // More of the same reply arrives after the stop; its text belongs in the thread, but it must not
  // bring back the speaking status.
  reply.file('It goes on.', level(0.3, 100))
  // The bubble is awaited first, so that the status is read after the late piece has been handled.
  await phone.bubble('It goes on.').waitFor()
  expect(await phone.status()).toBe('In call · just speak')
})

test('a call of another account is not adopted', async ({ shell, cloud }) => {
  const phone = await shell(ios)
  await phone.startCall()
  // An init script takes effect with the next load, so the running page is unaffected and only the
  // one after the reload sees the foreign owner.
  await phone.context.addInitScript(() =>
    window.__shell?.on('AudioSession', 'drainEvents', (_, usual) => Object.assign({}, usual(), { uid: 'somebody' })),
  )
  await phone.reload()
  // The page must not wait for a call that is not its own, and opens its own line.
  await phone.expectLine('page')
  await phone.shows({ running: false })
  await expectUsable(phone, cloud)
})

test('frames that are repeated or skipped, files that ride along, a line that drops', async ({ shell, cloud }) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // The bridge is wrapped: each frame is passed on twice and other events once. The first event
  // that holds "Lost on the way" is swallowed, and with it the wrapper removes itself, so what
  // follows comes singly.
  await phone.page.evaluate(() => {
    const { emit } = window.__shell
    window.__shell.emit = (plugin, event, data) => {
      const lost = JSON.stringify(data).includes('Lost on the way')
      if (lost) window.__shell.emit = emit
      else for (let times = event === 'frame' ? 2 : 1; times > 0; times--) emit(plugin, event, data)
    }
  })
  cloud.script((turn) => turn.say('Said once'))
  await expectUsable(phone, cloud)
  await cloud.until('reply_end')
  cloud.say('assistant', 'Lost on the way')
  // The gap can be noticed only when a later frame arrives, hence this second message.
  cloud.say('assistant', 'Behind the gap')
  // The repeated frames left no double bubbles, and the lost message was fetched into its proper
  // place, not added at the end.
  await expect.poll(phone.bubbles).toEqual(['Still here', 'Said once', 'Lost on the way', 'Behind the gap'])
  await cloud.until('reconcile_state')

  await phone.page.evaluate(() => {
    const attachments = [{ dataBase64: btoa('Minutes'), name: 'minutes.txt', mime: 'text/plain' }]
    window.__shell.on('NativeChatInteraction', 'pickAttachments', () => ({ attachments }))
  })
  await phone.tap('attachment')
  // The runtime is told how many files go along with the next thing said, since it is the one that
  // sends the audio.
  await expect.poll(() => phone.calls('updateCall')).toContainEqual({ rideCount: 1 })
  await phone.page.evaluate(() => window.__shell.say())
  expect(await cloud.until('audio_start')).toMatchObject({ files: [{ name: 'minutes.txt' }] })
  await phone.shows({ hasStaged: false })

  await cloud.until('reply_end')
  // Counted before the drop, so that a new "ready" can be told from the old ones.
  const readies = cloud.journal.frames('ready').length
  cloud.faults.drop(phone)
  await expect.poll(() => cloud.journal.frames('ready').length).toBeGreaterThan(readies)
  cloud.say('assistant', 'After the drop')
  await phone.bubble('After the drop').waitFor()
  // It was the runtime that came back; the page must not have used the drop to open a line of its
  // own.
  await phone.expectLine('runtime')
  await expectUsable(phone, cloud, 'And on')
})

test('starts that fail say why, and leave the page its line', async ({ shell, cloud }) => {
  const phone = await shell({ ...ios, fakeClock: true })
  await phone.open('assistant')
  // Each row holds the misdeed, what the user reads and what the cloud is told. The detail is made
  // fit for a report: the colon in "microphone-permission-denied:restricted" becomes an
  // underscore, and the long error domain is shortened to OSStatus.
  const cases: [how: Misdeed, says: string, detail: string][] = [
    [
      { code: 'microphone-permission-denied:restricted' },
      t('err.mic_restricted'),
      'microphone-permission-denied_restricted',
    ],
    [
      { code: 'audio-start-failed:NSOSStatusErrorDomain:561017449' },
      t('err.mic_busy'),
      'audio-start-failed_OSStatus_561017449',
    ],
    [{ answer: { uid: 'somebody' } }, t('err.call_start_failed'), 'uid_mismatch'],
    [{ answer: { _nativeGeneration: 1 } }, t('err.call_start_failed'), 'stale_generation'],
    [{ answer: { state: 'connecting' } }, t('err.call_start_failed'), 'state_connecting'],
    ['silent', t('err.start_slow'), 'timeout'],
  ]
  for (const [at, [startCall, says, detail]] of cases.entries()) {
    await misbehave(phone, { startCall })
    // Three rows in succession give the same message, so the old one has to go, or it would pass
    // for the new.
    await phone.forgetError()
    await phone.tap('callToggle')
    // The calls add up over the rounds: one after the first, six after the last. A second attempt
    // within a round would show.
    await expect.poll(() => phone.calls('startCall')).toHaveLength(at + 1)
    // With no answer at all only the passing of time can end the start.
    if (startCall === 'silent') await phone.page.clock.fastForward(120_000)
    // The detail is compared too, since the kind alone would match the report of an earlier round.
    await cloud.until('client_voice_error', (row) => row.kind === 'native_start_fail' && row.detail === detail)
    await expect.poll(phone.error).toBe(says)
    await phone.shows({ running: false, starting: false })
    await phone.expectLine('page')
  }
  await expectUsable(phone, cloud)
})

// Once the whole plugin is absent and once only its way to start a call; both must lead to the
// same fallback.
test.for(['AudioSession', 'AudioSession.startCall'])(
  'without %s the page carries the call',
  async (absent, { shell }) => {
    const phone = await shell({ ...ios, without: [absent] })
    const mic = await plugMicrophone(phone)
    await phone.tap('callToggle')
    await expect.poll(phone.error).toBe(t('voicecall.native_fallback'))
    await phone.shows({ running: true })
    // One microphone is open in the page, so the call is carried there and was not started twice.
    expect(await mic.open()).toBe(1)
    await phone.expectLine('page')
  },
)

test('whatever ends a running call, it no longer shows, and the app goes on', async ({ shell, cloud }) => {
  const phone = await shell({ ...ios, fakeClock: true })
  await phone.open('assistant')
  const endCall = (reason: string) => phone.page.evaluate((reason) => window.__shell.endCall(reason), reason)
  // Locking and unlocking makes the page ask the runtime what it missed, so the fault has to be in
  // place before.
  const wakeTo = async (drainEvents: Misdeed) => {
    await misbehave(phone, { drainEvents })
    await phone.setLocked(true)
    await phone.setLocked(false)
  }
  // keepsOffline marks the endings after which the page does not have its line at once; for these
  // it is checked only after something has been sent.
  const cases: [name: string, end: () => Promise<unknown>, says: string, keepsOffline?: true][] = [
    ['an interruption', () => endCall('interruption-no-resume'), ''],
    ['a lost network', () => endCall('network-retry-exhausted'), NOT_CONNECTED],
    ['an unknown reason', () => endCall('engine-fell-over'), 'engine-fell-over'],
    ['a drain without an answer', () => wakeTo('silent').then(() => phone.page.clock.fastForward(3500)), ''],
    ['a drain of somebody else', () => wakeTo({ answer: { uid: 'somebody' } }), '', true],
    [
      'refused acknowledgements',
      () => misbehave(phone, { ackEvents: { code: 'busy' } }).then(() => cloud.say('assistant', 'Hi')),
      '',
      true,
    ],
  ]
  // All rows share one page, so each also shows that the one before left nothing behind that
  // prevents a new call.
  for (const [name, end, says, keepsOffline] of cases) {
    await phone.forgetError()
    await phone.startCall()
    await end()
    await phone.shows({ running: false, pickup: '' })
    if (says) expect(await phone.error(), name).toContain(says)
    else expect(await phone.error(), name).toBe('')
    // Checked before anything is sent, for the line must come back without the user's help.
    if (!keepsOffline) await phone.expectLine('page')
    // The name makes the words differ in each round; otherwise the first round's line would
    // satisfy all the later checks.
    await expectUsable(phone, cloud, `After ${name}`)
    await phone.expectLine('page')
  }

  // The runtime would go on trying to clear the conversation, so a clear that failed ends the call.
  await misbehave(phone, { ackEvents: null, sendControl: { instead: { accepted: false } } })
  await phone.startCall()
  await phone.page.click('#newsession')
  await phone.page.click('.uicfm .cfmok')
  await phone.shows({ running: false })
  // The earlier conversation is still in sight, as it was never cleared.
  await phone.bubble('After an interruption').first().waitFor()

  await phone.startCall()
  // This ending also takes the session away: the user has to sign in before the page gets a line.
  await endCall('auth-refresh-failed')
  await phone.shows({ running: false, signedIn: false })
  await phone.tap('authSubmit', { email: cloud.me.email, password: PASSWORD })
  await phone.shows({ signedIn: true })
  await phone.expectLine('page')
})

test('a refused frame returns to the field; a stop that is not confirmed keeps call and claim', async ({
  shell,
  cloud,
}) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // The runtime answers, but says no: a refusal comes as a result and not as an error.
  await misbehave(phone, { sendControl: { instead: { accepted: false } } })
  await phone.tap('send', { text: 'Refused' })
  await expect.poll(phone.error).toContain(NOT_CONNECTED)
  await phone.shows({ draft: 'Refused' })
  // No bubble may stand for a line that was returned to the field.
  expect(await phone.bubbles()).toEqual([])

  await misbehave(phone, { stopCall: { code: 'busy' } })
  expect(await phone.call('native-call', 'stopVoice')).toBe(false)
  // While the stop is unconfirmed the runtime may still hold its connection, so the page does not
  // take the claim back.
  expect(await phone.call('native-call', 'reclaimIfIdle')).toBe(false)
  await phone.shows({ running: true })
  // "most" is the largest number of lines held at once; 1 shows that not even for a moment were
  // there two.
  expect(await phone.lines()).toEqual({ page: 0, runtime: 1, most: 1 })

  // With the fault lifted the same call can be ended in the ordinary way.
  await misbehave(phone, { stopCall: null })
  await phone.tap('callToggle')
  await phone.shows({ running: false })
  await phone.expectLine('page')
  await expectUsable(phone, cloud)
})

// One row goes through the page's settings and the other through the shell, yet the call has to
// end alike.
test.for([
  [
    'in the settings',
    async (phone: InShell) => {
      await phone.backToList()
      await openSettings(phone)
      await phone.page.click('#metab-consent')
      await phone.page.click('#consent_withdraw')
    },
  ],
  ["with the shell's own key", (phone: InShell) => phone.tap('consentDecline')],
] as const)(
  'consent withdrawn %s ends the call, and nothing said afterwards leaves',
  async ([, withdraw], { shell, cloud }) => {
    const phone = await shell(ios)
    await phone.open('assistant')
    await phone.startCall()
    await phone.page.evaluate(() => window.__shell.say())
    // One thing said before the withdrawal is let through; the count of 1 at the end is measured
    // against it.
    await cloud.until('audio_end')

    // The first attempt to stop is refused, so withdrawing must keep trying and not settle for
    // having asked once.
    await misbehave(phone, { stopCall: { code: 'busy' } })
    await withdraw(phone)
    // The fault may be lifted only after an attempt has met it.
    await expect.poll(async () => (await phone.calls('stopCall')).length).toBeGreaterThan(0)
    await misbehave(phone, { stopCall: null })
    await phone.shows({ running: false })
    await phone.page.evaluate(() => window.__shell.say())
    await phone.expectLine('page')
    // Still the one from before: what was said after the withdrawal never arrived.
    expect(cloud.journal.frames('audio_end').length).toBe(1)
  },
)

test('a call ends when the thread in which the user has last spoken falls silent, not another', async ({
  shell,
  cloud,
}) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  await phone.open('agent:nova')
  // The call began in the assistant's thread, but this is where the user speaks, and from now on
  // this thread decides.
  await phone.page.evaluate(() => window.__shell.say())
  // The bubble shows that the page has assigned the speech to this thread; muting earlier would
  // test something else.
  await phone.page.locator('#log .bubble.me').waitFor()
  const fallSilent = async (thread: string) => {
    cloud.change((me) => me.mutedThreads.add(thread))
    await phone.open(thread)
    // Waiting for the switch makes sure that the page knows of the muting, so that a call still
    // running is a decision and not a delay.
    await phone.page.locator('#speaktoggle[aria-pressed="false"]').waitFor({ state: 'attached' })
  }
  await fallSilent('assistant')
  await phone.shows({ running: true })
  await fallSilent('agent:nova')
  await phone.shows({ running: false })
})

test('a line that waits when a call begins goes before what is said in it', async ({ shell, cloud }) => {
  // The agent stays silent, so the store holds only the user's lines and their order can be
  // compared directly.
  cloud.script(() => {})
  cloud.hear('no, keep it')
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.setOffline(true)
  await phone.tap('send', { text: 'tidy up the draft' })
  await phone.bubble('tidy up').locator('.sendwait').waitFor()
  // The history is held so that the typed line is still waiting when the call begins and takes
  // over the connection.
  const goOn = cloud.faults.hold('history')
  await phone.setOffline(false)
  await phone.startCall()
  await phone.page.evaluate(() => window.__shell.say())
  await cloud.until('audio_end')
  await phone.tap('send', { text: 'and that too' })
  // The waiting line has to get out while the history is still held.
  await expect.poll(() => phone.page.locator('.sendwait').count()).toBe(0)
  goOn()
  await phone.tap('callToggle')
  await phone.expectLine('page')
  // The order is that of the user's actions: typed before the call, said in it, typed after that.
  await expect.poll(() => cloud.texts('assistant')).toEqual(['tidy up the draft', 'no, keep it', 'and that too'])
})

test('files that are uploaded during a call overtake none that were sent before them', async ({ shell, cloud }) => {
  cloud.script(() => {})
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // Only the first upload hangs; the second finishes at once and would arrive first if nothing
  // held it back.
  const arrive = cloud.faults.http('/upload', { hang: true, times: 1 })
  for (const name of ['first', 'second']) {
    await phone.page.evaluate((name) => {
      const attachments = [{ dataBase64: btoa(name), name: `${name}.txt`, mime: 'text/plain' }]
      window.__shell.on('NativeChatInteraction', 'pickAttachments', () => ({ attachments }))
    }, name)
    await phone.tap('composerPlus')
    await phone.page.click('[data-action="file"]')
    await phone.page.locator('.attachcell').waitFor()
    await phone.tap('send', { text: name })
    await phone.bubble(name).waitFor()
  }
  // The second file is ready but says that it waits, since the one before it is still under way.
  await phone.bubble('second').getByText('Waiting to send').waitFor()
  arrive()
  await expect.poll(() => cloud.journal.frames('user_file').map(({ caption }) => caption)).toEqual(['first', 'second'])
  await phone.shows({ running: true })
})

test('what the runtime says of itself: an error, an interruption, a reset it awaits, a refused token', async ({
  shell,
  cloud,
}) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // Owner and generation fit the running call by default; a report may override either to look
  // like one from elsewhere.
  const report = (fields: Fields) =>
    phone.emit('AudioSession', 'state', { uid: cloud.me.uid, _nativeGeneration: 1, ...fields })

  // Two reports of an end that are not about this call, one by its owner and one by its
  // generation. Taking either at its word would end a running call.
  await report({ state: 'stopped', uid: 'somebody' })
  await report({ state: 'stopped', _nativeGeneration: 7 })
  await report({ state: 'error', message: 'No route' })
  expect(await phone.error()).toContain('No route')

  // During an interruption the call still exists but takes no text, so a line is refused and not
  // lost without a word.
  await report({ state: 'interrupted' })
  await phone.page.locator('#condot.connecting').waitFor()
  await phone.tap('send', { text: 'Too early' })
  await expect.poll(phone.error).toContain(NOT_CONNECTED)
  await report({ state: 'listening' })

  // In the answer to a drain these fields say that a reset is pending, by its id and its thread.
  const reset = { _nativeSessionResetPendingID: 'r1', _nativeSessionResetPendingBrain: 'assistant' }
  await misbehave(phone, { drainEvents: { answer: reset } })
  // Coming into view makes the page drain, and so learn of the reset.
  await phone.setLocked(false)
  await phone.forgetError()
  await phone.tap('send', { text: 'Into the reset' })
  expect(await phone.error()).toContain(NOT_CONNECTED)
  // Carries the same id, r1, which ends the wait; lines are accepted again after it.
  cloud.faults.send({ type: 'session_reset', brain: 'assistant', clientMessageId: 'r1', resetEpoch: 0 })
  cloud.say('assistant', 'Cleared')
  await phone.bubble('Cleared').waitFor()
  await expectUsable(phone, cloud)
  // Just the last line went out. "Too early" and "Into the reset" were refused and must not follow
  // later.
  expect(cloud.journal.frames('text')).toHaveLength(1)
  await phone.expectLine('runtime')

  await report({ state: 'reauth' })
  await phone.shows({ running: false, signedIn: false })
  // Signing in again is left to the user; what counts here is that the runtime let go and that
  // there were never two lines.
  await expect.poll(phone.lines).toMatchObject({ runtime: 0, most: 1 })
})

test('a line that the runtime refuses late comes back, in front of the next one', async ({ shell }) => {
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  // The resolver is put on window, so the test can choose the moment of the refusal.
  await phone.page.evaluate(() => {
    const late = new Promise<void>((go) => Object.assign(window, { letAnswer: go }))
    window.__shell.on('AudioSession', 'sendControl', () => late.then(() => ({ accepted: false })))
  })
  await phone.tap('send', { text: 'ok' })
  // Typed while the first line is still undecided; the refusal must not overwrite it.
  await phone.tap('draft', { text: 'Look' })
  await phone.page.evaluate(() => window.letAnswer?.())
  // The refused line comes first, as it was written first, with a line break between the two.
  await phone.shows({ draft: 'ok\nLook' })
})

test('a frame that the runtime answers late is sent once, and shown when it was taken', async ({ shell, cloud }) => {
  const phone = await shell({ ...ios, fakeClock: true })
  await phone.open('assistant')
  await phone.startCall()
  await phone.page.evaluate(() => {
    const late = new Promise<void>((go) => Object.assign(window, { letAnswer: go }))
    // The runtime does its usual work only when let go, so the frame is neither refused nor taken
    // until then.
    window.__shell.on('AudioSession', 'sendControl', (_, usual) => late.then(usual))
  })
  await phone.tap('send', { text: 'Slowly' })
  // Four seconds without an answer must not count as a failure: the text does not return to the
  // field.
  await phone.page.clock.fastForward(4000)
  await phone.shows({ draft: '' })
  // An impatient second tap with the same words, while the first is still under way, must not
  // become a second frame.
  await phone.tap('send', { text: 'Slowly' })
  // No bubble before the runtime has taken the line, as it might still be refused.
  expect(await phone.bubbles()).toEqual([])
  await phone.page.evaluate(() => window.letAnswer?.())
  await cloud.until('reply_end')
  await phone.bubble('Slowly').first().waitFor()
  expect(cloud.journal.frames('text')).toHaveLength(1)
})

test('a claim that nobody holds is taken back', async ({ shell, expectedErrors }) => {
  // The page reports the reclaim as an error; it is announced here because it is the outcome
  // wanted.
  expectedErrors.push(/voice_transport_reclaimed/)
  const phone = await shell(ios)
  // The runtime rejects all that it is asked, so the new page cannot find out whether a call is
  // running and at first leaves the line alone.
  await phone.context.addInitScript(() =>
    window.__shell?.on('AudioSession', '*', () => Promise.reject(new Error('Busy'))),
  )
  // Registered after the catch-all and meant to win over it, so that the page can still listen for
  // events.
  await phone.context.addInitScript(() => window.__shell?.on('AudioSession', 'addListener', (_, usual) => usual()))
  await phone.reload()
  await expect.poll(phone.error).toContain(NOT_CONNECTED)
  expect(await phone.lines()).toMatchObject({ most: 0 })
  // Here the claim has no holder and is taken back, in contrast to a call whose stop was refused,
  // where the answer is false.
  expect(await phone.call('native-call', 'reclaimIfIdle')).toBe(true)
  await phone.expectLine('page')
})

test('a sign-out overtakes an adoption', async ({ shell }) => {
  const phone = await shell({ ...ios, patient: true })
  await phone.startCall()
  await phone.context.addInitScript(() =>
    window.__shell?.on('AudioSession', 'drainEvents', (_, usual) => {
      // The copy is made when the page asks, so the late answer still tells of a running call,
      // although the sign-out has come in between.
      const answer = structuredClone(usual())
      return new Promise((go) => (window.letAnswer = () => go(answer)))
    }),
  )
  await phone.reload()
  await phone.shows({ signedIn: true })
  // The page must be in the middle of the adoption, with its question asked and unanswered, before
  // the user signs out.
  await phone.page.waitForFunction(() => window.letAnswer)
  await phone.tap('logout')
  await phone.shows({ signedIn: false })
  // The answer comes too late; taking it up would bring the call back for somebody who has left.
  await phone.page.evaluate(() => window.letAnswer?.())
  await phone.expectLine('page')
  await phone.shows({ running: false, signedIn: false })
})

test('a voice message that is tapped in a call is played by the runtime, and the call goes on', async ({
  shell,
  cloud,
}) => {
  cloud.script((turn) => turn.say('Noted.'))
  const phone = await shell(ios)
  await phone.open('assistant')
  await phone.startCall()
  await phone.page.evaluate(() => window.__shell.say())
  const { url } = await cloud.until('voice_pcm_end')
  await cloud.until('reply_end')
  // A later message in the thread shows that the page is done with the reply before the message is
  // tapped.
  cloud.say('assistant', 'After it')
  await phone.bubble('After it').waitFor()

  const message = bar(phone, 'Noted.')
  const playing = phone.page.locator('.voice.playing')
  await message.click()
  await playing.waitFor()
  // The runtime gets the full address, made from the cloud's own and the path of the recording.
  expect(await phone.calls('replayMedia')).toEqual([{ urls: `${cloud.url}${url}` }])
  // A second tap on a playing message stops it, by way of the runtime, and leaves the call alone.
  await message.click()
  await playing.waitFor({ state: 'detached' })
  expect(await phone.calls('stopPlayback')).toContainEqual({ reason: 'speak-stop' })

  const notices = await watchNotices(phone)
  // The runtime declines the replay; the user is told so, and the call must not suffer.
  await misbehave(phone, { replayMedia: { instead: { ok: false } } })
  await message.click()
  await expect.poll(notices).toContain(t('voice.replay_in_call'))
  await phone.shows({ running: true })
  await phone.expectLine('runtime')

  // The call ends under a replay, and the shell says nothing more of it: one tap plays the message on the page.
  await misbehave(phone, { replayMedia: null })
  await message.click()
  await playing.waitFor()
  await phone.tap('callToggle')
  await phone.expectLine('page')
  // The end of the call has to clear the playing mark, or the next tap would be taken for a stop.
  await playing.waitFor({ state: 'detached' })
  // Up to here the page itself has fetched nothing: the replays were the runtime's.
  expect(requestsTo(cloud, String(url))).toBe(0)
  await message.click()
  await expect.poll(() => requestsTo(cloud, String(url))).toBe(1)
})
