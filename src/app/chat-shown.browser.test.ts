import { expect, test, vi } from 'vitest'
import { noteUserSpoke } from '@/net/resume'
import { setRunning } from './call-state'
import { onChatShown, voiceQuiet } from './chat-shown'

async function goTo(screen: string): Promise<void> {
  document.body.dataset.screen = screen
  await vi.advanceTimersByTimeAsync(1)
}

test('behind the list replies are quiet until the user speaks or calls; coming back runs every hook once', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  const shown = vi.fn()
  onChatShown(() => {
    throw new Error('a broken hook')
  })
  onChatShown(shown)

  await goTo('list')
  expect(voiceQuiet()).toBe(true)
  setRunning(true)
  expect(voiceQuiet()).toBe(false)
  setRunning(false)
  noteUserSpoke()
  await goTo('list')
  expect(voiceQuiet()).toBe(false)

  await goTo('chat')
  await goTo('chat')
  expect(shown).toHaveBeenCalledOnce()
  await goTo('list')
  expect(voiceQuiet()).toBe(true)
})
