/**
 * A microphone that speaks when a journey says so. It stands in for `getUserMedia` with a stream out of an audio
 * graph, which every engine has, and everything behind that call is the app's own.
 */

import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'

interface PageMicrophone {
  speak(times: number): Promise<void>
  hum(hz: number, seconds: number): Promise<void>
  live(): MediaStreamTrack[]
  unplug(): void
  interrupt(): void
  mute(on: boolean): void
  /** The name of the error that every request fails with, or the empty text. */
  failure: string
  /** The requests that wait for the user's answer, while the browser asks. */
  waiting?: (() => void)[]
  /** When the last sentence began, by the wall clock. */
  spokeAt: number
  devices: string[]
  /** The chosen device of every request, empty for the default. */
  asked: string[]
}

declare global {
  var microphone: PageMicrophone
}

/** One synthetic sentence of two and a half seconds. */
export const SPEECH_FILE = new URL('./speech.wav', import.meta.url)

/** For a page that Playwright does not drive. */
export const MICROPHONE_SCRIPT = `(${installMicrophone})("${readFileSync(SPEECH_FILE, 'base64')}")`

export type Microphone = Awaited<ReturnType<typeof plugMicrophone>>

/** Works on a page that is open already, and lasts through reloads. */
export async function plugMicrophone({ page }: { page: Page }) {
  await page.addInitScript(MICROPHONE_SCRIPT)
  await page.evaluate(MICROPHONE_SCRIPT)
  return {
    /** Says the sentence, `times` in a row, and resolves when it is over. */
    speak: (times = 1) => page.evaluate((times) => microphone.speak(times), times),
    /** Holds one tone until a recording by the hold key has taken in that much of it, however slow the machine. */
    hum: (hz: number, seconds: number) => page.evaluate((tone) => microphone.hum(...tone), [hz, seconds] as const),
    /** How many streams the page holds open. */
    open: () => page.evaluate(() => microphone.live().length),
    /** The device goes away under the streams that are open. The next request gets another. */
    unplug: () => page.evaluate(() => microphone.unplug()),
    /** The system takes the sound for a phone call. An iPhone leaves the streams open, but halts whatever hears them. */
    interrupt: () => page.evaluate(() => microphone.interrupt()),
    /** Its mute key: from now on it puts out silence, and says so. */
    mute: (on = true) => page.evaluate((on) => microphone.mute(on), on),
    /** From now on a request fails with an error of this name; the empty text ends that. */
    failWith: (failure: string) => page.evaluate((failure) => void Object.assign(microphone, { failure }), failure),
    /** From now on a request waits, as it does while the browser asks for permission. */
    askFirst: () => page.evaluate(() => void Object.assign(microphone, { waiting: [] })),
    /** Lets the waiting requests have their streams, and tells how many there were. */
    grant: () => page.evaluate(() => microphone.waiting?.splice(0).map((go) => go()).length),
    asked: () => page.evaluate(() => microphone.asked),
  }
}

/** Runs in the page. */
function installMicrophone(wavInBase64: string): void {
  if (!navigator.mediaDevices) return
  const tracks: MediaStreamTrack[] = []
  let room: { ctx: AudioContext; air: GainNode; speech: Promise<AudioBuffer> } | undefined
  const listeners = new Set<AudioContext>()
  let muted = false
  let recordedSec = 0

  const { createMediaStreamSource } = AudioContext.prototype
  AudioContext.prototype.createMediaStreamSource = function (stream) {
    listeners.add(this)
    return createMediaStreamSource.call(this, stream)
  }

  const { createScriptProcessor } = BaseAudioContext.prototype
  BaseAudioContext.prototype.createScriptProcessor = function (...sizes) {
    const tap = createScriptProcessor.apply(this, sizes)
    tap.addEventListener('audioprocess', ({ inputBuffer }) => {
      recordedSec += inputBuffer.getChannelData(0).filter(Boolean).length / inputBuffer.sampleRate
    })
    return tap
  }

  function enterRoom() {
    const ctx = room?.ctx ?? new AudioContext()
    const wav = () => Uint8Array.from(atob(wavInBase64), (char) => char.charCodeAt(0)).buffer
    room ??= { ctx, air: new GainNode(ctx), speech: ctx.decodeAudioData(wav()) }
    void ctx.resume()
    return room
  }

  globalThis.microphone = {
    failure: '',
    devices: ['built-in'],
    asked: [],
    spokeAt: 0,
    live: () => tracks.filter(({ readyState }) => readyState === 'live'),
    async speak(times) {
      const { ctx, air, speech } = enterRoom()
      const buffer = await speech
      const voice = new AudioBufferSourceNode(ctx, { buffer, loop: true })
      voice.connect(air)
      voice.start(0, 0, times * buffer.duration)
      microphone.spokeAt = Date.now()
      await new Promise((over) => voice.addEventListener('ended', over))
    },
    async hum(hz, seconds) {
      const { ctx, air } = enterRoom()
      const buffer = ctx.createBuffer(1, ctx.sampleRate, ctx.sampleRate)
      buffer.copyToChannel(
        new Float32Array(buffer.length).map((_, at) => 0.3 * Math.sin((2 * Math.PI * hz * at) / ctx.sampleRate)),
        0,
      )
      const voice = new AudioBufferSourceNode(ctx, { buffer, loop: true })
      voice.connect(air)
      voice.start()
      for (recordedSec = 0; recordedSec < seconds; ) await new Promise((later) => setTimeout(later, 50))
      voice.stop()
      // A graph that runs costs a thread of its own.
      await ctx.suspend()
    },
    mute(on) {
      muted = on
      enterRoom().air.gain.value = on ? 0 : 1
      for (const track of microphone.live()) track.dispatchEvent(new Event(on ? 'mute' : 'unmute'))
    },
    unplug() {
      for (const track of microphone.live()) {
        track.stop()
        track.dispatchEvent(new Event('ended'))
      }
    },
    interrupt() {
      for (const track of microphone.live()) {
        Object.defineProperty(track, 'muted', { value: true })
        track.dispatchEvent(new Event('mute'))
      }
      for (const context of listeners) {
        Object.defineProperty(context, 'state', { value: 'interrupted' })
        context.resume = () => Promise.reject(new DOMException('', 'InvalidStateError'))
        context.dispatchEvent(new Event('statechange'))
      }
      listeners.clear()
    },
  }

  Object.assign(MediaDevices.prototype, {
    enumerateDevices: async () => microphone.devices.map((id) => ({ kind: 'audioinput', deviceId: id, label: id })),
    async getUserMedia({ audio }: { audio: { deviceId?: { exact: string } } }) {
      const chosen = audio.deviceId?.exact ?? ''
      microphone.asked.push(chosen)
      if (microphone.waiting) await new Promise<void>((go) => microphone.waiting?.push(go))
      if (microphone.failure) throw new DOMException('The microphone says no', microphone.failure)
      if (chosen && !microphone.devices.includes(chosen)) throw new DOMException('', 'OverconstrainedError')
      const { ctx, air } = enterRoom()
      const plug = ctx.createMediaStreamDestination()
      air.connect(plug)
      for (const track of plug.stream.getTracks()) {
        Object.defineProperty(track, 'muted', { get: () => muted, configurable: true })
        tracks.push(track)
      }
      return plug.stream
    },
  })
}
