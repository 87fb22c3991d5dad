/*
 * Pins the exact frames that the wire builders produce from good, oversized and malformed input.
 * `builds` turns a table of argument lists and expected frames into cases, runs them through
 * `call`, and checks that the arguments were left unchanged. The plain builders share one test
 * driven by their field lists, while those with a rule of their own get tables. The clock is set
 * before each test, so a time filled in by a builder equals NOW.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import * as B from './builders'
import * as F from './fields'
import { ASK_SYNC_CAP, askDrop, askSync, askSyncIsComplete } from './fields-ask'
import { connectorAskCancel, connectorAskOnce } from './fields-ask-once'
import { dispatchLive, dispatchLiveSync, liveDoing } from './fields-dispatch'
import { inputAck } from './fields-input'
import { AGENT_ACTION } from './frames'

/**
 * `never[]` lets a function with any parameters be assigned here; the price is that it can only be
 * run through `call`.
 */
type Builder = (...args: never[]) => unknown
type Case = [args: unknown[], frame: unknown]

const NOW = 1_767_225_600_000

/** The other ends hand the builders values from the line, which no compiler has seen. */
const call = (build: Builder, ...args: unknown[]): unknown => Reflect.apply(build, undefined, args)
const x = (length: number) => 'x'.repeat(length)
const ids = (length: number) => Array.from({ length }, (_, i) => `r${i}`)

function builds(build: Builder, cases: Case[]): void {
  it.each(cases)(`${build.name}, case %#`, (args, frame) => {
    // Cloned before the call, since a builder that wrote to its input would otherwise be compared
    // with its own changes.
    const before = structuredClone(args)
    // Strict, so a key that holds undefined differs from one that is absent.
    expect(call(build, ...args)).toStrictEqual(frame)
    expect(args).toStrictEqual(before)
  })
}

// With no fake timers in use, this replaces the date only and leaves real timers running.
beforeEach(() => vi.setSystemTime(NOW))
afterEach(() => vi.useRealTimers())

describe('the plain builders', () => {
  it.each<[string, Builder, readonly string[]]>([
    ['agent_hello', B.agentHello, F.AGENT_HELLO_FIELDS],
    ['set_computer_agent_result', B.setComputerAgentResult, F.SET_COMPUTER_AGENT_RESULT_FIELDS],
    ['set_model_result', B.setModelResult, F.SET_MODEL_RESULT_FIELDS],
    ['connector_update_status', B.connectorUpdateStatus, F.CONNECTOR_UPDATE_STATUS_FIELDS],
    ['agent_name', B.agentName, F.AGENT_NAME_FIELDS],
    ['stop', B.stopPayload, F.STOP_FIELDS],
    ['task', B.task, F.TASK_FIELDS],
    ['agent_tool_event', B.agentToolEvent, F.AGENT_TOOL_EVENT_FIELDS],
    ['agent_bg_done', B.agentBgDone, F.AGENT_BG_DONE_FIELDS],
    ['agent_helper', B.agentHelper, F.AGENT_HELPER_FIELDS],
    ['helper_stop_result', B.helperStopResult, F.HELPER_STOP_RESULT_FIELDS],
    ['queue_op_result', B.queueOpResult, F.QUEUE_OP_RESULT_FIELDS],
    ['diff_result', B.diffResult, F.DIFF_RESULT_FIELDS],
    ['diff_fetch', B.diffFetchToConnector, F.DIFF_FETCH_CONN_FIELDS],
    ['helper_stop', B.helperStopToConnector, F.HELPER_STOP_CONN_FIELDS],
    ['task_queue', B.taskQueueStep, F.TASK_QUEUE_FIELDS],
    ['task_log', B.taskLog, F.TASK_LOG_FIELDS],
    ['narration_delta', B.narrationDelta, F.NARRATION_DELTA_FIELDS],
    ['agent_message', B.agentMessage, F.AGENT_MESSAGE_FIELDS],
    ['agent_ack', B.agentAck, F.AGENT_ACK_FIELDS],
  ])('%s keeps its listed fields and nothing else', (type, build, list) => {
    // Null shows that a listed field is kept because it is present, whatever it holds.
    const listed = Object.fromEntries(list.map((entry) => [F.stripOptional(entry), null]))
    // `listed` is spread after agentId and token, so the expected frame is right even for a list
    // that names one of them. The forged `type` comes last, so that it does reach the builder.
    const smuggled = { agentId: 'a', token: 'secret', ...listed, type: 'forged' }
    expect(call(build, smuggled)).toStrictEqual({ ...listed, type })
    for (const nothing of [undefined, null, 'text']) expect(call(build, nothing)).toStrictEqual({ type })
  })
})

describe('the builders with a rule', () => {
  const request = { type: 'set_computer_agent', computerId: 'c', agentKind: 'codex', action: 'login' }
  // The fields that pass depend on the action: 'add' keeps cwd and drops perm, 'recover' keeps
  // tombId and drops cwd. Of the override only the two ids count; undefined there leaves the
  // request's value standing, while null replaces it. ['add'] would turn into a valid key if it
  // were only looked up, hence the null for anything but a string.
  builds(B.setComputerAgentPayload, [
    [
      [{ action: 'add', cwd: '/w', name: 'N', perm: 'full' }],
      { type: request.type, action: 'add', cwd: '/w', name: 'N' },
    ],
    [[{ ...request, action: 'recover', tombId: 't', cwd: '/etc' }], { ...request, action: 'recover', tombId: 't' }],
    [[request, { computerId: 'd', agentKind: undefined, action: 'remove' }], { ...request, computerId: 'd' }],
    [[request, { agentKind: null }], { ...request, agentKind: null }],
    ...['reboot', 'constructor', '', 7, ['add']].map((action): Case => [[{ action }], null]),
    [[null], null],
  ])

  it('forwards every agent action', () => {
    // A refused action shows up as undefined, so one that the contract has and the whitelist lacks
    // fails here.
    expect(AGENT_ACTION.map((action) => B.setComputerAgentPayload({ action })?.action)).toEqual(AGENT_ACTION)
  })

  // Origins are matched exactly, and a missing one is written out as 'unknown', whereas a missing
  // taskId stays absent.
  builds(B.abortTask, [
    [[{ taskId: 't', origin: 'user', why: 'x' }], { type: 'abort', taskId: 't', origin: 'user' }],
    ...['USER', ['user'], undefined].map((origin): Case => [[{ origin }], { type: 'abort', origin: 'unknown' }]),
  ])

  const file = { name: 'a', mime: 'text/plain', dataB64: 'YQ==' }
  // Text of 8001 characters comes out as 8000. The empty array among the files becomes {}, because
  // it is an object with none of the kept keys, while null and 'x' pass as they are. Seven files
  // stay seven.
  builds(B.taskInput, [
    [[{ uuid: 'u', text: x(8001), brain: 'b' }], { type: 'task_input', uuid: 'u', text: x(8000) }],
    [[{ text: 5, files: 'none' }], { type: 'task_input', text: 5, files: 'none' }],
    [[{ files: [null, 'x', [], { ...file, path: '/p' }] }], { type: 'task_input', files: [null, 'x', {}, file] }],
    [[{ files: Array(7).fill(file) }], { type: 'task_input', files: Array(7).fill(file) }],
  ])

  // Any positive finite number counts as a time, even 5; the string '5' does not.
  builds(B.agentDone, [
    [[{ ok: false, reason: 'r', at: 5, stack: 's' }], { type: 'agent_done', ok: false, reason: 'r', at: 5 }],
    ...[undefined, 0, -1, '5', Infinity].map((at): Case => [[{ at }], { type: 'agent_done', at: NOW }]),
  ])

  // Unlike `agentDone`, this builder adds no time when `at` is missing.
  builds(B.agentHelpersSync, [
    [[{ items: 'x' }], { type: 'agent_helpers_sync', items: [] }],
    [[{ items: [{ hid: 'h' }], at: 5, more: 1 }], { type: 'agent_helpers_sync', items: [{ hid: 'h' }], at: 5 }],
  ])

  builds(B.replyAck, [
    [[['a']], { type: 'reply_ack', ids: ['a'] }],
    [['a'], { type: 'reply_ack', ids: [] }],
  ])

  // The two ids fail differently: a taskId that is no string becomes '', an empty attemptId is
  // left out.
  builds(B.taskAck, [
    [['t', 'a'], { type: 'task_ack', taskId: 't', attemptId: 'a' }],
    [[7, ''], { type: 'task_ack', taskId: '' }],
  ])

  // The input's `type` is dropped and none is set; the value of `executed` is not checked.
  builds(B.executionReceipt, [
    [[{ type: 'final', attemptId: 'a', executed: 'maybe' }], { attemptId: 'a', executed: 'maybe' }],
  ])

  // `dup` appears only when it is truthy, and then as true: 1 becomes true, false leaves no key.
  builds(inputAck, [
    [[7, 'assistant'], { type: 'input_ack', inputId: '7', brain: 'assistant' }],
    [['c', 'b', false], { type: 'input_ack', inputId: 'c', brain: 'b' }],
    [['c', 'b', 1], { type: 'input_ack', inputId: 'c', brain: 'b', dup: true }],
  ])
})

describe('questions', () => {
  const asked = { type: 'connector_ask_once', reqId: 'r', question: ' May I? ' }
  // Too long means refused, not cut: 120 and 1200 characters pass, 121 and 1201 give null. A blank
  // question is refused too, yet ' May I? ' keeps its outer spaces. A kind other than the exact
  // 'handoff' is only left out.
  builds(connectorAskOnce, [
    [[{ ...asked, kind: 'Handoff', cwd: '/w' }], asked],
    [[{ ...asked, kind: 'handoff' }], { ...asked, kind: 'handoff' }],
    [[{ reqId: x(120), question: x(1200) }], { ...asked, reqId: x(120), question: x(1200) }],
    ...[x(121), '', 7].map((reqId): Case => [[{ ...asked, reqId }], null]),
    ...[x(1201), ' \n', 7].map((question): Case => [[{ ...asked, question }], null]),
    [[], null],
  ])

  builds(connectorAskCancel, [
    [['r'], { type: 'connector_ask_cancel', reqId: 'r' }],
    [[x(121)], null],
  ])

  builds(askDrop, [
    [[{ type: 'forged', reqId: x(200), allow: true }], { type: 'ask_drop', reqId: x(200) }],
    ...[{ reqId: '' }, { reqId: ['r'] }, undefined].map((fields): Case => [[fields], null]),
  ])

  // Bad ids are removed before the list is cut. In the other order '' and 7 would use up two of
  // the 64 places.
  builds(askSync, [
    [[['', 7, ...ids(70)]], { type: 'ask_sync', reqIds: ids(64) }],
    [['r'], { type: 'ask_sync', reqIds: [] }],
  ])

  it('takes a full list of open questions for one that may have been cut', () => {
    // At the cap and at 70 the lists come out equally long, so the receiver cannot tell them apart
    // and must treat both as cut.
    const lists = [0, ASK_SYNC_CAP - 1, ASK_SYNC_CAP, 70].map((open) => askSync(ids(open)).reqIds)
    expect([...lists, 'r'].map(askSyncIsComplete)).toEqual([true, true, false, false, false])
  })
})

describe('dispatched tasks', () => {
  // The ellipsis comes on top of the 60 kept characters. { toString: 1 } makes String() throw, and
  // must still end as undefined.
  builds(liveDoing, [
    [['running', '\ufeff reading\n\t\u3000files '], 'reading files'],
    [['running', x(60)], x(60)],
    [['running', x(61)], `${x(60)}…`],
    [['running', 7], '7'],
    ...[' \n', null, { toString: 1 }].map((doing): Case => [['running', doing], undefined]),
  ])

  const item = { reqId: 'r', task: 'Tidy', who: 'Studio', at: 5 }
  // Only an exact 'running' keeps `doing`; 'RUNNING' is read as 'gone', and the text goes with it.
  builds(dispatchLive, [
    [
      [{ ...item, state: 'running', doing: ' a ', pct: 5 }],
      { type: 'dispatch_live', ...item, state: 'running', doing: 'a' },
    ],
    [[{ ...item, state: 'RUNNING', doing: 'a' }], { type: 'dispatch_live', ...item, state: 'gone' }],
    [[], { type: 'dispatch_live', task: '', at: NOW, state: 'gone' }],
  ])

  const synced = (items: unknown[], complete: boolean) => ({ type: 'dispatch_live_sync', items, complete })
  // `complete` is worked out and not taken from the input: 40 items turn a given false into true,
  // and 41 are cut to 40 and give false. Items dropped for lack of a reqId make it false as well.
  // Synced items carry no state, so `doing` stays even beside 'gone'.
  builds(dispatchLiveSync, [
    [[{ items: Array(40).fill(item), complete: false }], synced(Array(40).fill(item), true)],
    [[{ items: Array(41).fill(item), complete: true }], synced(Array(40).fill(item), false)],
    [[{ items: [{ reqId: '' }, null, 'r', item] }], synced([item], false)],
    [
      [{ items: [{ reqId: 'r', state: 'gone', doing: 'a' }] }],
      synced([{ reqId: 'r', task: '', at: NOW, doing: 'a' }], true),
    ],
    [[{ items: 'none' }], synced([], true)],
    [[], synced([], true)],
  ])
})
