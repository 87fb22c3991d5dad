/** Turns a field list into a record type: keys and optionality come from the list, values from one dictionary. */

import type { FieldName } from '../field-pick'
import type { FileRef, QuoteRef, TurnId } from './conversation'

/**
 * The record of `List`, without `type`. `Own` states the fields whose value or optionality is particular to this
 * record, and may name only listed ones. `Sometimes` names the unmarked fields that senders may leave out.
 */
export type Listed<
  List extends readonly string[],
  Own extends { [K in keyof Own]: K extends FieldName<List[number]> ? unknown : never } = Bare,
  Sometimes extends List[number] = never,
> = Flat<
  { [K in Exclude<List[number], `${string}?` | 'type' | Sometimes | keyof Own>]: ValueOf<K> } & {
    [K in Exclude<FieldName<Extract<List[number], `${string}?` | Sometimes>>, 'type' | keyof Own>]?: ValueOf<K>
  } & Own
>

/** A frame with nothing but its name, or with nothing that a receiver may rely on. */
export type Bare = Record<never, never>

/** A record whose inside is not the contract's business. */
export type Opaque = Record<string, unknown>

/** One value of an enumeration. */
export type OneOf<Values extends readonly string[]> = Values[number]

/** Makes the editor show the fields instead of the recipe. */
type Flat<T> = { [K in keyof T]: T[K] } & {}

/** A field holds text unless it is named below, or in the `Own` of its record. */
type ValueOf<Name> = Name extends keyof Values
  ? Values[Name]
  : Name extends Time | Amount
    ? number
    : Name extends YesNo
      ? boolean
      : Name extends Texts
        ? string[]
        : Name extends Mark
          ? 1
          : string

interface Values {
  turn: TurnId
  quote: QuoteRef
  files: FileRef[]
}

/** Epoch milliseconds. */
type Time =
  | 'at'
  | 'ts'
  | `${'start' | 'started' | 'end' | 'status' | 'created' | 'clientCreated' | 'expires'}At`
  | `${'checked' | 'removed' | 'receipt' | 'lastEvent' | 'lastAlive'}At`

type Amount =
  | `${string}Ms`
  | 'durSec'
  | 'delaySeconds'
  | 'waitedMin'
  | 'elapsed'
  | 'seq'
  | 'rs'
  | 'compactSeq'
  | 'resetEpoch'
  | 'generation'
  | 'i'
  | 'n'
  | 'position'
  | 'ahead'
  | 'depth'
  | 'step'
  | 'steps'
  | 'wave'
  | 'total'
  | 'max'
  | 'attempt'
  | 'attempts'
  | 'turns'
  | `tokens${'' | 'In' | 'Out'}`
  | `${'pre' | 'post'}Tokens`
  | `cache${'Read' | 'Create'}`
  | 'costUsd'
  | 'size'
  | 'rate'
  | 'segs'
  | 'buf'
  | 'samples'
  | 'peak'
  | 'retry_count'
  | 'filesFailed'
  | 'fileCount'
  | 'lanesTotal'
  | 'dropped'
  | 'copies'
  | 'line'
  | 'os'
  | 'ol'
  | 'ns'
  | 'nl'

type YesNo =
  | 'ok'
  | 'on'
  | 'allow'
  | 'auto'
  | 'online'
  | 'busy'
  | 'running'
  | 'done'
  | 'cancelled'
  | 'chat'
  | 'complete'
  | 'truncated'
  | 'reconcile'
  | 'gap'
  | 'dup'
  | 'dedup'
  | 'sys'
  | 'visible'
  | 'refresh'
  | 'loading'
  | 'available'
  | 'configured'
  | 'current'
  | 'permDeferred'
  | 'utteranceGroupEnd'
  | 'hasStream'
  | 'foreground'
  | 'engine_running'
  | 'session_active'
  | 'interrupted'
  | 'retryable'
  | 'failClosed'
  | 'watchdog'
  | 'recurring'
  | 'wakeTurn'
  | 'noContinue'
  | 'idemComplete'
  | 'embedded'
  | 'pairingOnly'
  | 'ephemeralRuntime'
  | 'taskAck'
  | 'isDefault'
  | 'duplex'

type Texts = 'ids' | 'reqIds' | 'aliases' | 'lines' | 'handoff' | `input${'Uuids' | 'Dropped' | 'Uncertain'}`

/** Present as 1 or not at all. */
type Mark =
  | `${'compact' | 'helperStop' | 'ctx' | 'diff'}Ok`
  | `${'compact' | 'ctx'}Report`
  | `live${'Chat' | 'Files'}`
  | 'helperStop'
  | 'taskProbe'
  | 'diffFetch'
  | 'compacting'
  | 'cut'
