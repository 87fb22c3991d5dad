import { beforeEach, expect, test, vi } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import type { AgentStatus } from '@/util/busy-truth'
import { frame, log, NOW, pass, textsOf, wipe, world } from '../../tests/support/agent-page'
import {
  initAgentLiveSay,
  liveSayDone,
  liveSayLanded,
  liveSayReply,
  noteLiveDelta,
  syncAgentLiveSay,
} from './agent-live-say'
import { initAgentWorkLine, noteAgentDone, noteAgentLog, noteAgentTool, syncAgentWorkLine } from './agent-work-line'
import { scrollBottom } from './bubble'
import { h } from './dom'
import { renderMarkdown } from './mdrender'

const atlas = { agentId: 'atlas', at: NOW }
let status: AgentStatus
initAgentWorkLine({ live: () => status })
initAgentLiveSay({ live: () => status })

beforeEach(() => {
  status = { busy: true, activity: '', task: '', startedAt: NOW - 59_000, lastAt: 0, cloudAt: 0 }
})

/** Capitalised words are tools, the others log lines and the turn's end. */
function happen(words: string): void {
  for (const word of words.split(' ').filter(Boolean)) {
    if (word === 'done') noteAgentDone(frame('agent_done', atlas))
    else if (/^[A-Z]/.test(word)) noteAgentTool(frame('agent_tool_event', { ...atlas, toolName: word }))
    else noteAgentLog(frame('task_log', { ...atlas, kind: word }))
  }
  syncAgentWorkLine()
}

/** "¶" seals. */
function write(...pieces: string[]): void {
  for (const text of pieces) noteLiveDelta(frame('narration_delta', { ...atlas, text, done: text === '¶' }))
  vi.advanceTimersByTime(120)
}

test.each([
  ['Read Bash output Bash', '', 'Running command #2'],
  ['Bash narration', 'Running ls', 'Thinking…'],
  ['Bash done', '', 'Thinking…'],
  ['', 'Editing a.ts', 'Editing files (1)'],
  ['', 'Using pdf', 'Thinking…'],
])('after "%s", with the label "%s", the line says "%s"', (rows, activity, sentence) => {
  status.activity = activity
  happen(rows)
  expect(textsOf('.awl-tx')).toEqual([sentence])
})

test('the line counts by itself, has no clock without a start, and yields to compacting', async () => {
  happen('Bash')
  await pass(1000)
  expect(textsOf('.awl-t')).toEqual(['1m 0s'])
  status.startedAt = 0
  await pass(1000)
  expect(textsOf('.awl-nt')).toEqual(['Running a command'])
  world.atlas.compacting = 1
  await pass(1000)
  expect(textsOf('.awl')).toEqual([])
})

test('the next person’s agent is not described by the last one’s steps', () => {
  happen('Bash')
  write('secret')
  wipe()
  expect(textsOf('.awl-tx, .als')).toEqual(['Thinking…'])
})

test('letter by letter, narration looks as its text would when drawn at once', () => {
  const text =
    'A **bold** `x` start\nand *more*\n\n- one\n- two\n\n1. a\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n```ts\nrun()\n```\nEnd'
  for (let length = 1; length <= text.length; length++) {
    write(text.charAt(length - 1))
    const atOnce = h('div')
    renderMarkdown(text.slice(0, length), atOnce)
    expect(document.querySelector('.als-p')?.innerHTML).toBe(atOnce.innerHTML)
  }
})

test('narration leaves its finished blocks alone, and a seal begins a new paragraph', () => {
  write('# Plan\n\n**Fir')
  const heading = document.querySelector('.als .md-h')
  write('st** <b>', '¶', 'Second')
  expect([textsOf('.als-p'), heading?.isConnected]).toEqual([['PlanFirst <b>', 'Second'], true])
})

test('the words wait while a key in them is pressed, and leave one alone that says "Copied"', () => {
  write('See `a.ts`.\n\n```sh\nnpm ci\n```\nThen')
  const keys = [...document.querySelectorAll('.als button')]
  keys[1]?.classList.add('ew-pressed')
  write(' more')
  expect(textsOf('.als .md-p')).toEqual(['See a.ts.', 'Then'])
  keys[1]?.classList.remove('ew-pressed')
  for (const key of keys) key.classList.add('md-copied')
  write(' and more')
  expect(textsOf('.als .md-p')).toEqual(['See a.ts.', 'Then more and more'])
  expect(keys.map((key) => key.isConnected)).toEqual([true, true])
})

test('words that pour in are painted a few times a second, and the last of them too', async () => {
  const looks = new Set<string>()
  for (let n = 0; n < 50; n++) {
    noteLiveDelta(frame('narration_delta', { ...atlas, text: 'x' }))
    vi.advanceTimersByTime(20)
    looks.add(textsOf('.als').join())
  }
  await pass(120)
  expect(textsOf('.als')).toEqual(['x'.repeat(50)])
  expect(looks.size).toBeLessThan(15)
})

test('narration is followed, but does not pull selected text away', ({ onTestFinished }) => {
  const message = h('p', null, 'Copy me')
  log.style.cssText = 'height: 200px; overflow: auto'
  log.prepend(message)
  onTestFinished(() => {
    message.remove()
    log.style.cssText = ''
  })
  getSelection()?.selectAllChildren(message)
  write('A line\n'.repeat(40))
  expect(log.scrollTop).toBe(0)

  scrollBottom()
  const bottom = log.scrollTop
  write('Another\n'.repeat(10))
  expect(log.scrollTop).toBeGreaterThan(bottom)
})

const landed = (ts: number) => liveSayLanded([{ r: 'cc', brain: 'agent:atlas', text: 'One thing first.', ts }])
const reply = (fields: Parameters<typeof liveSayReply>[1]) => liveSayReply('agent:atlas', fields)

test.each<[string, () => unknown, string[]]>([
  ['its message lands', () => landed(NOW), ['Two']],
  ['an older message with the same words lands', () => landed(NOW - 1), ['One thing', 'Two']],
  ['it is spoken', () => reply({ type: 'voice_chunk', text: 'One t' }), ['Two']],
  ['three letters are spoken', () => reply({ type: 'voice_chunk', text: 'One' }), ['One thing', 'Two']],
  ['the turn is answered in other words', () => reply({ text: 'Else', turn: 0 }), ['One thing']],
  ['the cloud puts in a warning', () => reply({ text: 'Else', turn: 0, tone: 'warn' }), ['One thing', 'Two']],
  ['nothing lands', () => pass(5020), ['Two']],
])('what stays of the narration when %s', async (_, event, left) => {
  write('One thing', '¶', 'Two', '¶')
  await event()
  expect(textsOf('.als-p')).toEqual(left)
})

test('words written in another thread show when it opens, and a stopped job’s are not continued', async () => {
  setActiveBrain('assistant')
  write('Stopped')
  liveSayDone(frame('agent_done', atlas))
  write('Next')
  expect(textsOf('.als')).toEqual([])
  setActiveBrain('agent:atlas')
  syncAgentLiveSay()
  await pass(20)
  expect(textsOf('.als-p')).toEqual(['Stopped', 'Next'])
})
