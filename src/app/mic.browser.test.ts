import { beforeEach, expect, test, vi } from 'vitest'
import { h } from '@/ui/dom'
import { setRunning } from './call-state'
import { getMicStream, initCallMic, refreshMics } from './mic'

let devices: string[]
let asked: unknown[]
let micSel: HTMLSelectElement
let group: HTMLElement
const restartCall = vi.fn(async () => true)

beforeEach(() => {
  devices = ['laptop', 'headset']
  asked = []
  setRunning(false)
  vi.stubGlobal('navigator', {
    mediaDevices: {
      enumerateDevices: async () => devices.map((deviceId) => ({ kind: 'audioinput', deviceId, label: deviceId })),
      async getUserMedia({ audio }: { audio: { deviceId?: { exact: string } } }) {
        const id = audio.deviceId?.exact
        asked.push(id)
        if (id && !devices.includes(id)) throw new DOMException('', 'OverconstrainedError')
        return new MediaStream()
      },
    },
  })
  localStorage.setItem('tamsel_mic', 'headset')
  micSel = h('select')
  group = h('div', { class: 'grp' }, micSel)
  initCallMic({ micSel, nativeOwns: () => false, restartCall })
})

test.each([
  { when: 'it is there', listed: ['laptop', 'headset'], takes: 'headset', hidden: false },
  { when: 'the list has no ids yet', listed: [''], takes: 'headset', hidden: true },
  { when: 'it was unplugged', listed: ['laptop'], takes: undefined, hidden: true },
])('the chosen microphone when $when', async ({ listed, takes, hidden }) => {
  devices = listed
  await refreshMics()
  devices = ['laptop', 'headset']
  await getMicStream()
  expect([asked, group.hidden, localStorage.getItem('tamsel_mic')]).toEqual([[takes], hidden, 'headset'])
})

test('a stored microphone that is gone gives way to the default, for good', async () => {
  devices = ['laptop']
  await getMicStream()
  await getMicStream()
  expect([asked, localStorage.getItem('tamsel_mic')]).toEqual([['headset', undefined, undefined], null])
})

test.each([
  [true, 'laptop'],
  [false, 'headset'],
])('a change in a call whose restart gives %s ends on the %s', async (restarted, chosen) => {
  await refreshMics()
  setRunning(true)
  restartCall.mockResolvedValueOnce(restarted)
  micSel.value = 'laptop'
  micSel.dispatchEvent(new Event('change'))
  expect(micSel.disabled).toBe(true)
  await expect.poll(() => micSel.disabled).toBe(false)
  await getMicStream()
  expect([micSel.value, localStorage.getItem('tamsel_mic'), ...asked]).toEqual([chosen, chosen, chosen])
})
