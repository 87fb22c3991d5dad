/** A well-formed frame for every name that the app acts on, with all that it may carry; and the ways to spoil one. */

import type { DownName } from '@/wire/types'

type Sample = { type: DownName } & Record<string, unknown>

const brain = 'assistant'
const ts = 1_700_000_000_000
const turn = { brain, turn: 1, replyTo: 'c1' }
const receipt = { brain, cmid: 'c1', at: ts }
const media = { url: '/relay-files/1/a.png', name: 'a.png', mime: 'image/png' }
const usage = { brain, model: 'm9', ctx: 1, max: 2 }

const agent = {
  agentId: 'atlas',
  name: 'Atlas',
  agentKind: 'claude',
  instanceId: 'i1',
  online: true,
  cwd: '/code/site',
  perm: 'plan',
  permTier: 'read',
  busy: true,
  activity: 'Reading',
  task: 'Read',
  startedAt: ts,
  statusAt: ts,
  selectedModel: 'm9',
  usage,
  quota: { kind: 'sub', account: { email: 'a@example.com' } },
  loginTrouble: { at: ts, kind: 'expired' },
  capabilities: { unavailable: ['usage'], effort: { supported: ['low'] }, model: { defaultModel: 'm9' } },
}

const ENTRIES = [
  { r: 'me', text: 'Hi', cmid: 'c1', edited: { text: 'Ho' }, quote: { seq: 1, ts, r: 'cc', text: 'Q', who: 'W' } },
  { r: 'cc', kind: 'text', text: 'Hi', rid: 'r1', agentKind: 'claude', thinking: { text: 'Hm' }, pushWhat: 'done' },
  { r: 'cc', t: '', work: { steps: [{ t: 'Read', a: 'a.ts' }, { x: 'So' }] }, receipts: [{ k: 'k', t: 'Done' }] },
  { r: 'cc', kind: 'image', text: 'Look', ...media },
  { r: 'cc', kind: 'file', ...media },
  { r: 'cc', kind: 'voice', text: 'Said', urls: [media.url], durSec: 1 },
]

let lastSeq = 10

export const SAMPLES: Sample[] = [
  { type: 'ready', uid: 'u1' },
  { type: 'resume', ep: 'e1', rs: 1, gap: false },
  { type: 'pong', ts },
  { type: 'catchup', rs: 1, replay: 1 },
  { type: 'error', where: 'tts', msg: 'no voice' },
  { type: 'input_ack', inputId: 'c1', dup: false },
  { type: 'stt', brain, text: 'Hi', voiceUrl: media.url, clientMessageId: 'c1' },
  { type: 'turn_queued', ...receipt, position: 1, why: 'rejected', reason: 'busy' },
  { type: 'turn_merged_into_running', ...receipt, n: 1, stage: 'handed' },
  { type: 'turn_input_read', ...receipt },
  { type: 'turn_input_stopped', ...receipt },
  { type: 'turn_input_uncertain', ...receipt },
  { type: 'queue_op_result', ...receipt, op: 'now', ok: false, reason: 'busy', note: 'next' },
  { type: 'reply_start', ...turn },
  { type: 'task_log', agentId: brain, kind: 'thinking', text: 'Hm', turn: 1 },
  { type: 'doing', ...turn, text: 'Reading', agent: 'atlas', act: 'reading' },
  { type: 'cctext', ...turn, text: 'Hi' },
  { type: 'file', ...turn, ...media },
  { type: 'voice', brain, text: 'Hi', url: media.url },
  { type: 'voice_chunk', ...turn, seq: 1, text: 'Hi', url: media.url },
  { type: 'voice_pcm_begin', ...turn, seq: 1, text: 'Hi', rid: 'r1' },
  { type: 'voice_end', ...turn, text: 'Hi', rid: 'r1' },
  { type: 'reply_end', ...turn },
  {
    type: 'agent_status',
    agentId: 'atlas',
    busy: true,
    activity: 'Reading',
    task: 'Read',
    startedAt: ts,
    statusAt: ts,
  },
  { type: 'agent_done', agentId: 'atlas', chat: true, cancelled: true },
  { type: 'agent_rejected', missing: ['resume'] },
  { type: 'set_computer_agent_result', action: 'add', ok: true, note: 'Added' },
  { type: 'set_computer_agent_result', action: 'add', ok: false, error: 'Full' },
  {
    type: 'set_computer_agent_result',
    action: 'setperm',
    ok: true,
    computerId: 'studio',
    agentKind: 'claude',
    instanceId: 'i1',
  },
  { type: 'brain_settings', brain, voice: 'v', model: 'm9', level: 'low' },
  { type: 'slash_commands', agentId: 'atlas', items: [{ name: 'help' }], source: 'agent', loading: false },
  { type: 'brain_switched', brain, name: 'UVRA' },
  { type: 'usage', ...usage },
  {
    type: 'dashboard',
    ts,
    master: { id: brain, online: true },
    activeAssistant: brain,
    assistantBrain: { agentId: 'atlas', name: 'Atlas' },
    computers: [{ computerId: 'studio', name: 'Studio', online: true, connectorVersion: '1', agents: [agent] }],
    contacts: [{ id: brain, name: 'UVRA' }],
    localAgent: { online: true, name: 'Studio' },
    speechLang: 'en',
    vapidPublicKey: 'key',
    quota: { kind: 'own', uni: { scope: 'account' } },
    usage,
  },
  { type: 'dashboard', agents: [{ agentId: 'atlas', name: 'Atlas', computerId: 'studio', computerName: 'Studio' }] },
  { type: 'session_reset', brain, ok: true, clientMessageId: 'c1', resetEpoch: 1 },
  { type: 'clear_brain', brain, resetEpoch: 1 },
  { type: 'history_removed', brain, removed: [{ brain, seq: 1, ts }] },
  { type: 'history', brain, entries: [{ seq: 1, ts, r: 'cc', text: 'Hi' }], floor: 'f', resetEpochs: { [brain]: 1 } },
  ...ENTRIES.map(
    (entry): Sample => ({
      type: 'history',
      brain,
      reconcile: true,
      entries: [numbered({ ts, brain, ...entry })],
    }),
  ),
]

/** Every copy takes a number of its own, or the first would hide all the others. */
function numbered(entry: object): object {
  return Object.defineProperty(entry, 'seq', { enumerable: true, get: () => ++lastSeq })
}

/** The last one cannot even be turned into a text. */
const JUNK: unknown[] = [7, null, true, 'constructor', ['assistant'], {}, { toString: 7 }]

/** Every copy of `value` in which one thing, at any depth, is junk. */
export function spoilt(value: unknown): unknown[] {
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, inner]) =>
    [...JUNK, ...spoilt(inner)].map((junk) =>
      Array.isArray(value) ? value.with(Number(key), junk) : { ...value, [key]: junk },
    ),
  )
}
