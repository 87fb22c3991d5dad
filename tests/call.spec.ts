/** Talking to it: speech goes in through a microphone, and everything from there on is the app's own. */

import { openSettings, signIn, signOut } from './support/account'
import { type Caller, caller } from './support/call'
import { file, pick, picture } from './support/files'
import { type Cloud, expect, hold, stopClock, test } from './support/journey'
import { bar, bars } from './support/listener'
import { level, recordOutput } from './support/output-recorder'
import { spokenReply, voiceFile } from './support/voice-frames'

/**
 * A lower bound in seconds for one spoken sentence. Tests scale it: half of it, 1.2, for a held
 * key, and twice, 4.8, for speech that spans two microphones.
 */
const SENTENCE_SEC = 2.4

/**
 * The frame types that `told` lets through. Their order here does not matter, since the result
 * keeps the order of the journal. Sound frames of type `bytes` are left out, as their number
 * varies.
 */
const VOICE_FRAMES = ['barge_in', 'audio_start', 'audio_end', 'call_end', 'utterance_group_end']

/** What the call has said to the service, without the sound. */
const told = (cloud: Cloud) =>
  cloud.journal.of('up').flatMap(({ frame }) => VOICE_FRAMES.filter((type) => type === frame.type))

/**
 * Names each reported error by its step, or by its kind if it has no step.
 */
const reports = (cloud: Cloud) => cloud.journal.frames('client_voice_error').map(({ kind, step }) => step ?? kind)

/** Goes on talking, so that the utterance is still open whenever the journey acts. */
async function beginTalking({ mic, page }: Caller, cloud: Cloud): Promise<void> {
  // Not awaited, so that the caller can act in the middle of the speech. The empty catch is for
  // speech that is cut off when the test moves on or ends, which would otherwise surface as an
  // unhandled rejection.
  mic.speak(100).catch(() => {})
  await page.locator('#talkbar.rec').waitFor()
  await cloud.until('audio_start')
}

async function setHidden({ page }: Caller, hidden: boolean): Promise<void> {
  await page.evaluate((value) => {
    // An own property on the document hides the browser's getter. It has to be configurable, or
    // the second call, which shows the page again, would throw. The event must follow the change,
    // because listeners read `hidden` when it fires.
    Object.defineProperty(document, 'hidden', { value, configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }, hidden)
}

test('a call of two turns: each is heard whole and answered aloud', async ({ device, cloud }) => {
  cloud.hear('Will it rain?', 'And on Sunday?')
  const answers = [
    { text: 'No.', sound: level(0.2, 500) },
    { text: 'A little.', sound: level(0.4, 500) },
  ]
  // Each turn takes one answer off the front: the first gets "No." at level 0.2, the second "A
  // little." at 0.4. The differing levels tell the two apart by ear.
  cloud.script((turn) => turn.speak({ sentences: answers.splice(0, 1) }))
  const phone = await caller(device)
  const ear = await recordOutput(phone)
  await phone.expectIdle()
  await phone.startCall()
  expect([await phone.label(), await phone.mic.open()]).toEqual(['● End call (in call)', 1])
  expect(await phone.page.evaluate('ewBusy()')).toBe(true)

  for (const answer of [0.2, 0.4]) {
    await phone.mic.speak()
    const { durSec } = await cloud.until('stt')
    expect(durSec).toBeGreaterThan(SENTENCE_SEC)
    await expect.poll(async () => (await ear.heard()).at(-1)?.[0]).toBe(answer)
    // Waits for the reply to end before the next sentence. Speaking earlier would be talking over
    // it, and the list of frames below has no `barge_in`.
    await cloud.until('reply_end')
  }
  // Its second click must not begin the next call.
  await phone.button.dblclick()
  await phone.expectIdle()

  const turn = ['audio_start', 'audio_end', 'utterance_group_end']
  // Polled, as the last frames may reach the journal after the page is already idle. The exact
  // list also shows that the double click opened no second call.
  await expect.poll(() => told(cloud)).toEqual([...turn, ...turn, 'call_end'])
  const transcripts = await phone.page.locator('#log .transcript').allTextContents()
  expect(transcripts).toEqual(['Will it rain?', 'No.', 'And on Sunday?', 'A little.'])
  // The last word may still sound.
  await expect.poll(phone.status).toBe('')
})

test('a sentence that was not understood leaves header and ring at rest', async ({ device, cloud, expectedErrors }) => {
  // Announced before it happens, so that the error this journey provokes is not counted against
  // it.
  expectedErrors.push(/voice_send_error_frame/)
  cloud.hear(null)
  const phone = await caller(device)
  await phone.startCall()
  await phone.mic.speak()
  await phone.page.locator('#avatar.thinking').waitFor()
  await phone.page.getByRole('button', { name: 'Not sent · tap to resend' }).waitFor()
  // Both are read in one go and without polling: by the time the resend button shows, the thinking
  // ring must already be gone.
  expect([await phone.status(), await phone.page.locator('#avatar.thinking').count()]).toEqual([
    'In call · just speak',
    0,
  ])
})

test('the header says that it listens for as long as somebody talks', async ({ device }) => {
  const phone = await caller(device)
  await phone.startCall()
  // Kept as a promise, so that the observer below can be put in place while the speech is still
  // going on.
  const speech = phone.mic.speak(4)
  await phone.page.locator('#avatar.listening').waitFor()
  // Records each text the header takes inside the page. Polling from outside could miss a blank
  // that lasts only a moment.
  await phone.page.evaluate(() => {
    const line = document.querySelector('#status') ?? document
    const said: unknown[] = []
    new MutationObserver(() => said.push(line.textContent)).observe(line, { childList: true })
    Object.assign(window, { said })
  })
  await speech
  expect(await phone.page.evaluate('said')).not.toContain('')
})

test('a muted microphone cuts off no answer, however long, and hears the next sentence after it', async ({
  device,
  cloud,
}) => {
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'A long story.', sound: level(0.3, 6000) }] }))
  // The fake clock lets a minute of silence pass at once further down.
  const phone = await caller(device, { fakeClock: true })
  const ear = await recordOutput(phone)
  await phone.startCall()
  await phone.mic.speak()
  await cloud.until('stt')
  await expect.poll(ear.sounding).toBe(true)
  await phone.mic.mute()
  // The microphone was muted while the answer was sounding, yet the full 6000 milliseconds must
  // have been heard as one piece.
  await expect.poll(ear.heard).toEqual([[0.3, 6000]])
  expect(await phone.label()).toBe('● End call (in call)')
  await expect.poll(phone.status).toBe('In call · microphone muted')
  // Lets a full minute of timers fire. A time limit on silence that shorter waits would not reach
  // could end the call or change the header here.
  await phone.page.clock.runFor(60_000)
  expect(await phone.status()).toBe('In call · microphone muted')

  await phone.mic.mute(false)
  await expect.poll(phone.status).toBe('In call · just speak')
  await phone.mic.speak()
  await cloud.until('stt')
})

test('a headset that goes away in mid-sentence leaves the rest of it to the next microphone', async ({
  device,
  cloud,
}) => {
  const phone = await caller(device)
  await phone.startCall()
  const speech = phone.mic.speak(3)
  await cloud.until('audio_start')
  // The speech is still running at this point, so what is left of it has to come in through
  // whichever microphone takes over.
  await phone.mic.unplug()
  await speech
  // One single utterance must exceed 4.8 seconds, so losing much of the speech at the change of
  // microphones would show here.
  expect((await cloud.until('stt')).durSec).toBeGreaterThan(2 * SENTENCE_SEC)
  expect([await phone.label(), await phone.mic.open()]).toEqual(['● End call (in call)', 1])
})

test('talking over a reply silences it, and a hang-up in mid-sentence sends nothing', async ({ device, cloud }) => {
  // A hundred seconds of sound, so that a silence seen during the test comes from the talking over
  // and not from the reply's natural end.
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'A long story.', sound: level(0.3, 100_000) }] }))
  const phone = await caller(device)
  const ear = await recordOutput(phone)
  const playing = phone.page.locator('.voice.playing')
  await phone.startCall()
  await phone.mic.speak()
  await cloud.until('audio_start')
  await expect.poll(ear.sounding).toBe(true)

  await beginTalking(phone, cloud)
  await expect.poll(ear.sounding).toBe(false)
  expect([await playing.count(), await phone.page.isVisible('#wave')]).toEqual([0, true])
  // Compared in full, so that a second `barge_in` for the same interruption would fail as well.
  expect(cloud.journal.frames('barge_in')).toEqual([{ type: 'barge_in', why: 'speech', brain: 'assistant' }])
  // The reply's end does not take the word from the user.
  await phone.page.locator('.replystop').waitFor({ state: 'detached' })
  await phone.page.locator('#avatar.listening').waitFor()

  await phone.button.click()
  await phone.expectIdle()
  // The first three frames belong to the first, completed turn. In the rest no `audio_end` follows
  // the second `audio_start`, which is how the service knows that the sentence was dropped and not
  // finished.
  await expect.poll(() => told(cloud).slice(3)).toEqual(['barge_in', 'audio_start', 'call_end', 'utterance_group_end'])
  expect(await phone.page.locator('#log .bubble.me').count()).toBe(1)
})

test('after a hang-up the answer still sounds, where a new audio context would wait for a tap', async ({
  device,
  cloud,
}) => {
  // Holds the promise's resolver, so that the test decides when the answer comes. The empty
  // function only stands in until the promise is built, which happens at once.
  let answer = () => {}
  const hungUp = new Promise<void>((go) => {
    answer = go
  })
  cloud.script(async (turn) => {
    await hungUp
    await turn.speak({ sentences: [{ text: 'No.', sound: level(0.2, 500) }] })
  })
  const phone = await caller(device)
  const ear = await recordOutput(phone)
  await phone.startCall()
  await phone.mic.speak()
  await phone.page.locator('.replystop').waitFor()
  // The orb belongs to the assistant, whatever becomes of the microphone.
  await phone.page.getByRole('button', { name: 'Hold to talk' }).click()
  expect(await phone.page.isVisible('#avatar.thinking')).toBe(true)
  await phone.button.click()
  await phone.expectIdle()
  expect([await phone.status(), await phone.page.isVisible('#avatar.thinking')]).toEqual(['Thinking…', true])

  // Counted after the hang-up and before the answer is released. The same count afterwards means
  // that the answer sounded through a context that already existed.
  const contexts = () => phone.page.evaluate(() => recording.contexts.length)
  const before = await contexts()
  answer()
  await expect.poll(ear.heard).toEqual([[0.2, 500]])
  expect(await contexts()).toBe(before)
})

test('each sentence goes to the thread that was open when it was spoken', async ({ device, cloud }) => {
  // A script that does nothing leaves the sentences without a spoken answer, so no reply gets in
  // the way of the next one.
  cloud.script(() => {})
  cloud.hear('for the assistant', 'for Nova')
  const phone = await caller(device)
  await phone.startCall()
  await phone.mic.speak()
  // Opened right after the speech, without waiting for it to be recognised. The first sentence may
  // still be on its way, and must keep its thread all the same.
  await phone.open('agent:nova')
  await phone.mic.speak()
  await phone.bubble('for Nova').waitFor()
  expect(cloud.me.entries.map(({ brain, text }) => [brain, text])).toEqual([
    ['assistant', 'for the assistant'],
    ['agent:nova', 'for Nova'],
  ])
  // Changing the thread also closes the group of utterances: there are two groups of one segment
  // each, not one group of two.
  expect(cloud.journal.frames('utterance_group_end')).toMatchObject([
    { segs: 1, brain: 'assistant' },
    { segs: 1, brain: 'agent:nova' },
  ])
})

test('what is held goes to the thread in which the hold began', async ({ device, cloud }) => {
  cloud.script(() => {})
  // The stored value `ptt` puts the app in hold-to-talk from the start, without a click on the
  // toggle.
  const desktop = await caller(device, { size: 'desktop', storage: { ew_call_pickup: 'ptt' } })
  const { page, mic } = desktop
  for (const words of ['outside a call', 'in a call']) {
    if (words === 'in a call') await desktop.startCall()
    cloud.hear(words)
    await page.keyboard.down('Space')
    // Speech that begins before the microphone is open would be lost, so each hold waits for it
    // first.
    await expect.poll(mic.open).toBe(1)
    await mic.speak()
    // The thread changes while the key is still down. The release then happens in Nova's thread,
    // but the words must turn up in the assistant's.
    await desktop.open('agent:nova')
    await page.keyboard.up('Space')
    await cloud.until('stt')
    await desktop.open('assistant')
    await desktop.bubble(words).waitFor()
  }
  expect(cloud.me.entries.map(({ brain, text }) => [brain, text])).toEqual([
    ['assistant', 'outside a call'],
    ['assistant', 'in a call'],
  ])
})

test('a reply that begins while the user talks waits until they are through', async ({ device, cloud }) => {
  cloud.script(() => {})
  const desktop = await caller(device, { size: 'desktop', storage: { ew_call_pickup: 'ptt' } })
  const { page, mic } = desktop
  const ear = await recordOutput(desktop)
  for (const turn of [1, 2]) {
    if (turn === 2) await desktop.startCall()
    await page.keyboard.down('Space')
    await expect.poll(mic.open).toBe(1)
    // The reply is written out by the test itself, so that it starts exactly while the key is
    // down. Its number and its level, 0.1 and then 0.2, differ from turn to turn.
    const reply = spokenReply(cloud, 100 + turn)
    reply.say('Early.', level(turn / 10, 1000))
    reply.end()
    // The bubble of the first turn stays in the log, so the second turn has to wait for the second
    // match.
    await desktop
      .bubble('Early.')
      .nth(turn - 1)
      .locator('.md')
      .waitFor()
    await mic.speak()
    // Read while the key is still held: the reply of 1000 milliseconds is there in full, shown as
    // 1″, but has not sounded.
    expect((await bars(desktop)).at(-1)).toBe('unheard 1″')
    await page.keyboard.up('Space')
    await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([turn / 10, 1000])
  }
})

test('what is held without a line is not thought about yet, and sent once there is one', async ({ device, cloud }) => {
  const phone = await caller(device, { storage: { ew_call_pickup: 'ptt' } })
  const { page, mic } = phone
  await phone.startCall()
  await phone.setOffline(true)
  await page.locator('#condot.connecting').waitFor({ state: 'attached' })
  await page.hover('#pttbar')
  await page.mouse.down()
  await expect.poll(mic.open).toBe(1)
  await mic.speak()
  await page.mouse.up()
  // Read once, right after the release. Polling would let a header pass that says for a moment
  // that the assistant is thinking.
  expect(await phone.status()).toBe('In call · mic on only while held')
  await phone.bubble('Waiting to send').waitFor()
  await phone.setOffline(false)
  await cloud.until('stt')
})

test('a hold that recorded silence says so, in a call and outside one', async ({ device, cloud }) => {
  const desktop = await caller(device, { size: 'desktop', storage: { ew_call_pickup: 'ptt' } })
  const { page, mic } = desktop
  // The microphone opens but delivers silence, which is a different case from one that is refused.
  await mic.mute()
  for (const inCall of [false, true]) {
    if (inCall) await desktop.startCall()
    await page.keyboard.down('Space')
    await expect.poll(mic.open).toBe(1)
    await mic.speak()
    await page.keyboard.up('Space')
    await cloud.until('noinput')
    await expect.poll(desktop.toast).toContain('Is the microphone muted?')
  }
})

test('a hold whose microphone is refused says so and ends, and the next one is sent', async ({ device, cloud }) => {
  const desktop = await caller(device, { size: 'desktop' })
  const { page, mic } = desktop
  // Must be in place before the refusal, because it only sees changes from here on.
  await page.evaluate(keepErrors)
  // Stays in force for each request until it is reset with an empty name further down.
  await mic.failWith('NotAllowedError')
  await page.keyboard.down('Space')
  await expect.poll(() => page.evaluate('errorsShown')).toContain('Microphone not authorized')
  await desktop.expectIdle()
  await page.keyboard.up('Space')

  await mic.failWith('')
  await page.keyboard.down('Space')
  await expect.poll(mic.open).toBe(1)
  await mic.speak()
  await page.keyboard.up('Space')
  await cloud.until('stt')
  // A single frame for two holds: the refused one must not have announced any sound to the
  // service.
  expect(cloud.journal.frames('audio_start')).toHaveLength(1)
})

test('in hold-to-talk the microphone is on only while the bar is held', async ({ device, cloud }) => {
  cloud.script(() => {})
  const phone = await caller(device)
  const { page, mic } = phone
  // Hides the imported `hold` within this test. It leaves the mouse button down, so each use has
  // to be followed by `mouse.up`.
  const hold = async () => {
    await page.hover('#pttbar')
    await page.mouse.down()
    await expect.poll(mic.open).toBe(1)
  }
  await phone.startCall()
  await beginTalking(phone, cloud)
  expect(await page.isVisible('#orb.listening')).toBe(true)
  await page.getByRole('button', { name: 'Hold to talk' }).click()
  // Changing to hold-to-talk in mid-sentence closes the microphone and drops what was said so far,
  // so no bubble is left behind.
  expect([await mic.open(), await page.locator('#log .bubble, #talkbar.rec').count()]).toEqual([0, 0])

  await hold()
  // Letting go away from the bar takes the hold back. The frames listed below contain nothing of
  // it.
  await page.mouse.move(200, 300)
  await page.mouse.up()
  expect(await mic.open()).toBe(0)

  await hold()
  await mic.speak()
  await page.mouse.up()
  expect(await mic.open()).toBe(0)
  await cloud.until('stt')
  // The first two frames come from the live sentence that the toggle cut off, the last two from
  // the hold that was released on the bar.
  expect(told(cloud)).toEqual(['audio_start', 'utterance_group_end', 'audio_start', 'audio_end'])
  expect(cloud.journal.frames('audio_start')[1]).not.toHaveProperty('utteranceGroupId')

  // The next call remembers.
  await phone.button.click()
  await phone.startCall()
  expect([await mic.open(), await page.isVisible('#pttbar')]).toEqual([0, true])
  await page.getByRole('button', { name: 'Hold to talk', pressed: true }).click()
  await page.locator('#talkbar.rec').waitFor()
})

test('the space key talks where it has nothing to type', async ({ device, cloud }) => {
  cloud.script(() => {})
  const desktop = await caller(device, { size: 'desktop', storage: { ew_call_pickup: 'ptt' } })
  const { page, mic } = desktop
  // `end` is whatever should finish the hold. The second `down` without an `up` arrives as a key
  // repeat, as from a key kept pressed, and must neither restart nor end the recording.
  const talk = async (end: () => Promise<unknown>, key = 'Space') => {
    await page.keyboard.down(key)
    await expect.poll(mic.open).toBe(1)
    await page.keyboard.down(key)
    await mic.speak()
    await end()
    expect((await cloud.until('stt')).durSec).toBeGreaterThan(SENTENCE_SEC / 2)
    expect(await mic.open()).toBe(0)
  }
  await page.click('#vtoggle')
  // A window that loses the focus may never see the key come up, so the blur has to end the hold
  // by itself. The late key-up on the next line must then do nothing.
  await talk(() => page.evaluate(() => dispatchEvent(new Event('blur'))))
  await page.keyboard.up('Space')
  await page.keyboard.type('a b')
  // The one request is that of the hold above. The space between "a" and "b" went into the
  // composer and opened no microphone.
  expect([await desktop.composer.inputValue(), await mic.asked()]).toEqual(['a b', ['']])

  // In a call it holds the call's own bar, also with the focus on the key that would hang up.
  await page.click('#vtoggle')
  await desktop.startCall()
  await talk(() => page.keyboard.up('Space'))
  // On the focused bar Enter has to hold just as Space does.
  await page.focus('#pttbar')
  await talk(() => page.keyboard.up('Enter'), 'Enter')
  expect(await desktop.label()).toBe('● End call (in call)')
})

test('the space key talks over an old message that was clicked, and stops nothing that is at work', async ({
  device,
  cloud,
}) => {
  // `over` keeps the assistant's turn open until `end` is called, so that there is work under way
  // which the Space key could wrongly stop.
  const { over, end } = hold()
  cloud.script(() => over)
  cloud.say('assistant', { kind: 'voice', text: 'Old.', urls: [voiceFile(cloud, level(0.3, 100_000))] })
  const desktop = await caller(device, { size: 'desktop' })
  const ear = await recordOutput(desktop)
  await desktop.page.click('#vtoggle')
  await desktop.say('Tidy up')
  await cloud.until('reply_start')
  // The click starts the old message and may leave the focus on it. Space must still mean talking
  // there, not pausing.
  await bar(desktop, 'Old.').click()
  await expect.poll(ear.sounding).toBe(true)

  await desktop.page.keyboard.down('Space')
  await expect.poll(desktop.mic.open).toBe(1)
  await desktop.mic.speak()
  expect(await ear.sounding()).toBe(false)
  await desktop.page.keyboard.up('Space')
  await cloud.until('stt')
  // No `barge_in`: the old message was silenced, but the running turn was not told to stop.
  expect(told(cloud)).toEqual(['audio_start', 'audio_end'])
  end()
})

test('a key that the keyboard has reached keeps its Space, and an Enter held too long presses nothing more', async ({
  device,
}) => {
  const { page, mic, label, row, button, backToList, expectIdle } = await caller(device, { size: 'desktop' })
  await backToList()
  await row('agent:nova').focus()
  // Going away and back makes the row one that was reached by keyboard, which a call to `focus()`
  // alone does not.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.down('Enter')
  await expect.poll(() => button.evaluate((el) => el === document.activeElement)).toBe(true)
  // Enter opened the chat and the focus moved to the call button while the key was still down.
  // This repeat now lands on that button and must not start a call.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  expect([await label(), await mic.asked()]).toEqual(['Start call', []])

  // On a button reached by keyboard Space is a press: the first one starts the call and the second
  // hangs up. One microphone request in all shows that no hold was started besides.
  await page.keyboard.press('Space')
  await page.locator('#talkbar.live').waitFor()
  await page.keyboard.press('Space')
  await expectIdle()
  expect(await mic.asked()).toHaveLength(1)
})

test('the microphone can be chosen before the first call, and while one starts', async ({ device }) => {
  const phone = await caller(device)
  await phone.page.evaluate(() => microphone.devices.push('headset'))
  await openSettings(phone)
  await phone.page.locator('#mic').selectOption('headset')
  await phone.page.click('#metab-back-chat')
  await phone.open('assistant')
  await phone.startCall()
  // The log of requests holds the device that was asked for. A call without a choice logs an empty
  // name, as other tests here expect.
  expect(await phone.mic.asked()).toEqual(['headset'])
  await phone.button.click()
  await phone.expectIdle()

  // Also while a call waits for its microphone.
  await phone.mic.askFirst()
  await phone.button.click()
  await expect.poll(phone.mic.asked).toHaveLength(2)
  await openSettings(phone)
  await phone.page.locator('#mic').selectOption('built-in')
  // The choice does not wait for the pending request to be answered: another one goes out at once
  // for the device now chosen.
  await expect.poll(phone.mic.asked).toEqual(['headset', 'headset', 'built-in'])

  // After a sleep a start may be stuck, so a tap begins another. The choice stands.
  await setHidden(phone, true)
  await setHidden(phone, false)
  await phone.page.click('#metab-back-chat')
  await phone.open('assistant')
  await phone.button.click()
  // The fourth request comes from the new tap, and it asks for the built-in microphone, not for
  // the headset of the stuck start.
  await expect.poll(phone.mic.asked).toEqual(['headset', 'headset', 'built-in', 'built-in'])
  await phone.mic.grant()
  await phone.page.locator('#talkbar.live').waitFor()
  // Several requests were pending when the permission came. Only one microphone may stay open, or
  // the others would go on recording unnoticed.
  await expect.poll(phone.mic.open).toBe(1)
  expect(await phone.stored('tamsel_mic')).toBe('built-in')
})

test('another microphone takes the call over; one that fails ends it, and the earlier one stays chosen', async ({
  device,
  cloud,
}) => {
  const phone = await caller(device)
  const { page, mic } = phone
  const choice = page.locator('#mic')
  await page.evaluate(() => microphone.devices.push('headset', 'camera'))
  await phone.startCall()
  await openSettings(phone)
  await choice.selectOption('headset')
  await expect.poll(phone.toast).toBe('Mic switched to: headset')
  // One open microphone after two requests: the first was closed when the headset took over.
  expect([await mic.open(), await mic.asked()]).toEqual([1, ['', 'headset']])

  await mic.failWith('NotReadableError')
  await choice.selectOption('camera')
  // The selection returns to the last microphone that worked. The next call below asks for the
  // headset again and not for the camera.
  await expect.poll(() => choice.inputValue()).toBe('headset')
  await phone.expectIdle()
  await mic.failWith('')
  await page.click('#metab-back-chat')
  await phone.open('assistant')
  await phone.startCall()
  expect(await mic.asked()).toEqual(['', 'headset', 'camera', 'headset'])
  await beginTalking(phone, cloud)
})

test('a tap that comes before its block shows at once, and starts one call', async ({ device }) => {
  const phone = await caller(device)
  const { page, mic } = phone
  // Called by the test to let the held script through, once it has seen what the button does
  // without it.
  let letBlockCome = () => {}
  const block = new Promise<void>((come) => {
    letBlockCome = come
  })
  await page.route(/\/assets\/call-.{8}\.js/, (route) => block.then(() => route.continue()))
  // The default waits for the load event, which the held script could delay. `commit` returns as
  // soon as the new page has begun to arrive.
  await page.reload({ waitUntil: 'commit' })
  await phone.open('assistant')

  await phone.button.dblclick()
  // The button answers the tap before the call code is there, while no microphone has been
  // requested yet. Once the code comes, the double click must still count as one start.
  expect([await phone.label(), await mic.asked()]).toEqual(['Connecting…', []])
  letBlockCome()
  await page.locator('#talkbar.live').waitFor()
  expect(await mic.asked()).toHaveLength(1)
})

test('a microphone that is granted after it was given up is closed at once', async ({ device, cloud }) => {
  const desktop = await caller(device, { size: 'desktop' })
  const { page, mic } = desktop
  // From here on requests stay unanswered until `grant`. That gives two to clean up: one of a key
  // already released, and one of a call that is still connecting.
  await mic.askFirst()
  await page.keyboard.down('Space')
  await expect.poll(mic.asked).toHaveLength(1)
  await page.keyboard.up('Space')
  await desktop.button.click()
  await expect.poll(mic.asked).toHaveLength(2)
  // A cancelled pointer ends a hold, but must not break off a call that was started with a tap.
  await desktop.button.dispatchEvent('pointercancel')
  expect(await desktop.label()).toBe('Connecting…')
  await expect.poll(() => reports(cloud)).toEqual(['not_ready'])

  await signOut(desktop)
  // Both requests are answered only after signing out. Neither may be left open, which the idle
  // check then confirms.
  expect(await mic.grant()).toBe(2)
  await desktop.expectIdle()
})

test('signing out in mid-sentence ends the call, and the next person inherits nothing', async ({ device, cloud }) => {
  const phone = await caller(device)
  await phone.startCall()
  await beginTalking(phone, cloud)
  await signOut(phone)
  await phone.expectIdle()

  await signIn(phone, cloud.account({ email: 'bob@uvra.test' }).email)
  // The sound sent so far is the first person's. Comparing with it later shows that the second
  // person's tap sends nothing before consent.
  const bytesSoFar = cloud.journal.frames('bytes').length
  await phone.open('assistant')
  await phone.button.click()
  await phone.page.locator('#consentgate.open').waitFor()
  expect([await phone.mic.open(), cloud.journal.frames('bytes').length]).toEqual([0, bytesSoFar])
  // The cut-off sentence is neither finished nor the call closed in an orderly way, under either
  // account.
  expect([cloud.journal.frames('audio_end'), cloud.journal.frames('call_end')]).toEqual([[], []])

  await phone.page.click('#consent_agree')
  await phone.page.locator('#talkbar.live').waitFor()
})

test('a call ends when the page hides, and when consent is withdrawn', async ({ device, cloud }) => {
  const { over, end } = hold()
  // The turn stays open across the hiding of the page, so that its end, released below, comes
  // after the return. The offer to continue must then be in the header.
  cloud.script(() => over)
  const phone = await caller(device)
  await phone.startCall()
  await phone.mic.speak()
  const stop = phone.page.locator('.replystop')
  await stop.waitFor()
  await setHidden(phone, true)
  await phone.expectIdle()
  await setHidden(phone, false)
  end()
  await stop.waitFor({ state: 'detached' })
  expect(await phone.status()).toBe('Back in the call; tap to continue')

  await phone.startCall()
  await openSettings(phone)
  await phone.page.click('#metab-consent')
  await phone.page.click('#consent_withdraw')
  await phone.expectIdle()
  expect([await phone.page.isVisible('#consentgate'), cloud.journal.frames('call_end')]).toEqual([false, []])
})

test('the offer to go on with a call stands in its own chat, until something else is said', async ({ device }) => {
  const phone = await caller(device)
  const { clock } = phone.page
  await phone.startCall()
  await setHidden(phone, true)
  await phone.expectIdle()
  // It fades by itself, too.
  const now = Date.now()
  // Freezes the date while timers go on running, so that slow steps in the test cannot use up the
  // time after which the offer fades.
  await clock.setFixedTime(now)
  await setHidden(phone, false)
  const offer = 'Back in the call; tap to continue'
  expect(await phone.status()).toBe(offer)
  await phone.open('agent:nova')
  expect(await phone.status()).not.toBe(offer)
  await phone.open('assistant')
  expect(await phone.status()).toBe(offer)

  // Moves on by just one second, so that the typed message is later than the offer without the
  // offer having run out.
  await clock.setFixedTime(now + 1000)
  await phone.page.click('#vtoggle')
  await phone.say('Let us write instead.')
  await phone.bubble('Let us write instead.').waitFor()
  await expect.poll(phone.status).toBe('')
})

/**
 * `before` acts ahead of the start, so that the start itself fails. `during` acts on a call that
 * is already running. `says` is the text the user has to see in either case.
 */
interface Trouble {
  name: string
  says: string
  /** Brings it about, and may give the operation that ends it. A refused microphone is granted again anyway. */
  before?(phone: Caller): Promise<(() => Promise<unknown>) | undefined>
  during?(phone: Caller): Promise<unknown>
}

const refusing = (error: string) => (phone: Caller) => phone.mic.failWith(error)

/**
 * The refusal is set before the device goes, because the app asks for another microphone as soon
 * as it loses one. In the other order that request might still succeed.
 */
const losing =
  (error: string) =>
  async ({ mic }: Caller) => {
    await mic.failWith(error)
    await mic.unplug()
  }

/**
 * Answers requests for the detector's files with the given response and hands back the undoing.
 * Without a status the answer counts as a success, which is how a login page in place of a script
 * looks.
 */
const serving = (response: { status?: number; body?: string }) => async (phone: Caller) => {
  await phone.context.route('**/vendor/vad-*', (route) => route.fulfill(response))
  return () => phone.context.unroute('**/vendor/vad-*')
}

test.for<Trouble>([
  { name: 'no microphone', before: refusing('NotFoundError'), says: 'No microphone detected' },
  { name: 'a refused permission', before: refusing('NotAllowedError'), says: 'Microphone not authorized' },
  { name: 'missing detector files', before: serving({ status: 404 }), says: 'VAD library not loaded' },
  { name: "a hotel's page in their place", before: serving({ body: '<h1>Hi</h1>' }), says: 'VAD library not loaded' },
  {
    name: 'the only microphone unplugged',
    during: losing('NotFoundError'),
    says: 'Microphone interrupted by the system',
  },
  { name: 'a permission withdrawn', during: losing('NotAllowedError'), says: 'Microphone not authorized' },
  { name: 'a phone call', during: ({ mic }) => mic.interrupt(), says: 'Microphone interrupted by the system' },
  {
    name: 'an insecure page',
    says: 'Microphone failed to start: HTTPS required',
    // Such a page has neither of the two.
    async before({ page }) {
      // Both properties are inherited in the browser: one from the navigator's prototype, the
      // other from `BaseAudioContext`. These own properties hide them, so deleting them later is
      // enough to bring the real ones back.
      await page.evaluate(() => {
        Object.defineProperty(navigator, 'mediaDevices', { value: undefined, configurable: true })
        Object.defineProperty(AudioContext.prototype, 'audioWorklet', { value: undefined, configurable: true })
      })
      return () => page.evaluate('delete navigator.mediaDevices; delete AudioContext.prototype.audioWorklet')
    },
  },
])('$name is told as it is, and the next call works', async ({ before, during, says }, { device, cloud }) => {
  const phone = await caller(device)
  const mend = await before?.(phone)
  await phone.page.evaluate(keepErrors)
  // With `during` the call has to be up first. Otherwise the button is merely clicked, since a
  // helper that waits for a running call would wait in vain.
  await (during ? phone.startCall().then(() => during(phone)) : phone.button.click())
  await expect.poll(() => phone.page.evaluate('errorsShown')).toContain(says)
  await phone.expectIdle()

  await mend?.()
  await phone.mic.failWith('')
  await phone.startCall()
  // The message of the failed start must not stand over the call that works.
  expect(await phone.page.textContent('#status-error')).not.toContain(says)
  await beginTalking(phone, cloud)
})

/** Runs in the page. The error line clears itself. */
function keepErrors(): void {
  const line = document.querySelector('#status-error') ?? document
  // Skips the moment in which the line is emptied, so that the last message stays readable after
  // it has gone. The function is sent to the page as text and can therefore use nothing from this
  // file.
  const keep = () => line.textContent && Object.assign(window, { errorsShown: line.textContent })
  Object.assign(window, { errorsShown: '' })
  new MutationObserver(keep).observe(line, { childList: true })
}

// The second value is the frame with which the photo leaves: `user_file` for typed words,
// `audio_start` for spoken ones.
test.for([
  ['typed', 'user_file'],
  ['spoken', 'audio_start'],
] as const)(
  'what is said in a call waits neither for a photo with %s words nor for the line behind it',
  async ([how, withPhoto], { device, cloud }) => {
    cloud.script(() => {})
    const sentences = ['What do you see?', 'And behind it?']
    // Recognition hands these out in the order of arrival, not of speaking. The words with the
    // photo are recorded first but recognised last, as their upload is still hanging.
    cloud.hear(...sentences, 'Look at this')
    const phone = await caller(device, { fakeClock: true })
    const { page, mic } = phone
    await page.click('#vtoggle')
    await pick(phone, picture('large.png'))
    // The upload hangs until `arrive` is called. It is set up before the message is sent, so that
    // the upload cannot slip through.
    const arrive = cloud.faults.http('/upload', { hang: true })
    await (how === 'typed' ? phone.say('Look at this') : phone.call('voice', 'record', 1))
    await page.locator('#log').getByRole('progressbar').waitFor()
    await phone.say('In one word')
    await phone.bubble('In one word').getByText('Waiting to send').waitFor()
    await page.click('#vtoggle')
    await phone.startCall()
    // What waits for a time-out now waits for ever.
    await stopClock(phone)
    for (const words of sentences) {
      await mic.speak()
      await phone.bubble(words).waitFor()
    }
    arrive()
    await cloud.until('text')
    const inputs = ['audio_start', 'user_file', 'text']
    const sent = cloud.journal.of('up').flatMap(({ frame }) => inputs.filter((type) => type === frame.type))
    // The two sentences of the call overtake the photo, while the typed text behind the photo
    // keeps its place and goes last.
    expect(sent).toEqual(['audio_start', 'audio_start', withPhoto, 'text'])
  },
)

/**
 * Leaves the mouse button down, so that each caller chooses how the hold ends.
 */
const press = async ({ page, mic }: Caller) => {
  await page.hover('#pttbar')
  await page.mouse.down()
  await expect.poll(mic.open).toBe(1)
  await mic.speak()
}

/**
 * Returns while the upload still hangs, and throws away the function that would release it. The
 * sentence is thus spoken but cannot leave.
 */
async function speakWithFile(phone: Caller, cloud: Cloud): Promise<void> {
  await pick(phone, file('plan.txt', 'text/plain'))
  cloud.faults.http('/upload', { hang: true })
  await phone.mic.speak()
  await phone.page.locator('#avatar.thinking').waitFor()
}

/**
 * `held` selects hold-to-talk instead of a live call. `files` is what the sentence must still
 * carry when it is finally sent.
 */
interface Interruption {
  when: string
  held?: boolean
  files?: object[]
  /** What is said, up to the moment in which the page hides. */
  say(phone: Caller, cloud: Cloud): Promise<unknown>
}

test.for<Interruption>([
  { when: 'while a sentence is spoken', say: beginTalking },
  {
    when: 'while the file of a sentence is uploaded',
    files: [{ name: 'plan.txt' }],
    say: speakWithFile,
  },
  { when: 'while the key is held', held: true, say: press },
  {
    when: 'as the key was let go without a line',
    held: true,
    async say(phone, cloud) {
      // New connections are refused before the present one is dropped. The other way round, the
      // app could reconnect in between.
      cloud.faults.refuse(Number.POSITIVE_INFINITY)
      cloud.faults.drop()
      await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
      await press(phone)
      // Three seconds later it would wait for the line by itself.
      await phone.page.evaluate(() => {
        // Hides the page within the very event that lets the key go. A separate call from the test
        // would leave a gap in which the app could move on.
        addEventListener('pointerup', () => {
          Object.defineProperty(document, 'hidden', { value: true, configurable: true })
          document.dispatchEvent(new Event('visibilitychange'))
        })
      })
      await phone.page.mouse.up()
    },
  },
])(
  'what is said in a call that ends $when stays, and leaves at a tap',
  async ({ held, files, say }, { device, cloud }) => {
    cloud.script(() => {})
    cloud.hear('the whole story')
    const phone = await caller(device, { storage: { ew_call_pickup: held ? 'ptt' : 'live' } })
    const { page } = phone
    await phone.startCall()
    await say(phone, cloud)
    await setHidden(phone, true)
    await phone.expectIdle()
    // Releases the key in the case that still holds it, and does nothing in the others. Coming
    // after the call has ended, it must not send the recording.
    await page.mouse.up()
    const retry = page.getByRole('button', { name: 'Not sent · tap to resend' })
    await retry.waitFor()
    // Exactly one recording has been written to disk. One that was merely kept in memory would not
    // be counted.
    await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)
    await setHidden(phone, false)
    cloud.faults.reset()
    await phone.connected()
    // The line is back and the page visible, yet nothing has been completed. Sending is left to
    // the user's tap.
    expect(cloud.journal.frames('audio_end')).toEqual([])
    await retry.click()
    await phone.bubble('the whole story').waitFor()
    // A case without files expects the field to be missing altogether. With files, one entry has
    // to match by name, whatever else it carries.
    expect(cloud.journal.frames('audio_start').at(-1)?.files).toEqual(files && [expect.objectContaining(files[0])])
  },
)

test('the tap on a held sentence waits for its photo', async ({ device, cloud }) => {
  const phone = await caller(device, { storage: { ew_call_pickup: 'ptt' } })
  await phone.startCall()
  await pick(phone, picture('plant.png'))
  const arrive = cloud.faults.http('/upload', { hang: true })
  await press(phone)
  await phone.page.mouse.up()
  await phone.page.locator('#log').getByRole('progressbar').waitFor()
  await setHidden(phone, true)
  await phone.expectIdle()
  await setHidden(phone, false)
  // Tapped while the upload is still hanging. The frame that follows must name the photo, so it
  // cannot have left before the upload arrived.
  await phone.page.getByRole('button', { name: 'Not sent · tap to resend' }).click()
  arrive()
  expect(await cloud.until('audio_start')).toMatchObject({ files: [{ name: 'plant.png' }] })
})

test('what a dying line took of a call outlives the page', async ({ device, cloud, expectedErrors }) => {
  expectedErrors.push(/voice_send_/)
  cloud.script(() => {})
  const phone = await caller(device)
  await phone.startCall()
  const cut = cloud.faults.halfOpen()
  await phone.mic.speak()
  // The reload discards all that the page has in memory, so the sentence must have reached the
  // disk first.
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)
  await phone.reload()
  cut()
  await phone.connected()
  await phone.open('assistant')
  await phone.page.getByRole('button', { name: 'Not sent · tap to resend' }).click()
  await cloud.until('audio_end')
})

test('a phone call takes the finger off the key, and not the words', async ({ device, cloud }) => {
  cloud.script(() => {})
  cloud.hear('the whole story')
  const phone = await caller(device, { storage: { ew_call_pickup: 'ptt' } })
  await phone.startCall()
  // The mouse cannot produce a cancelled touch, so the touch is sent over the DevTools protocol,
  // which needs a Chromium browser.
  const protocol = await phone.context.newCDPSession(phone.page)
  const { x = 0, y = 0 } = (await phone.page.locator('#pttbar').boundingBox()) ?? {}
  // Twenty pixels in from the corner, so that the touch lands on the bar and not on its edge.
  await protocol.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x: x + 20, y: y + 20 }] })
  await expect.poll(phone.mic.open).toBe(1)
  await phone.mic.speak()
  await protocol.send('Input.dispatchTouchEvent', { type: 'touchCancel', touchPoints: [] })
  const retry = phone.page.getByRole('button', { name: 'Not sent · tap to resend' })
  await retry.waitFor()
  // Nothing has gone out yet and the call goes on. The words are kept behind the resend button
  // until the tap.
  expect([await phone.status(), cloud.journal.frames('audio_start')]).toEqual(['In call · mic on only while held', []])
  await retry.click()
  await phone.bubble('the whole story').waitFor()
})

test('a hang-up drops what waits for its file, and that returns to the tray', async ({ device, cloud }) => {
  const phone = await caller(device)
  await phone.startCall()
  // Listens before the hang-up, as the event could otherwise pass unseen. It shows that the upload
  // was really broken off and not just ignored.
  const brokenOff = phone.page.waitForEvent('requestfailed', (request) => request.url().includes('/upload?'))
  await speakWithFile(phone, cloud)
  await phone.button.click()
  await brokenOff
  expect([await phone.page.locator('#log .bubble').count(), await phone.page.locator('.attachcell').count()]).toEqual([
    0, 1,
  ])
  await phone.expectIdle()
  // Unlike a call that ends because the page hides, a hang-up keeps no recording: none is on disk,
  // and the service was never told of one.
  expect([await phone.call('voice', 'countOnDisk'), cloud.journal.frames('audio_start')]).toEqual([0, []])
})
