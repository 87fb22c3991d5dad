/** Holds frames to the field lists of the contract, in both directions. The list of a frame "x" is `X_FIELDS`. */

import { asList, asText } from '@/util/read'
import * as shared from '@/wire/fields'
import { RESUME_STAMP } from '@/wire/fields-resume'
import { STOP_ALL_DECISION_FIELDS } from '@/wire/fields-stop-all'
import * as uplink from '@/wire/fields-uplink'
import { FRAME } from '@/wire/frames'
import type { Down, DownFrame, DownName } from '@/wire/types'
import type { Fields } from '../service'

type Lists = Record<string, unknown>

const UP_LISTS: Lists = { ...shared, ...uplink, STOP_ALL_DECISION_FIELDS }

/** The app reads more of a dashboard than its list names, and the list of `usage` is the connector's. */
const DOWN_LISTS: Lists = { ...shared, DASHBOARD_FIELDS: undefined, USAGE_FIELDS: undefined }

/** What the way down adds to any frame, and what the app reads of these two beyond their lists. */
const STAMPS = Object.values(RESUME_STAMP)
const BEYOND_LIST: { [N in DownName]?: (keyof Down<N>)[] } = { stt: ['durSec'], doing: ['act', 'agent'] }

/** The frame as its list allows it, and the names of the fields that fell away. */
export function cleanUplink(raw: Fields): { frame: Fields; extra: string[] } {
  const isAgentRequest = raw.type === FRAME.SET_COMPUTER_AGENT
  const list = isAgentRequest ? shared.forwardWhitelist(raw.action) : listOf(UP_LISTS, asText(raw.type))
  const frame = shared.pickFields(raw, list ?? ['type'])
  return { frame, extra: Object.keys(raw).filter((key) => !Object.hasOwn(frame, key)) }
}

export function cleanDownlink(frame: DownFrame): Fields {
  const list = listOf(DOWN_LISTS, frame.type)
  return list ? shared.pickFields(frame, [...list, ...(BEYOND_LIST[frame.type] ?? []), ...STAMPS]) : { ...frame }
}

function listOf(lists: Lists, type: string): string[] | undefined {
  const list = lists[`${type.toUpperCase()}_FIELDS`]
  return list ? asList(list).map(asText) : undefined
}
