/*
 * Drives the outbox through its exported functions over a fake line and checks what goes out, in
 * which order, and what stays held. A connection comes in two steps, as in the app: `openLine`
 * brings the ready frame, then `firstHistory` passes what the cloud already has, and most resends
 * hang on that second step. The senders registered before each test write into `sent`, which the
 * tests compare with the expected order. Other tabs and earlier pages are played by writing the
 * stored list directly and then dispatching a storage event or calling `load`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openLine, tokenOf, useFakeLine } from '../../tests/support/fake-line'
import { saveBackend } from './backend'
import { bumpConnEpoch, takeSnapshot } from './conn-epoch'
import * as outbox from './outbox'
import { entries, load, restoreRecordings } from './outbox/box'
import { deleteRecording, getRecording, putRecording } from './outbox/recordings'
import { setOnMessage } from './ws'

const MINUTE_MS = 60_000

let sent: string[] = []
/**
 * The cmid that the text sender turns down, to play a failed send.
 */
let refused = ''
let mayLeave = true
const stuck = vi.fn()
const onGivenUp = vi.fn()

useFakeLine()
beforeEach(() => {
  sent = []
  refused = ''
  mayLeave = true
  vi.clearAllMocks()
  setOnMessage((_, frame) => {
    if (frame?.type === 'ready') {
      // The epoch moves on before the outbox hears of the connection. Whether an input was sent on
      // this line is decided by comparing its `sentOn` with `thisConn()`, so the old connection
      // must no longer be the current one.
      bumpConnEpoch()
      outbox.outboxOnReady(frame)
    }
    if (frame?.type === 'history') outbox.outboxNoteHistory(frame)
  })
  outbox.initOutbox({ mayLeave: () => mayLeave, onGivenUp })
  outbox.outboxRegister('text', {
    // `push` returns the new length, so an accepted id is recorded and gives true. A refused id
    // stops at the comparison and never reaches `sent`.
    send: ({ cmid }) => cmid !== refused && sent.push(cmid) > 0,
    stuck: ({ cmid }) => stuck(cmid),
    rebuild: ({ text = '' }) => ({ type: 'text', text }),
  })
  // Names an input that is not held, so it confirms nothing. It only tells the outbox that this
  // cloud acknowledges, which lets it resend what an earlier line took. Tests about the other kind
  // of cloud undo this with a history that confirms a line before any acknowledgement on that
  // connection.
  ack('some earlier line')
})
afterEach(outbox.outboxClear)

const typed = (cmid: string) => ({ cmid, kind: 'text', payload: { type: 'text', text: cmid } }) as const
/**
 * Only entries with `r: 'me'` count as inputs of the user when the outbox looks for ids.
 */
const history = (...cmids: string[]) => cmids.map((cmid, seq) => ({ r: 'me', cmid, seq, ts: 1 }) as const)
const held = () => [...entries.keys()]

function ack(inputId: string): void {
  outbox.outboxInputAck({ type: 'input_ack', inputId, brain: 'assistant' })
}

/**
 * Gives the ids that the outbox takes care of itself; for the rest the caller has to judge.
 */
function firstHistory(known: ReturnType<typeof history>): Set<string> {
  takeSnapshot()
  return outbox.outboxAfterSnapshot(known)
}

/**
 * The arguments are what the cloud already has. Without any, the history lacks everything that is
 * held.
 */
async function reconnect(...known: string[]): Promise<Set<string>> {
  await openLine()
  return firstHistory(history(...known))
}

function reload(): void {
  // Only memory is emptied. What `load` brings back must have been in storage.
  entries.clear()
  load()
}

/** A line and a file. */
function storeFor(tab: string, state: string): void {
  const theirs = [typed('line'), { cmid: 'file', kind: 'file', payload: { type: 'user_file' } }]
  // This array shadows the imported map and goes to storage only, so the outbox learns of it no
  // sooner than at the next `load` or storage event.
  const entries = theirs.map((entry) => ({ ...entry, uid: 'ann', tab, state, ts: Date.now() }))
  localStorage.setItem('ew_outbox_v1', JSON.stringify({ owner: 'ann', entries }))
}

/** The tab "other" lives until the operation that this gives is called. */
function livingTab(): Promise<() => void> {
  return new Promise((begun) => {
    // The outer promise is resolved with the inner promise's own resolve function, as soon as the
    // lock is granted. The lock is held until the test calls that function, and this is how the
    // tab "other" ends.
    void navigator.locks.request('uvra-tab:other', () => new Promise<void>(begun))
  })
}

test('what the new history lacks goes out again, oldest first, also after a reload', async () => {
  await openLine()
  for (const cmid of ['arrived', 'lost', 'held']) outbox.outboxTrack(typed(cmid))
  outbox.outboxHold('held')
  outbox.outboxAdd(typed('parked'))
  // Added last but one millisecond older, so it must lead: the order goes by time and not by
  // insertion.
  outbox.outboxAdd({ ...typed('oldest'), ts: Date.now() - 1 })
  reload()

  // "arrived" is in the set because confirming it is also taking care of it. "held" is missing, as
  // it leaves only by a tap and is left to the caller.
  expect(await reconnect('arrived')).toEqual(new Set(['arrived', 'oldest', 'lost', 'parked']))
  expect(sent).toEqual(['oldest', 'lost', 'parked'])
  for (const cmid of [...sent, 'held']) ack(cmid)
  expect(localStorage.getItem('ew_outbox_v1')).toBeNull()
})

test('a line that went out between the opening and the first history is neither doubled nor given up', async () => {
  const socket = await openLine()
  outbox.outboxTrack(typed('early'))
  // It was sent on this very connection, so its acknowledgement is still due and a history without
  // it proves nothing. After the hang-up the same gap means that it was lost.
  expect(firstHistory([])).toEqual(new Set(['early']))
  expect(sent).toEqual([])
  socket.hangUp()
  await reconnect()
  expect(sent).toEqual(['early'])
})

test('nothing overtakes: not a new line, not a tap, not the lines behind a failed send', async () => {
  await openLine()
  outbox.outboxTrack(typed('1'))
  expect(outbox.outboxHasWaiting('')).toBe(false)

  await openLine()
  expect(outbox.outboxHasWaiting('')).toBe(true)
  outbox.outboxAdd(typed('2'))
  // "3" is not held, so the tap rebuilds it from the remembered text. Its later time puts it
  // behind "2", and it has to queue.
  expect(outbox.outboxRetry('3', { text: 'red', ts: Date.now() + 1 })).toBe(false)

  // "1" goes, "2" fails, and the release stops there, so "3" is not even tried.
  refused = '2'
  firstHistory([])
  expect([sent, outbox.outboxHasWaiting('')]).toEqual([['1'], true])
  refused = ''
  outbox.outboxRelease()
  expect([sent, outbox.outboxHasWaiting('')]).toEqual([['1', '2', '3'], false])
})

test('what waits keeps its order when the clock is set back meanwhile', async () => {
  for (const cmid of ['1', '2', '3']) {
    outbox.outboxAdd(typed(cmid))
    // Sorting by the bare clock would now give 3, 2, 1.
    vi.setSystemTime(Date.now() - MINUTE_MS)
  }
  await reconnect()
  expect(sent).toEqual(['1', '2', '3'])
})

test('what is being uploaded keeps its place in its own thread, and holds up no other', async () => {
  const files = { cmid: 'files', kind: 'file', brain: 'agent:a' } as const
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0 })
  await reconnect()
  outbox.outboxAdd({ ...files, uploading: true })
  expect([outbox.outboxHasWaiting('agent:a'), outbox.outboxHasWaiting('agent:b')]).toEqual([true, false])
  outbox.outboxAdd({ ...typed('behind'), brain: 'agent:a' })
  outbox.outboxAdd({ ...typed('beside'), brain: 'agent:b' })
  outbox.outboxRelease()
  // Asked on behalf of "files", only what stands before it counts; "behind" comes later and does
  // not.
  expect([sent, outbox.outboxHasWaiting('agent:a', 'files')]).toEqual([['beside'], false])
  await vi.advanceTimersByTimeAsync(6 * MINUTE_MS)
  // "beside" went out and stayed without an acknowledgement beyond the five minutes. An upload in
  // progress is not overdue, and neither is what waits behind it.
  expect(stuck.mock.calls).toEqual([['beside']])
  // The same cmid while uploading updates the held entry instead of adding a second one, so it
  // keeps its place before "behind".
  outbox.outboxAdd({ ...files, uploading: false })
  await reconnect('beside')
  expect(sent).toEqual(['beside', 'files', 'behind'])
})

test('a connection that brings no history holds the lines back only for a while, but a file that has left', async () => {
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0 })
  await openLine()
  outbox.outboxTrack({ cmid: 'file', kind: 'file' })
  outbox.outboxAdd(typed('1'))
  await openLine()
  // The wait is armed as 18 seconds and then 2 more, so 19 seconds end inside the second part and
  // the next 1000 ms complete it.
  await vi.advanceTimersByTimeAsync(19_000)
  expect(sent).toEqual([])
  await vi.advanceTimersByTimeAsync(1000)
  expect([sent, outbox.outboxHasWaiting('')]).toEqual([['1'], false])
  // The end of the wait did not free the file, because a file may be taken twice. A history that
  // lacks it settles the matter.
  firstHistory([])
  expect(sent).toEqual(['1', 'file'])
})

test('what must wait for the first history says so at once', async () => {
  const waiting = vi.fn()
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0, waiting: ({ cmid }) => waiting(cmid) })
  await openLine()
  outbox.outboxTrack({ cmid: 'has left', kind: 'file' })
  await openLine()
  outbox.outboxAdd({ cmid: 'photo', kind: 'file' })
  outbox.outboxRelease()
  // "has left" is not told to wait, since only unsent entries are; its state is still sent.
  expect([waiting.mock.calls, sent]).toEqual([[['photo']], []])
})

test('a recording whose sender has not come yet holds later lines back, but only for a while', async () => {
  await reconnect()
  outbox.outboxAdd({ cmid: 'spoken', kind: 'voice' })
  outbox.outboxAdd(typed('later'))
  await reconnect()
  expect(sent).toEqual([])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(sent).toEqual(['later'])
})

test.each([
  ['its sender gives it up', false, () => outbox.outboxRelease(), ['later']],
  ['a resend turns out to be safe', true, () => ack('another'), ['spoken', 'later']],
  ['the line has stood for a while', true, () => vi.advanceTimersByTimeAsync(20_000), ['later']],
])('lines wait behind a recording that may have arrived, until %s', async (_, stillInDoubt, end, expected) => {
  const inDoubt = vi.fn(() => true)
  outbox.outboxRegister('voice', { send: ({ cmid }) => sent.push(cmid) > 0, inDoubt })
  const socket = await openLine()
  outbox.outboxTrack(typed('answered'))
  // Without an acknowledgement.
  socket.say({ type: 'history', reconcile: true, entries: history('answered') })
  // Tracked after the history above has shown a cloud that does not acknowledge, so after the
  // reconnect nobody can tell whether a resend would double it.
  outbox.outboxTrack({ cmid: 'spoken', kind: 'voice' })
  await reconnect()
  expect(outbox.outboxHasWaiting('')).toBe(true)
  outbox.outboxAdd(typed('later'))
  outbox.outboxRelease()
  expect(sent).toEqual([])

  inDoubt.mockReturnValue(stillInDoubt)
  await end()
  expect(sent).toEqual(expected)
})

test('nothing leaves without login and consent, and all of it once they stand', async () => {
  mayLeave = false
  outbox.outboxAdd(typed('1'))
  expect(await reconnect()).toEqual(new Set(['1']))
  expect(outbox.outboxRetry('1')).toBe(false)
  mayLeave = true
  outbox.outboxRelease()
  // The second release finds the line already sent and must not send it again.
  outbox.outboxRelease()
  expect(sent).toEqual(['1'])
})

test('a cloud that confirms without acknowledging gets nothing twice unless the user taps', async () => {
  const socket = await openLine()
  outbox.outboxTrack(typed('answered'))
  socket.say({ type: 'history', reconcile: true, entries: [null, ...history('answered')] })
  outbox.outboxTrack(typed('doubtful'))

  // With no promise against doubles, "doubtful" is neither resent nor claimed, and the caller
  // decides how to show it.
  expect(await reconnect()).toEqual(new Set())
  await vi.advanceTimersByTimeAsync(6 * MINUTE_MS)
  expect([sent, stuck.mock.calls, outbox.outboxHasWaiting('')]).toEqual([[], [], false])
  await openLine()
  expect(outbox.outboxRetry('doubtful')).toBe(true)
})

test('a line waits for the first history also while a resend of what an earlier connection took may be unsafe', async () => {
  const socket = await openLine()
  outbox.outboxTrack(typed('answered'))
  socket.say({ type: 'history', reconcile: true, entries: history('answered') })
  outbox.outboxTrack(typed('old'))

  await openLine()
  expect(outbox.outboxHasWaiting('')).toBe(true)
  outbox.outboxAdd(typed('new'))
  // "old" is judged and left out of the set, so it no longer stands in the way of "new".
  expect([firstHistory([]), sent]).toEqual([new Set(['new']), ['new']])
  expect(outbox.outboxHasWaiting('')).toBe(false)
})

test.each([
  ['its own account', tokenOf('ann'), tokenOf('ann', 'renewed'), ['1']],
  ['another account', tokenOf('bob'), tokenOf('ann'), []],
  ['the token that named nobody', 'opaque', 'opaque', ['1']],
  ['another such token', 'opaque', 'other', []],
])('a line meets a connection of %s', async (_, writtenUnder, connectedWith, expected) => {
  saveBackend({ mode: 'cloud', token: writtenUnder })
  outbox.outboxAdd(typed('1'))
  expect(localStorage.getItem('ew_outbox_v1')).not.toContain(writtenUnder)
  saveBackend({ mode: 'cloud', token: connectedWith })
  await reconnect()
  reload()
  // Sent but not acknowledged, the line stays held; under another account it is neither sent nor
  // loaded.
  expect([sent, held()]).toEqual([expected, expected])
})

test('after five minutes a line is shown as not sent, once; after a day it is given up', async () => {
  outbox.outboxAdd(typed('1'))
  // The check runs every 30 seconds, so the tenth one falls exactly on five minutes, one
  // millisecond after this.
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS - 1)
  expect(stuck).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(5 * MINUTE_MS)
  expect(stuck.mock.calls).toEqual([['1']])

  // Setting the clock fires no timer. The minute that follows lets a check run and find the line
  // expired.
  vi.setSystemTime(Date.now() + 24 * 60 * MINUTE_MS)
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  expect(held()).toEqual([])
  expect(onGivenUp).toHaveBeenCalledOnce()
})

test('when it is full, a sent line goes before one that never left', () => {
  outbox.outboxAdd(typed('unsent'))
  for (let n = 1; n <= 200; n++) outbox.outboxTrack(typed(`sent ${n}`))
  // 201 inputs were offered and 200 fit, so exactly one goes: "sent 1", although "unsent" is
  // older.
  expect(held().slice(0, 2)).toEqual(['unsent', 'sent 2'])
  expect(onGivenUp).toHaveBeenCalledOnce()
})

test('what a closed tab has sent goes out again, but a file only past a history that lacks it', async () => {
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0 })
  await reconnect()
  storeFor('closed', 'sent')
  // Browsers fire this event only in the other tabs, so the test has to dispatch it itself.
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  await expect.poll(() => held()).toEqual(['line', 'file'])
  expect(sent).toEqual(['line'])
  ack('line')
  await reconnect()
  expect(sent).toEqual(['line', 'file'])
})

test('a line of another tab that lives goes out from here only once that one has had its time, a file never', async () => {
  const end = await livingTab()
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0 })
  storeFor('other', 'unsent')
  load()
  await reconnect()
  outbox.outboxAdd(typed('ours'))
  outbox.outboxRelease()
  expect([held(), sent]).toEqual([['line', 'file', 'ours'], []])
  // The wait for the other tab ends after these 20 seconds for lines, which the cloud takes only
  // once. The file needs the end of that tab.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(sent).toEqual(['line', 'ours'])
  end()
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  await expect.poll(() => sent).toEqual(['line', 'ours', 'file'])
})

test.each([
  ['goes out again', true, ['line', 'file'], []],
  ['asks for a tap, as a resend might be answered twice,', false, [], ['line', 'file']],
])('what an earlier page sent %s, although its end shows only after the history', async (_, acks, again, red) => {
  const socket = await openLine()
  outbox.outboxTrack(typed('answered'))
  // An acknowledgement keeps resends allowed; a history that confirms without one withdraws that.
  if (acks) ack('answered')
  else socket.say({ type: 'history', reconcile: true, entries: history('answered') })
  const end = await livingTab()
  outbox.outboxRegister('file', { send: ({ cmid }) => sent.push(cmid) > 0, stuck: ({ cmid }) => stuck(cmid) })
  storeFor('other', 'sent')
  load()
  // This history lacks both inputs, but their tab still lives, so the outbox only notes the lack.
  // When the tab ends, that note lets it decide without another history.
  await reconnect()
  expect([sent, stuck.mock.calls.flat()]).toEqual([[], []])
  end()
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  await expect.poll(() => [sent, stuck.mock.calls.flat()]).toEqual([again, red])
})

test('what is settled stays so when another tab writes at the same moment and brings it back', async () => {
  await openLine()
  outbox.outboxTrack(typed('1'))
  // The other tab read the list before the acknowledgement and writes this old copy back.
  const asTheOtherSawIt = localStorage.getItem('ew_outbox_v1') ?? ''
  ack('1')
  localStorage.setItem('ew_outbox_v1', asTheOtherSawIt)
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  expect(localStorage.getItem('ew_outbox_v1')).toBeNull()
})

test('what waits is written again when another tab writes at the same moment and leaves it out', async () => {
  outbox.outboxAdd(typed('1'))
  const whole = localStorage.getItem('ew_outbox_v1')
  expect(whole).toContain('"1"')
  localStorage.removeItem('ew_outbox_v1')
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  expect(localStorage.getItem('ew_outbox_v1')).toBe(whole)
})

test('a tab that was never connected keeps the lines of one that was', () => {
  outbox.outboxAdd(typed('ours'))
  const [ours] = JSON.parse(localStorage.getItem('ew_outbox_v1') ?? '').entries
  const theirs = { ...ours, cmid: 'theirs', uid: 'ann', tab: 'other' }
  localStorage.setItem('ew_outbox_v1', JSON.stringify({ owner: 'ann', entries: [theirs] }))
  dispatchEvent(new StorageEvent('storage', { key: 'ew_outbox_v1' }))
  expect(localStorage.getItem('ew_outbox_v1')).toMatch(/"theirs".*"ours"/)
})

test("a write keeps another tab's lines and drops rubbish", async () => {
  const theirs = { ...typed('theirs'), uid: 'ann', ts: Date.now() }
  // Each entry breaks in its own way: no record, a bare number, a frame that is a string, a time
  // that is no number. None may take the good one down with it.
  const rubbish = [null, 7, { ...theirs, cmid: 'no frame', payload: 'x' }, { ...theirs, cmid: 'no time', ts: 'x' }]
  localStorage.setItem('ew_outbox_v1', JSON.stringify({ owner: 'ann', entries: [...rubbish, theirs] }))
  await openLine()
  outbox.outboxTrack(typed('ours'))
  ack('ours')
  reload()
  expect(held()).toEqual(['theirs'])
})

test('with full storage the page goes on from memory', async () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  outbox.outboxAdd(typed('1'))
  await reconnect()
  expect(sent).toEqual(['1'])
})

test('a recording survives a reload, unless it was too large to keep, and never a change of person', async () => {
  vi.useRealTimers()
  const pcm = Int16Array.of(1, -2, 3)
  outbox.outboxAdd({ cmid: 'short', kind: 'voice', pcm })
  // Ten Mi samples of two bytes each make 20 MiB.
  outbox.outboxAdd({ cmid: 'endless', kind: 'voice', pcm: new Int16Array(10 * 1024 * 1024) })
  await expect.poll(() => getRecording('short')).toEqual(pcm)

  reload()
  await restoreRecordings((_, samples) => ({ samples }))
  expect([held(), outbox.outboxEntry('short')?.h]).toEqual([['short'], { samples: pcm }])

  outbox.outboxClear()
  // Clearing must also reach the database, not just the list of entries.
  await expect.poll(() => getRecording('short')).toBeNull()
})

test('recordings are kept also after the system has cut the connection to their database', async () => {
  vi.useRealTimers()
  const opened = vi.spyOn(IDBFactory.prototype, 'open')
  const used = vi.spyOn(IDBDatabase.prototype, 'transaction')
  const cut = () => {
    // `contexts` holds the `this` of each call, here the connection used last. Closing it by hand
    // fires no close event, so the loss shows only when the next transaction throws.
    const connection = used.mock.contexts.at(-1)
    if (connection instanceof IDBDatabase) connection.close()
  }
  // Deletes nothing, but makes sure that a connection exists to be cut.
  await deleteRecording('none')
  cut()

  const pcm = Int16Array.of(1, -2, 3)
  await Promise.all([putRecording('one', pcm), putRecording('two', pcm)])
  expect([await getRecording('one'), await getRecording('two')]).toEqual([pcm, pcm])
  // Both puts meet the closed connection at once and must share one reopening: at most two opens,
  // counting the first.
  expect(opened.mock.calls.length).toBeLessThan(3)

  cut()
  opened.mockImplementationOnce(() => {
    throw new DOMException('not now', 'UnknownError')
  })
  // The caller sees the failure, but the failed opening must not be kept, or the next read would
  // fail with it.
  await expect(getRecording('one')).rejects.toThrow('not now')
  expect(await getRecording('one')).toEqual(pcm)
})

test('a recording that the database would not take at first is stored a little later', async () => {
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('not now', 'UnknownError')
  })
  const pcm = Int16Array.of(1, -2, 3)
  const entry = outbox.outboxAdd({ cmid: 'spoken', kind: 'voice', pcm })
  await expect.poll(() => entry.stored).toBe(false)

  put.mockRestore()
  // Half a minute is one interval of the check, which stores the recordings that are still
  // missing.
  vi.advanceTimersByTime(MINUTE_MS / 2)
  await expect.poll(() => getRecording('spoken')).toEqual(pcm)
})
