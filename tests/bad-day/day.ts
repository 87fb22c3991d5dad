/** Lives through one bad day: two people write while everything fails; then it is over, and the lists are compared. */

import { sleep } from '@/util/wait'
import type { DeviceOptions } from '../support/device'
import type { Cloud, Device } from '../support/journey'
import { answerAllDay, askQuestion } from './answers'
import { watchCatchingUp } from './catch-up'
import { createDiary, type Diary, type Finding } from './diary'
import { judgeAcknowledgements, judgeDecisions, judgePage, judgeSound, judgeStore, judgeUnsent, notIn } from './judge'
import { isEmpty, patiently, unlessItHangs } from './patience'
import { createPerson, type Person } from './person'
import { type DaySize, inTime, NO_RELOAD_MS, PEOPLE, type Plan, planDay, type Trouble, type Who } from './plan'
import { marksOn, type Reading, readPage, tapRedMarks, watchRedMarks, watchRedVoices, watchTaps } from './reading'
import { TROUBLES } from './troubles'
import { findVoice } from './voice'

export interface Outcome {
  seed: number
  findings: Finding[]
  catchUpMs: number[]
  diary: Diary
}

interface Stage {
  cloud: Cloud
  device(options: DeviceOptions): Promise<Device>
  /** The day's release, built. With it the devices have their service workers. */
  next?: { dir: string; version: string }
}

interface Day extends Omit<Stage, 'device'> {
  diary: Diary
  plan: Plan
  size: DaySize
  /** The planned moment of the step that each person is at. */
  reachedMs: Record<Who, number>
  people: (Person & { watch: ReturnType<typeof watchCatchingUp> })[]
}

/** The app tells its developers of a voice message that got the red mark, which on such a day is no fault of its own. */
export const LOST_ON_THE_LINE = /^Crash report: .*voice_send_(fail|no_ack)/

/** No step is timed. This outlasts any outage, and a browser that gets next to no processor for minutes. */
const STEP_MS = 400_000
/** The service has had no work for this long: more than the app takes to let a thread come to rest. */
const AT_REST_MS = 2500
const LOOK_MS = 100

export async function liveThrough(seed: number, size: DaySize, { cloud, device, next }: Stage): Promise<Outcome> {
  const diary = createDiary(cloud)
  answerAllDay(cloud, diary)
  async function seat(who: Who) {
    const at = await device({ size: who, path: null, worker: next !== undefined })
    at.context.setDefaultTimeout(STEP_MS)
    const person = createPerson(who, at, await findVoice(who, at, diary), diary)
    return Object.assign(person, { watch: watchCatchingUp(cloud, person, diary) })
  }
  const people = await Promise.all(PEOPLE.map(seat))
  const day = { cloud, next, diary, plan: planDay(seed, size), size, reachedMs: { phone: 0, desktop: 0 }, people }

  try {
    await unlessItHangs('The start', Promise.all(people.map(({ device }) => start(device, day))))
    diary.begin()
    await suffer(day)
    diary.note('the troubles are over')
    await examine(day)
  } catch (error) {
    diary.findings.push({ kind: 'stuck', says: `The day could not go on: ${error}`, atMs: diary.now() })
  }
  for (const { watch } of people) watch.end()
  diary.findings.push(...reviewRecords(day))
  return { seed, findings: diary.findings, catchUpMs: people.flatMap(({ watch }) => watch.timesMs), diary }
}

async function start(device: Device, { diary, next }: Day): Promise<void> {
  await watchTaps(device, diary.taps)
  await watchRedMarks(device, diary.noteMarked)
  await watchRedVoices(device, diary.noteRedVoice)
  // Without a graphics card, the breathing dots of twenty pages would be most of what the machine does.
  await device.page.emulateMedia({ reducedMotion: 'reduce' })
  await device.visit()
  await device.connected()
  if (next) await device.page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated')
}

async function suffer(day: Day): Promise<void> {
  const { cloud, plan, people } = day
  const news = plan.news.map(async ({ atMs, thread }, at) => {
    await keepPace(day, atMs, PEOPLE)
    cloud.say(thread, { text: `news ${at + 1}`, proactive: 1 })
  })
  const questions = plan.questionsAtMs.map(async (atMs, at) => {
    await keepPace(day, atMs, PEOPLE)
    await askQuestion(cloud, `May I do thing ${at + 1}?`)
  })
  const outside = plan.troubles
    .filter(({ name }) => !TROUBLES[name].inBrowser)
    .map(async (trouble) => {
      await keepPace(day, trouble.atMs, [trouble.who])
      await (await strike(day, trouble)).over
    })
  await Promise.all([...news, ...questions, ...outside, ...people.map((person) => keepWriting(day, person))])
}

/** On a slow machine the people fall behind. The day then waits for them, or their last lines would have it easy. */
async function keepPace({ diary, reachedMs, size }: Day, atMs: number, people: readonly Who[]): Promise<void> {
  await diary.until(atMs)
  while (people.some((who) => reachedMs[who] < atMs - size.longestTroubleMs)) await sleep(LOOK_MS)
}

/** A person who has fallen behind catches up, and the troubles of their browser keep their distances all the same. */
async function keepWriting(day: Day, person: Person): Promise<void> {
  const { diary, plan } = day
  const own = plan.troubles.filter(({ name }) => TROUBLES[name].inBrowser)
  let lastOver: Promise<unknown> = Promise.resolve()
  let noReloadUntil = 0

  for (const step of inTime([...plan.acts, ...own]).filter(({ who }) => who === person.who)) {
    day.reachedMs[person.who] = step.atMs
    if ('intent' in step) {
      await unlessItHangs(`${person.who}: ${step.intent} in ${step.thread}`, person.perform(step))
      continue
    }
    const { reloads, unsettlesStorage } = TROUBLES[step.name]
    await lastOver
    if (reloads) await diary.until(noReloadUntil)
    const { over } = await strike(day, step)
    lastOver = over.then(() => {
      if (unsettlesStorage) noReloadUntil = diary.now() + NO_RELOAD_MS
    })
  }
  day.reachedMs[person.who] = Infinity
  await unlessItHangs(`${person.who}: the last draft`, person.leaveDraft())
  await lastOver
}

/** Resolves when the trouble has begun. */
async function strike({ cloud, diary, people, next }: Day, { atMs, who, name, forMs, roll }: Trouble) {
  const { begin, cutsOff } = TROUBLES[name]
  const person = people.find((one) => one.who === who)
  if (!person) throw new Error(`Nobody sits at the ${who}.`)
  const cutOff = people.filter((one) => cutsOff === 'all' || (cutsOff && one === person))
  function oneOf<Form>(first: Form, ...others: Form[]): Form {
    const form = others[roll % (others.length + 1)] ?? first
    diary.note(`  (${name}: ${form})`)
    return form
  }

  await diary.until(atMs)
  const endsAt = diary.now() + forMs
  diary.note(`⚡ ${who}: ${name}${forMs ? ` for ${(forMs / 1000).toFixed(1)} s` : ''}`)
  for (const { watch } of cutOff) watch.lineGone()
  const scene = { faults: cloud.faults, person, device: person.device, forMs, oneOf, nextBuild: next?.dir ?? '' }
  const end = await unlessItHangs(`${who}: ${name}`, Promise.resolve(begin(scene)))
  const over = diary.until(endsAt).then(async () => {
    await unlessItHangs(`${who}: the end of ${name}`, Promise.resolve(end()))
    if (forMs) diary.note(`✓ ${who}: ${name} is over`)
    for (const { watch } of cutOff) watch.lineBack()
  })
  return { over }
}

async function examine({ cloud, diary, people, size, next }: Day): Promise<void> {
  const { lines, findings } = diary
  const settledAt = diary.now() + size.settleMs
  const store = () => cloud.me.entries
  const flawsOf = (reading: Reading) => judgePage(reading, lines, store())
  const notStored = () => notIn(store(), lines)
  const onTheirWay = () => notStored().filter(({ marked }) => !marked)
  const eachPerson = <Result>(act: (person: Person) => Promise<Result>) =>
    Promise.all(people.map((person) => unlessItHangs(`Looking at the ${person.who}`, act(person))))

  // What a tab still held when it was closed goes out with the next start.
  const overdue = () => onTheirWay().filter(({ page }) => people.some(({ who }) => who === page))
  for (const { text, atMs } of await patiently(overdue, isEmpty, size.settleMs)) {
    findings.push({ kind: 'stuck', says: `"${text}" has neither arrived nor got its mark in time`, atMs })
  }
  await serviceAtRest(cloud)
  await eachPerson(async ({ who, device, acknowledged, checkDraft, voice }) => {
    await checkDraft()
    // A draft would hide a stop key that is stuck.
    await device.composer.clear()
    // First as it stands: going to another thread clears much.
    const marks = await patiently(() => marksOn(device, 'the open thread'), isEmpty, settledAt - diary.now())
    const reading = await readPage(`${who}, as the day left it`, device, flawsOf)
    findings.push(
      ...flawsOf({ ...reading, marks: [...marks, ...reading.marks] }),
      ...judgeUnsent(who, reading, lines, store()),
      ...(await patiently(() => judgeAcknowledgements(reading.page, store(), acknowledged), isEmpty)),
    )
    await voice.checkMicrophone('at the end of the day')
    await voice.takeLeave()
  })

  diary.note('cold start')
  const cold = await eachPerson(async ({ who, device }) => {
    await device.page.close()
    const fresh = await device.newTab()
    await fresh.connected()
    if (next && !(await patiently(() => comesUpAs(next.version, fresh), Boolean))) {
      findings.push({ kind: 'stuck', says: `${who} does not get to the new release` })
    }
    return { fresh, read: () => readPage(`${who}, cold`, fresh, flawsOf) }
  })
  await patiently(onTheirWay, isEmpty)
  await serviceAtRest(cloud)
  if (notStored().length > 0) {
    await Promise.all(cold.map(async ({ fresh, read }) => tapRedMarks(fresh, await read(), diary.noteMarked)))
    await patiently(notStored, isEmpty)
    await serviceAtRest(cloud)
  }

  diary.markRedVoices()
  const readings = await unlessItHangs('The last reading', Promise.all(cold.map(({ read }) => read())))
  findings.push(
    ...judgeStore(lines, store()),
    ...readings.flatMap(flawsOf),
    ...(await patiently(() => judgeAcknowledgements('cold', store()), isEmpty)),
  )
}

/** A worker that has just learnt of a release serves it from the next start. */
async function comesUpAs(version: string, device: Device): Promise<boolean> {
  if ((await device.page.evaluate(() => window.ewAppVer)) === version) return true
  await sleep(AT_REST_MS)
  await device.reload()
  await device.connected()
  return false
}

/** What was heard in the room and on the line, all day long. */
function reviewRecords({ cloud: { journal }, diary, people }: Day): Finding[] {
  const questions = new Map(journal.frames('ultra_ask_human').map(({ reqId, question }) => [reqId, String(question)]))
  const decisions = journal
    .of('up')
    .filter(({ frame }) => frame.type === 'ultra_human_decision')
    .map(({ device, frame }) => ({ device, question: questions.get(frame.reqId) ?? '', allow: frame.allow === true }))
  diary.done.decision = decisions.length
  diary.done.piece = people.flatMap(({ voice }) => voice.heard).length
  return [
    ...judgeDecisions(decisions, diary.taps),
    ...people.flatMap(({ who, voice }) => judgeSound(who, voice.heard)),
    ...journal.of('mixed').map(({ how }): Finding => ({ kind: 'mixed', says: `on the line: ${how}` })),
  ]
}

async function serviceAtRest({ me }: Cloud): Promise<void> {
  for (let restMs = 0; restMs < AT_REST_MS; restMs += LOOK_MS) {
    if ([...me.desks.values()].some(({ turn, queue }) => turn || queue.length > 0)) restMs = 0
    await sleep(LOOK_MS)
  }
}
