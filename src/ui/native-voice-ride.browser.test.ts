import { expect, test, vi } from 'vitest'
import { h } from './dom'
import { createNativeVoiceRide } from './native-voice-ride'

const files = [{ path: 'p', name: 'a.png', mime: 'image/png' }]

function inCall(accepted = true) {
  const fates: string[] = []
  const call = { generation: 1 }
  const tray = h('div')
  const plugin = { voiceRideReply: vi.fn(async () => ({ accepted })), updateCall: vi.fn(async (_: unknown) => {}) }
  const leg = createNativeVoiceRide({
    plugin: () => plugin,
    owns: () => true,
    generation: () => call.generation,
    tray,
    staged: () => false,
    begin: () => ({
      ready: Promise.resolve({ files }),
      files: [],
      stale: false,
      committed: false,
      settle: () => fates.push('sent'),
      restoreAll: () => fates.push('back'),
    }),
  })
  return { leg, plugin, fates, tray, call }
}

test.each([
  [true, { sent: true, reason: 'reply' }, 'sent'],
  [true, { sent: true, reason: 'timeout' }, 'back'],
  [true, { sent: false, reason: 'reply' }, 'back'],
  [false, { sent: true, reason: 'reply' }, 'back'],
])('a reply that is accepted (%s) and ends as %o: the files are %s', async (accepted, end, fate) => {
  const { leg, plugin, fates } = inCall(accepted)
  await leg.onRequest({ reqId: '', brain: 'assistant' })
  await leg.onRequest({ reqId: 'r', brain: 'assistant' })
  leg.onConsumed({ reqId: 'r', ...end })
  expect([plugin.voiceRideReply.mock.calls, fates, leg.pending()]).toEqual([[[{ reqId: 'r', files }]], [fate], 0])
})

test('the number of files is told once per call, and again when the telling failed', async () => {
  const { leg, plugin, tray, call } = inCall()
  tray.append(h('div', { class: 'attachcell' }))
  await expect.poll(() => plugin.updateCall.mock.calls).toEqual([[{ rideCount: 1 }]])
  await leg.syncCount()
  call.generation++
  plugin.updateCall.mockRejectedValueOnce(new Error('busy'))
  for (const _ of [1, 2, 3]) await leg.syncCount()
  expect(plugin.updateCall).toHaveBeenCalledTimes(3)
})
