import { expect, test, vi } from 'vitest'
import { noteUserSpoke } from '@/net/resume'
import { initChatShown, onChatShown, voiceQuiet } from './chat-shown'

async function goTo(screen: string): Promise<void> {
  document.body.dataset.screen = screen
  await vi.advanceTimersByTimeAsync(1)
}

test('behind the list replies are quiet until the user speaks or calls; coming back runs every hook once', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  let calling = false
  const shown = vi.fn()
  initChatShown({ callUnderWay: () => calling })
  onChatShown(() => {
    throw new Error('a broken hook')
  })
  onChatShown(shown)

  await goTo('list')
  expect(voiceQuiet()).toBe(true)
  calling = true
  expect(voiceQuiet()).toBe(false)
  calling = false
  noteUserSpoke()
  await goTo('list')
  expect(voiceQuiet()).toBe(false)

  await goTo('chat')
  await goTo('chat')
  expect(shown).toHaveBeenCalledOnce()
  await goTo('list')
  expect(voiceQuiet()).toBe(true)
})
