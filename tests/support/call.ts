/** The words in which a journey speaks of a call. */

import type { DeviceOptions } from './device'
import { type Device, expect } from './journey'
import { plugMicrophone } from './microphone'

export type Caller = Awaited<ReturnType<typeof caller>>

/** A device with a microphone, in the assistant's chat, its composer in voice mode. */
export async function caller(open: (options: DeviceOptions) => Promise<Device>, options: DeviceOptions = {}) {
  const device = await open({ input: 'voice', ...options })
  const { page } = device
  const mic = await plugMicrophone(device)
  await device.open('assistant')
  const button = page.locator('#talkbar')
  const label = () => button.getAttribute('aria-label')

  return {
    ...device,
    mic,
    button,
    label,
    async startCall() {
      await button.click()
      await page.locator('#talkbar.live').waitFor()
    },
    /** No call, no start, and nothing on screen or underneath that still listens. */
    async expectIdle() {
      await expect.poll(label).toBe('Start call')
      await expect.poll(mic.open).toBe(0)
      expect(await page.locator('#talkbar:is(.live, .rec, .holding), .wave.on, #avatar.listening').count()).toBe(0)
    },
  }
}
