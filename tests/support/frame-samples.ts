/** A well-formed frame for every name that the app acts on, with all that it may carry; and the ways to spoil one. */

import type { DownName } from '@/wire/types'

/**
 * `type` must be one of the wire's names, so a misspelt one does not compile. The other fields are
 * `unknown`: they are not checked against the wire types, and an array of samples does not demand
 * one for each name.
 */
type Sample = { type: DownName } & Record<string, unknown>

/**
 * The junk holds this id inside a list. Used as an object key, `['assistant']` turns into the same
 * string, so a lookup that skips the type check would still find an entry.
 */
const brain = 'assistant'
const ts = 1_700_000_000_000
/**
 * `replyTo` is the `cmid` of the receipts below, so replies and receipts speak of one message,
 * 'c1'.
 */
const turn = { brain, turn: 1, replyTo: 'c1' }
const receipt = { brain, cmid: 'c1', at: ts }
const media = { url: '/relay-files/1/a.png', name: 'a.png', mime: 'image/png' }
/**
 * Spread into the `usage` frame, but held by reference in the agent and in the dashboard. A change
 * in place would show in both.
 */
const usage = {
  brain,
  model: 'm9',
  ctx: 1,
  max: 2,
  detail: { cats: [{ name: 'A', kind: 'used', tokens: 1 }], auto: 2 },
}
/**
 * `default`, `choice` and `actual` each name a level from `supported`, and `revision` agrees with
 * `effortRevision` in `depth`. Keep them in step when one changes.
 */
const effort = { supported: ['low', 'high'], default: 'low', choice: 'low', revision: 1, actual: 'low' }
const depth = { brain, level: 'low', reqId: 'q1', effortOk: true, effortRevision: 1, assistantEffort: effort }
const endpoints = [{ name: 'Docs', oauth: true, probe: { ok: false, detail: 'Down', hint: 'Wait' } }]
const skills = [{ name: 'review', description: 'Reviews', kind: 'skill', aliases: ['r'] }]
const atlas = { agentId: 'atlas', at: ts }
const mail = { ...atlas, messageId: 'm1', from: 'Atlas', to: 'Nova', threadId: 't1' }
/**
 * Its `reqId` 'd1' is the one that `stop_all_result` lists as stopped. `dispatch_live_sync`
 * therefore counts on a copy: `counted` changes the object it is given, and without the copy the
 * task in `stop_all_confirm` would lose 'd1' for a running number.
 */
const dispatch = { reqId: 'd1', task: 'Read', who: 'Atlas', at: ts, doing: 'Reading' }
const notice = { state: 'done', title: 'Read', text: 'All of it', source: 'Atlas', ts }

/**
 * Reaches the dashboard twice, directly and through its agent, so `spoilt` damages each place
 * separately while the other stays whole.
 */
const quota = {
  kind: 'sub',
  plan: 'max',
  ageMs: 1,
  account: { email: 'a@example.com' },
  fiveHour: { util: 90, resets: '2040-01-01T00:00:00Z' },
  limits: [{ kind: 'weekly', name: 'Week', pct: 90 }],
  uni: { scope: 'account', windows: [{ key: 'day', used: 1, cap: 2 }] },
}

/**
 * The running form. `agent_helpers_sync` spreads it first and then writes `state`, `endAt` and
 * `report`, so 'done' wins over 'running' there.
 */
const helper = {
  ...atlas,
  hid: 'h1',
  kind: 'team',
  name: 'Review',
  state: 'running',
  startAt: ts,
  phases: [{ i: 0, t: 'Read', n: 2, d: 1 }],
  lanes: [{ i: 0, l: 'One', p: 0, st: 'running', startAt: ts }],
}

/**
 * Travels only inside the dashboard's computer 'studio'. Its `agentKind` and `instanceId` are
 * those that the 'setperm' result names, so both samples point at the same agent.
 */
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
  quota,
  skills,
  lastMsg: { text: 'Hi', ts, role: 'cc' },
  loginTrouble: { at: ts, kind: 'expired' },
  capabilities: { unavailable: ['usage'], effort: { supported: ['low'] }, model: { defaultModel: 'm9' } },
}

/**
 * Not frames yet. The end of `SAMPLES` wraps each entry in a `history` frame of its own, adding
 * `ts`, `brain` and a counted `seq`. The entry is spread last, so a `ts` or `brain` written here
 * would win over the shared one.
 */
const ENTRIES = [
  { r: 'me', text: 'Hi', cmid: 'c1', edited: { text: 'Ho' }, quote: { seq: 1, ts, r: 'cc', text: 'Q', who: 'W' } },
  { r: 'cc', kind: 'text', text: 'Hi', rid: 'r1', agentKind: 'claude', thinking: { text: 'Hm' }, pushWhat: 'done' },
  { r: 'cc', t: '', work: { steps: [{ t: 'Read', a: 'a.ts' }, { x: 'So' }] }, receipts: [{ k: 'k', t: 'Done' }] },
  { r: 'cc', kind: 'image', text: 'Look', ...media },
  { r: 'cc', kind: 'file', ...media },
  { r: 'cc', kind: 'voice', text: 'Said', urls: [media.url], durSec: 1 },
]

/**
 * One counter for every counted field, whatever its name. The first number read is '11', above the
 * `seq` of 1 that other samples write by hand. Which sample gets which number depends on the order
 * of reading, so a test cannot expect a particular one.
 */
let lastNumber = 10

/**
 * A name stands here more than once where its frame comes in several shapes: `dashboard` with
 * computers or with a flat list of agents, `set_computer_agent_result` by action and outcome. The
 * counted samples are live: turning one into JSON twice gives two different numbers.
 */
export const SAMPLES: Sample[] = [
  { type: 'ready', uid: 'u1' },
  { type: 'resume', ep: 'e1', rs: 1, gap: false },
  { type: 'pong', ts },
  { type: 'catchup', rs: 1, replay: 1 },
  { type: 'error', where: 'tts', msg: 'no voice' },
  { type: 'input_ack', inputId: 'c1', dup: false },
  { type: 'stt', brain, text: 'Hi', voiceUrl: media.url, clientMessageId: 'c1' },
  { type: 'noinput', brain, reason: 'merged', clientMessageId: 'c1' },
  { type: 'voice_held', brain, clientMessageId: 'c1' },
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
  { type: 'voice_pcm_begin', ...turn, seq: 1, rate: 24_000, text: 'Hi', rid: 'r1' },
  { type: 'voice_pcm', brain, turn: 1, seq: 1, b64: 'AAAAAA==' },
  { type: 'voice_pcm_end', brain, turn: 1, seq: 1, text: 'Hi', url: media.url, durSec: 1 },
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
  counted('seq', { type: 'agent_tool_event', ...atlas, label: 'Edit', toolName: 'Edit', toolInput: { path: 'a.ts' } }),
  counted('seq', { type: 'task_log', ...atlas, kind: 'narration', text: 'So' }),
  counted('seq', { type: 'narration_delta', ...atlas, text: 'So', done: false }),
  { type: 'agent_helper', ...helper },
  { type: 'agent_helpers_sync', at: ts, items: [{ ...helper, state: 'done', endAt: ts, report: 'Fine' }] },
  { type: 'helper_stop_result', ...atlas, hid: 'h1', status: 'rejected', reason: 'offline' },
  { type: 'agent_bg_done', ...atlas, status: 'completed', description: 'Read', summary: 'Fine' },
  { type: 'diff_result', ...atlas, reqId: 'q1', status: 'ok', items: [{ id: 'u1', st: 'ok', hunks: [{ os: 1 }] }] },
  counted('messageId', { type: 'agent_message', ...mail, subject: 'Hi', preview: 'Ho', kind: 'note' }),
  { type: 'agent_ack', ...mail, text: 'Read', ackKind: 'read' },
  counted('reqId', { type: 'dispatch_live', ...dispatch, state: 'running' }),
  { type: 'dispatch_live_sync', items: [counted('reqId', { ...dispatch })], complete: true },
  counted('confirmationId', { type: 'stop_all_confirm', tasks: [dispatch], createdAt: ts, expiresAt: 2 * ts }),
  { type: 'stop_all_result', confirmationId: 's1', status: 'confirmed', stopped: ['d1'], notStopped: [] },
  { type: 'ultra_ask_human', reqId: 'q1', question: 'May I?', kind: 'handoff' },
  { type: 'ask_drop', reqId: 'q1' },
  { type: 'ask_sync', reqIds: ['q1'] },
  { type: 'notify', ...notice },
  { type: 'feed_init', items: [counted('ts', { ...notice })] },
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
  { type: 'set_computer_agent_result', action: 'login', ok: true, url: 'https://a.example/', userCode: 'A1' },
  { type: 'connector_update_status', computerId: 'studio', state: 'failed', version: '2', reason: 'busy' },
  { type: 'brain_settings', ...depth, voice: 'v', model: 'm9', backend: { slots: { 'claude-sub': { set: true } } } },
  { type: 'mode', ...depth },
  { type: 'models', agentId: 'atlas', reqId: 'q1', status: 'ok', items: [{ id: 'm9', name: 'M9', current: true }] },
  { type: 'set_model_result', brain, modelId: 'm9', ok: false, reason: 'agent_rejected', message: 'No' },
  { type: 'commands', items: [{ name: 'help', kind: 'command', description: 'Helps' }] },
  { type: 'mcp_endpoints', ok: true, endpoints },
  { type: 'brain_added', brain: { id: 'b1', name: 'Bea' } },
  { type: 'brain_config', brain: 'b1', config: { name: 'Bea', isLocal: true, cwd: '/code' } },
  { type: 'agents_discovered', agents: [{ id: 'b2', name: 'Bo', support: 'native' }] },
  { type: 'reconcile_complete', brain, clientMessageId: 'c1' },
  {
    type: 'slash_commands',
    agentId: 'atlas',
    items: [{ cmd: '/help', desc: 'Helps' }],
    source: 'agent',
    loading: false,
  },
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
    quota,
    assistantEffort: effort,
    mcpEndpoints: endpoints,
    speakOff: [brain],
    voiceByBrain: { [brain]: 'v' },
    byoProviders: [{ id: 'p1', label: 'P', models: [{ id: 'm9', label: 'M9' }] }],
    byoKey: { set: true, mask: '…1', provider: 'p1', saved: ['p1'] },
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
      entries: [counted('seq', { ts, brain, ...entry })],
    }),
  ),
]

/** Every copy takes a number of its own, or the first would hide all the others. */
function counted<Whole extends object>(field: string, whole: Whole): Whole {
  // Changes `whole` itself and replaces a field that is already there, such as the `ts` of a
  // notice. The getter must be enumerable, or spreading, `Object.entries` and `JSON.stringify`
  // would pass over it. Each read moves the counter on, while a spread reads once and keeps the
  // result as a plain value: two copies made in a row hold '11' and '12'. The number is a string,
  // and with no setter an assignment to the field throws.
  return Object.defineProperty(whole, field, { enumerable: true, get: () => `${++lastNumber}` })
}

/** The first leaves the field out. The last cannot even be turned into a text. */
const JUNK: unknown[] = [undefined, 7, null, true, 'constructor', ['assistant'], {}, { toString: 7 }]

/** Every copy of `value` in which one thing, at any depth, is missing or junk. */
export function spoilt(value: unknown): unknown[] {
  // Plain values have nothing inside to spoil, and `typeof null` is 'object', so null needs its
  // own test or `Object.entries` would throw. Otherwise each key yields eight copies, one per
  // piece of junk, plus one for each way to spoil what it holds. `{ type: 'ask_sync', reqIds:
  // ['q1'] }` gives 8 for `type`, 8 for `reqIds` and 8 for the id in the list: 24. `value` stays
  // as it was, but the copies share their untouched branches with it, so they must not be changed
  // in place.
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, inner]) =>
    [...JUNK, ...spoilt(inner)].map((junk) =>
      Array.isArray(value) ? value.with(Number(key), junk) : { ...value, [key]: junk },
    ),
  )
}
