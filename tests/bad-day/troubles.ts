/** All that goes wrong on a bad day. */

import { sleep } from '@/util/wait'
import type { Cloud, Device } from '../support/journey'
import type { Person, WithdrawalStep } from './person'

export type TroubleName = keyof typeof KINDS

export interface Scene {
  faults: Cloud['faults']
  person: Person
  device: Device
  forMs: number
  /** Where the next release lies built. */
  nextBuild: string
  /** One of its forms, by the seed. */
  oneOf<Form>(first: Form, ...others: Form[]): Form
}

type End = () => unknown
type Held = Parameters<Cloud['faults']['hold']>[0]

interface TroubleKind {
  /** 0 for what is over at once. */
  longestMs: number
  /** Whose line it takes away or stalls. When it ends, the clock runs for the catching up. */
  cutsOff?: 'one' | 'all'
  /** It takes its turn among the person's own acts. */
  inBrowser?: true
  reloads?: true
  unsettlesStorage?: true
  begin(scene: Scene): End | Promise<End>
}

const HOUR_MS = 3_600_000
const OVER: End = () => {}
/** Held together: on one line no input overtakes another. */
const INPUTS: Held = ['text', 'user_file', 'audio_start', 'bytes', 'audio_end', 'utterance_group_end', 'call_end']

const KINDS = {
  cut: {
    longestMs: 0,
    cutsOff: 'one',
    begin({ faults, device }) {
      faults.drop(device)
      return OVER
    },
  },
  refused: {
    longestMs: 12_000,
    cutsOff: 'one',
    begin({ faults, device }) {
      faults.drop(device)
      return faults.refuse(Infinity, device)
    },
  },
  'half-open': { longestMs: 30_000, cutsOff: 'one', begin: ({ faults, device }) => faults.halfOpen(device) },
  silent: { longestMs: 30_000, cutsOff: 'one', begin: ({ faults, device }) => faults.silent(device) },
  offline: {
    longestMs: 30_000,
    cutsOff: 'one',
    inBrowser: true,
    async begin({ device }) {
      await device.setOffline(true)
      return () => device.setOffline(false)
    },
  },

  /** It carries everything, and takes a multiple of the time that the words take to say. */
  'slow line': {
    longestMs: 30_000,
    cutsOff: 'one',
    begin: ({ faults, device, oneOf }) => faults.slowLine(oneOf(4000, 8000, 16_000), device),
  },

  'acknowledgements lost': {
    longestMs: 20_000,
    begin: ({ faults, device, oneOf }) => faults.lose(oneOf('input_ack', 'input_ack', 'reply_ack'), 3, device),
  },
  'reply_end lost': { longestMs: 20_000, begin: ({ faults, device }) => faults.lose('reply_end', 3, device) },
  repeated: {
    longestMs: 20_000,
    begin: ({ faults, device, oneOf }) => faults.repeat(oneOf('input_ack', 'reply_end', 'reply_ack'), 5, device),
  },
  held: {
    longestMs: 8000,
    cutsOff: 'one',
    begin({ faults, device, oneOf }) {
      const type = oneOf<Held>(
        INPUTS,
        'input_ack',
        'reply_end',
        'history',
        'turn_queued',
        'queue_op_result',
        'dashboard',
        'stt',
      )
      return faults.hold(type, undefined, device)
    },
  },
  'uploads cut': { longestMs: 12_000, begin: ({ faults }) => faults.media({ cut: true }) },

  restart: {
    longestMs: 0,
    cutsOff: 'all',
    begin({ faults }) {
      faults.restart()
      return OVER
    },
  },
  'resume slot forgotten': {
    longestMs: 0,
    cutsOff: 'one',
    begin({ faults, device }) {
      faults.drop(device)
      faults.gap(device)
      return OVER
    },
  },
  'clock off': { longestMs: 30_000, begin: ({ faults, oneOf }) => faults.clock(oneOf(HOUR_MS, -HOUR_MS)) },

  // This person switches to it at once. The other's worker finds it by itself.
  release: {
    longestMs: 0,
    cutsOff: 'one',
    inBrowser: true,
    reloads: true,
    async begin({ faults, person, nextBuild }) {
      faults.release(nextBuild)
      await person.update()
      return OVER
    },
  },
  'reload in a send': {
    longestMs: 0,
    cutsOff: 'one',
    inBrowser: true,
    reloads: true,
    async begin({ faults, person, device, oneOf }) {
      // Either the line has not arrived yet, or the page has not heard that it has.
      const letGo = faults.hold(oneOf<Held>(INPUTS, 'input_ack'), undefined, device)
      await person.say()
      await person.reload()
      return letGo
    },
  },
  /** What is typed waits for the line, or for a history that takes its time, until any step of that or after it. */
  'taken back': {
    longestMs: 0,
    cutsOff: 'one',
    inBrowser: true,
    async begin({ faults, person, device, oneOf }) {
      const isSlow = oneOf(false, true)
      const comeBack = isSlow ? faults.slowLine(300, device) : () => device.setOffline(false)
      await (isSlow ? faults.drop(device) : device.setOffline(true))
      const returnsAt = oneOf<WithdrawalStep | 'over'>('over', 'asked', 'asked', 'over', 'menu open')
      await person.withdraw(async (step) => {
        if (step === returnsAt) await comeBack()
      })
      return comeBack
    },
  },
  /** The button is pressed within a second of the network's return, for which a line has waited. */
  'call at the return': {
    longestMs: 0,
    cutsOff: 'one',
    inBrowser: true,
    async begin({ device, person, oneOf }) {
      await device.setOffline(true)
      await person.say()
      const pressAfterMs = oneOf(200, 1000, 1200, 1900)
      let back: Promise<void> | undefined
      await person.call(() => {
        back = sleep(1000).then(() => device.setOffline(false))
        return sleep(pressAfterMs)
      })
      await back
      return OVER
    },
  },
  frozen: {
    longestMs: 30_000,
    cutsOff: 'one',
    inBrowser: true,
    async begin({ faults, device, forMs, oneOf }) {
      // No timer fires and no frame is read. A browser that is being driven ignores the request for a true freeze.
      const debug = await device.context.newCDPSession(device.page)
      await debug.send('Debugger.enable')
      await debug.send('Debugger.pause')
      await sleep(forMs)
      if (oneOf(true, false)) faults.drop(device)
      await debug.detach()
      await device.page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
      return OVER
    },
  },
  'storage full': {
    longestMs: 20_000,
    inBrowser: true,
    unsettlesStorage: true,
    async begin({ device: { page } }) {
      await page.evaluate(fillStorage)
      return () => page.evaluate(dropBallast)
    },
  },
  'second tab': { longestMs: 20_000, inBrowser: true, unsettlesStorage: true, begin: ({ person }) => person.openTab() },
  'HTTP 401': refusingRequests(401),
  'HTTP 429': refusingRequests(429),
  'HTTP 503': refusingRequests(503),
} satisfies Record<string, TroubleKind>

export const TROUBLES: Record<TroubleName, TroubleKind> = KINDS

/** The app makes requests when it starts and when somebody reads back, so the person does both. */
function refusingRequests(status: number): TroubleKind {
  return {
    longestMs: 8000,
    inBrowser: true,
    reloads: true,
    async begin({ faults, person }) {
      const end = faults.http(/^\/(auth|me)\//, { status })
      await person.reload()
      await person.glanceBack()
      return end
    },
  }
}

/** Runs in the page. Leaves no room for a word. */
function fillStorage(): void {
  for (let size = 2 ** 19, piece = 0; size >= 1; piece++) {
    try {
      localStorage.setItem(`ballast ${piece}`, 'x'.repeat(size))
    } catch {
      size /= 2
    }
  }
}

/** Runs in the page. */
function dropBallast(): void {
  for (const key of Object.keys(localStorage)) if (key.startsWith('ballast')) localStorage.removeItem(key)
}
