import { expect, test } from 'vitest'
import { createPlayer } from './player-queue'

function stage() {
  const heard: string[] = []
  const reply = (name: string, stuck = false) => ({
    stopped: false,
    play: () => void heard.push(name),
    isStuck: () => stuck,
    end: () => void heard.push(`${name} ended`),
  })
  return { player: createPlayer(), heard, reply }
}

test('replies take the sound in turn, each once, and a stopped one never', () => {
  const { player, heard, reply } = stage()
  const [a, b, c] = [reply('a'), reply('b'), reply('c')]
  for (const entry of [a, b, c, c]) player.request(entry)
  b.stopped = true
  player.done(c)
  expect([heard, player.waiting()]).toEqual([['a'], true])
  player.done(a)
  player.done(c)
  expect([heard, player.cur]).toEqual([['a', 'c'], null])
})

test('a reply that never closed keeps the sound for its own segments, and loses it to another turn', () => {
  const { player, heard, reply } = stage()
  const unclosed = reply('a', true)
  for (const entry of [unclosed, unclosed, reply('b')]) player.request(entry)
  expect(heard).toEqual(['a', 'a', 'a ended', 'b'])
})

test('an entry whose end throws still loses the sound', () => {
  const { player, heard, reply } = stage()
  const end = () => {
    throw new Error('cannot store')
  }
  for (const entry of [{ ...reply('a', true), end }, reply('b')]) player.request(entry)
  expect(heard).toEqual(['a', 'b'])
})

test('a replay that cannot start moves the queue on', async () => {
  const { player, heard, reply } = stage()
  const replay = player.replay(() => Promise.reject(new Error('cannot decode')))
  player.request(reply('live'))
  expect(heard).toEqual([])
  await expect(replay).rejects.toThrow()
  expect(heard).toEqual(['live'])
})
