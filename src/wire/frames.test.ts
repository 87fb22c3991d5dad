import { describe, expect, it } from 'vitest'
import * as fields from './fields'
import * as ask from './fields-ask'
import * as askOnce from './fields-ask-once'
import * as dispatch from './fields-dispatch'
import * as input from './fields-input'
import * as print from './fields-print'
import * as resume from './fields-resume'
import * as stopAll from './fields-stop-all'
import * as uplink from './fields-uplink'
import { AGENT_ACTION, FRAME } from './frames'

const MODULES = { fields, uplink, print, stopAll, dispatch, askOnce, ask, input, resume }

const exportsOf = (module: object): [string, unknown][] => Object.entries(module)
const listsOf = (module: object) =>
  exportsOf(module).flatMap(([name, list]): [string, string[]][] =>
    name.endsWith('_FIELDS') && Array.isArray(list) ? [[name, list]] : [],
  )
const everyExport = Object.values(MODULES).flatMap(exportsOf)
const everyList = Object.values(MODULES).flatMap(listsOf)

describe('the registry', () => {
  it('has no name twice', () => {
    expect([...new Set(fields.ALL_FRAMES)]).toEqual(fields.ALL_FRAMES)
  })

  it('names each constant after its wire string, but for the older push frame', () => {
    const odd = Object.entries(FRAME).filter(([constant, wire]) => constant !== wire.toUpperCase())
    expect(odd).toEqual([['SUBSCRIBE_PUSH', 'subscribePush']])
  })

  it('agrees with the names that the leaves repeat', () => {
    const repeated = everyExport.filter(([name]) => name in FRAME)
    expect(repeated).not.toEqual([])
    expect(FRAME).toMatchObject(Object.fromEntries(repeated))
  })
})

describe('the field lists', () => {
  it('have a name of their own each', () => {
    const names = everyList.map(([name]) => name)
    expect([...new Set(names)]).toEqual(names)
  })

  it('begin with `type` exactly when they are named after a frame, the hello aside', () => {
    const isFrame = (name: string) => name.replace(/^CONN_|(_CONN)?_FIELDS$/g, '') in FRAME
    const ofFrames = everyList.filter(([name]) => isFrame(name))
    expect(ofFrames.filter(([, list]) => list[0] !== 'type').map(([name]) => name)).toEqual(['AGENT_HELLO_FIELDS'])
    expect(everyList.filter(([name, list]) => !isFrame(name) && list.includes('type'))).toEqual([])
  })

  it('name no field twice', () => {
    expect(everyList.filter(([, list]) => new Set(list.map(fields.stripOptional)).size < list.length)).toEqual([])
  })

  it('cannot be changed at run time, nor can any other table', () => {
    const isOpen = (value: unknown): boolean =>
      typeof value === 'object' && value !== null && (!Object.isFrozen(value) || Object.values(value).some(isOpen))
    expect([...everyExport, ['FRAME', FRAME]].filter(([, value]) => isOpen(value))).toEqual([])
  })

  it.each<[string, readonly string[], readonly string[]]>([
    ['the agent result', uplink.CONN_SET_COMPUTER_AGENT_RESULT_FIELDS, fields.SET_COMPUTER_AGENT_RESULT_FIELDS],
    ['the task receipt', uplink.CONN_TASK_ACK_FIELDS, fields.TASK_ACK_FIELDS],
    ['the mailbox batch', uplink.CONN_MAILBOX_BATCH_FIELDS, fields.MAILBOX_BATCH_FIELDS],
    ['the input envelope', fields.AUDIO_START_FIELDS, fields.INPUT_ENVELOPE_FIELDS],
    ['the abort origins', fields.ABORT_ORIGINS, fields.ABORT_TERMINATION_ORIGINS],
  ])('keep the wider form of %s a superset of the narrower', (_, wider, narrower) => {
    expect(wider.map(fields.stripOptional)).toEqual(expect.arrayContaining(narrower.map(fields.stripOptional)))
  })

  it('use the same helper states and agent actions at both ends', () => {
    expect(fields.AGENT_HELPER_STATES).toEqual(uplink.HELPER_STATES)
    expect(Object.keys(fields.SET_COMPUTER_AGENT_BY_ACTION).sort()).toEqual([...AGENT_ACTION].sort())
  })
})
