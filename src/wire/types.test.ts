/** The compiler runs most of these: `tsc -b` fails when an expected error stops being one. */

import { expect, expectTypeOf, it } from 'vitest'
import { taskLog } from './builders'
import { FRAME } from './frames'
import type {
  AgentRow,
  Down,
  DownFrame,
  DownName,
  FrameHandlers,
  FrameName,
  FromConnector,
  FromConnectorName,
  HandledName,
  ToConnectorName,
  TurnId,
  Up,
  UpFrame,
  UpName,
} from './types'
import type { Listed } from './types/listed'

it('gives every name of the registry a record, and no other name', () => {
  expectTypeOf<DownName | UpName | ToConnectorName | FromConnectorName>().toEqualTypeOf<FrameName>()
})

it('takes keys and optionality from the list, and values from the dictionary or the record', () => {
  type Sample = Listed<['type', 'text', 'turn?', 'at', 'ok', 'kind?', 'dup'], { kind: 'a' }, 'dup'>
  expectTypeOf<Sample>().toEqualTypeOf<{
    text: string
    turn?: TurnId
    at: number
    ok: boolean
    kind: 'a'
    dup?: boolean
  }>()
  // @ts-expect-error a record may restate only listed fields
  expectTypeOf<Listed<['type', 'text'], { txet: string }>>()
})

it('knows the fields that travel beyond the lists', () => {
  expectTypeOf<Down<'stt'>['durSec']>().toEqualTypeOf<number | undefined>()
  expectTypeOf<DownFrame['rs']>().toEqualTypeOf<number | undefined>()
  expectTypeOf<Down<'resume'>['rs']>().toEqualTypeOf<number | undefined>()
  expectTypeOf<AgentRow>().toHaveProperty('loginTrouble')
})

it('keeps the two legs of one name apart', () => {
  expectTypeOf<Down<'error'>>().not.toHaveProperty('taskId')
  expectTypeOf<FromConnector<'error'>>().toHaveProperty('taskId')
  expectTypeOf<Up<'diff_fetch'>>().toHaveProperty('agentId')
})

it('refuses a wrong frame to its sender', () => {
  const send = (frame: UpFrame) => frame
  const agent = { type: FRAME.SET_COMPUTER_AGENT, computerId: 'c', agentKind: 'codex' }
  send({ type: FRAME.TEXT, text: 'Hello' })
  send({ ...agent, action: 'setperm', perm: 'net' })
  // @ts-expect-error a misspelt name
  send({ type: 'txet', text: 'Hello' })
  // @ts-expect-error a misspelt field
  send({ type: FRAME.TEXT, text: 'Hello', brian: 'assistant' })
  // @ts-expect-error a missing field
  send({ type: FRAME.SET_SPEAK, on: false })
  // @ts-expect-error a value of the wrong type
  send({ type: FRAME.ULTRA_HUMAN_DECISION, reqId: 'r', allow: 'true' })
  // @ts-expect-error a frame of the other direction
  send({ type: FRAME.PONG })
  // @ts-expect-error an action without the field it needs
  send({ ...agent, action: 'setperm' })
  // @ts-expect-error a field of another action
  send({ ...agent, action: 'recover', tombId: 't', cwd: '/etc' })
  // @ts-expect-error a builder is as strict
  taskLog({ agentId: 'a', seq: 1, kind: 'thought', text: '', at: 1 })
})

it('hands each handler the record of its name, without a cast', () => {
  const heard: string[] = []
  const handlers: FrameHandlers = {
    [FRAME.CCTEXT]: ({ text = '' }) => heard.push(text),
    // @ts-expect-error a misspelt field
    stt: (frame) => frame.voiceURL,
  }
  const dispatch = <N extends HandledName>(frame: Down<N>) => handlers[frame.type]?.(frame)
  const frames: Down<HandledName>[] = [{ type: 'pong' }, { type: 'cctext', text: 'Hello', brain: 'assistant' }]
  for (const frame of frames) dispatch(frame)
  expect(heard).toEqual(['Hello'])
  // @ts-expect-error a misspelt name
  expectTypeOf<FrameHandlers>().toHaveProperty('cc_text')
})
