/** A person's mouth and ears: the hold key, the call, and a note of all that came out of the loudspeaker. */

import { sleep } from '@/util/wait'
import { databasesOf } from '../support/account'
import type { Device } from '../support/journey'
import { plugMicrophone } from '../support/microphone'
import { recordOutput } from '../support/output-recorder'
import type { Diary } from './diary'
import { judgeMicrophone } from './judge'
import { isEmpty, PATIENCE_MS, patiently } from './patience'
import { tryPress } from './person'
import type { Who } from './plan'

export type Voice = Awaited<ReturnType<typeof findVoice>>

const HELD_SEC = 0.5
/** Long enough for a trouble to fall into it. */
const SENTENCE_MS = 1500
const TAP_AGAIN_MS = 1000

export async function findVoice(who: Who, device: Device, diary: Diary) {
  const { page } = device
  const mic = await plugMicrophone(device)
  const ear = await recordOutput(device)
  const heard: [level: number, ms: number][] = []
  const blocksAreHere = () => page.locator('html[data-blocks]').waitFor()

  async function checkMicrophone(when: string): Promise<void> {
    const look = async () => judgeMicrophone(`${who}, ${when}`, await mic.open(), diary.now())
    diary.findings.push(...(await patiently(look, isEmpty)))
  }

  return {
    heard,
    checkMicrophone,

    /** The space key talks while the composer is empty. */
    async hold(hz: number): Promise<void> {
      await blocksAreHere()
      await device.composer.focus()
      await page.keyboard.down('Space')
      await mic.hum(hz, HELD_SEC)
      await page.keyboard.up('Space')
      await checkMicrophone('after a held message')
    },

    /**
     * A real call with one sentence, which is handed in behind the detector: that would hear on a busy machine what it
     * likes. Such a sentence is not kept for later, so the person stays until it is through, and taps its red mark.
     */
    async call(hz: number, isThrough: () => boolean, cue?: () => Promise<void>): Promise<void> {
      const button = page.locator('#talkbar')
      await blocksAreHere()
      await page.click('#vtoggle')
      await cue?.()
      await button.click()
      await page.locator('#talkbar:not(.starting)').waitFor()
      await device.call('voice', 'beginSentence', hz)
      await sleep(SENTENCE_MS)
      await device.call('voice', 'endSentence')
      const tapIfRed = async () => {
        const mark = page.locator('#log .vbubble .vsendfail-btn:enabled').last()
        if (!isThrough() && (await mark.isVisible()) && (await tryPress(mark))) await sleep(TAP_AGAIN_MS)
      }
      await patiently(tapIfRed, isThrough, 2 * PATIENCE_MS)
      if (await page.isVisible('#talkbar.live')) await button.click()
      await checkMicrophone('after a call')
      await page.click('#vtoggle')
    },

    /** Before the page goes. No hand is faster than the disk, which takes a recording a moment after the outbox. */
    async takeLeave(): Promise<void> {
      async function notOnDisk(): Promise<unknown[]> {
        const { entries = [] } = JSON.parse((await device.stored('ew_outbox_v1')) ?? '{}')
        const disk = JSON.stringify(await databasesOf(device))
        return entries.filter(({ kind, cmid }: Record<string, string>) => kind === 'voice' && !disk.includes(`${cmid}`))
      }
      await patiently(notOnDisk, isEmpty)
      heard.push(...(await ear.heard()))
      await ear.forget()
    },
  }
}
