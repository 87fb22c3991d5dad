/**
 * What may be done and said about a person's own provider key. The cloud is the only authority: all of it rests on the
 * dashboard's `byoKey`, never on a send having succeeded. Pure, and without texts of its own.
 */

import type { MessageKey, Vars } from '@/i18n'
import { asList, asRecord, asText } from '@/util/read'
import type { ByoKey } from '@/wire/types'

/** Nothing while the cloud has not said. */
export type KeyRecord = Partial<ByoKey> | undefined

/** Of the last connect or switch. */
export type ByoPhase = '' | 'sending' | 'fail'
export type ForgetPhase = '' | 'sending' | 'done' | 'kept'

export interface Choice {
  provider: string
  /** Empty leaves it to the cloud. */
  model: string
}

export interface Provider {
  id: string
  label: string
  keyPrefix?: string
}

/** One line under a control: `pre`, the text of `key`, `post`. The cloud's own words pass as they came. */
export interface ByoLine {
  kind: string
  tone?: 'ok' | 'warn'
  pre?: string
  key?: MessageKey
  params?: Vars
  post?: string
}

interface StatusFacts {
  isByo: boolean
  phase?: ByoPhase
  failMsg?: string
  /** The model that answered the last turn, and the one that was chosen. */
  live?: string
  sel?: string
  liveLabel?: string
  selLabel?: string
  cloudSet?: boolean | null
}

/** The cloud keeps no more of a model's name. */
export const BYO_MODEL_MAX = 80

const NOTHING: ByoLine = { kind: 'none' }

/** Null when the cloud did not say, which is never taken for no. */
export function cloudKeySet(byoKey: KeyRecord): boolean | null {
  return typeof byoKey?.set === 'boolean' ? byoKey.set : null
}

export function normByoModel(model = ''): string {
  return model.trim().slice(0, BYO_MODEL_MAX)
}

export function receiptLanded(byoKey: KeyRecord, sent: Choice | undefined): boolean {
  if (!cloudKeySet(byoKey) || !sent) return false
  if (sent.provider && byoKey?.provider !== sent.provider) return false
  return !sent.model || normByoModel(byoKey?.model) === normByoModel(sent.model)
}

/** Tells a key from the one that takes its place. The cloud shows it only of the key in use. */
export function keyMask(byoKey: KeyRecord, provider = byoKey?.provider ?? ''): string | undefined {
  return isInUse(byoKey, provider) ? byoKey?.mask : undefined
}

/** Null from a cloud that does not report them. An empty list may also mean that it cannot read its store just now. */
export function savedProviders(byoKey: KeyRecord): string[] | null {
  return byoKey?.saved ?? null
}

/** Whether a model of `provider` can be had without pasting its key again. */
export function canSwitchNow(byoKey: KeyRecord, provider: string): boolean {
  const saved = savedProviders(byoKey)
  return provider !== '' && (saved?.length ? saved.includes(provider) : isInUse(byoKey, provider))
}

export function providerTag(byoKey: KeyRecord, provider: string): 'inuse' | 'saved' | '' {
  if (!provider) return ''
  if (isInUse(byoKey, provider)) return 'inuse'
  return savedProviders(byoKey)?.includes(provider) ? 'saved' : ''
}

/** Deleting still works while the store cannot be read, and is then the only way to revoke a key. */
export function canForget(byoKey: KeyRecord, provider: string): boolean {
  const saved = savedProviders(byoKey)
  return provider !== '' && saved !== null && (saved.length === 0 || saved.includes(provider))
}

/** `armed` names a provider, so that a first tap on one can never delete the key of another. */
export function forgetTap(armed: string, provider: string): { armed: string; send: boolean } {
  const send = provider !== '' && armed === provider
  return { armed: send ? '' : provider, send }
}

export function forgetLanded(byoKey: KeyRecord, sentProvider: string): boolean {
  const saved = savedProviders(byoKey)
  if (!sentProvider || !saved) return false
  return saved.length > 0 ? !saved.includes(sentProvider) : cloudKeySet(byoKey) === false
}

/** Under the provider select. The answer to a deletion goes before what is known of the provider. */
export function byoProvSay(byoKey: KeyRecord, want: string, forgetPhase: ForgetPhase = '', forgetMsg = ''): ByoLine {
  if (forgetPhase === 'kept' && forgetMsg) return { kind: 'kept', tone: 'warn', pre: forgetMsg }
  if (forgetPhase === 'done') return { kind: 'done', tone: 'ok', key: 'byoforget.done' }
  if (forgetPhase === 'sending') return { kind: 'sending', key: 'byoforget.sending' }
  const saved = savedProviders(byoKey)
  const unsaved = want && saved?.length && !saved.includes(want)
  return unsaved ? { kind: 'nosaved', tone: 'warn', key: 'byoprov.no_saved_key' } : NOTHING
}

/** Under the key field: to whom the key will go, and why. */
export function provHint(facts: { hasKey: boolean; detected: boolean; picked: boolean; name: string }): ByoLine {
  const { hasKey, detected, picked, name } = facts
  if (!hasKey) return NOTHING
  if (!detected && !picked) return { kind: 'unknown', tone: 'warn', pre: '🔎 ', key: 'byoprov.unknown' }
  const kind = detected ? 'detected' : 'picked'
  return { kind, tone: 'ok', pre: '✓ ', key: `byoprov.${kind}`, params: { name } }
}

/** In the order of their evidence: a finished turn, the cloud's refusal, our own send, the cloud's record. */
export function byoStatus(facts: StatusFacts): ByoLine {
  const { isByo, phase, failMsg, live = '', sel = '', liveLabel = live, selLabel = sel, cloudSet } = facts
  if (!isByo) return NOTHING
  if (live && (!sel || sel === live)) return { kind: 'inuse', tone: 'ok', pre: `✓ ${liveLabel}` }
  if (live) {
    return { kind: 'mismatch', tone: 'warn', key: 'byostatus.mismatch', params: { real: liveLabel, sel: selLabel } }
  }
  if (phase === 'fail') {
    return { kind: 'fail', tone: 'warn', pre: '❌ ', key: 'byostatus.failed', post: failMsg && ` · ${failMsg}` }
  }
  if (phase === 'sending') return { kind: 'sending', pre: '⏳ ', key: 'byostatus.sending' }
  if (!cloudSet) return { kind: 'set', pre: `🔑 ${selLabel}` }
  return { kind: 'connected', tone: 'ok', pre: selLabel ? `🔗 ${selLabel} · ` : '🔗 ', key: 'byostatus.connected' }
}

/** Providers without their models, from a dashboard or from storage. */
export function provListOf(raw: unknown): Provider[] {
  return asList(raw).flatMap((entry) => {
    const { id, label, keyPrefix } = asRecord(entry)
    if (!asText(id)) return []
    return { id: asText(id), label: asText(label) || asText(id), keyPrefix: asText(keyPrefix) || undefined }
  })
}

export function pickProvList(dashList: unknown, cached: unknown): Provider[] {
  const fresh = provListOf(dashList)
  return fresh.length > 0 ? fresh : provListOf(cached)
}

function isInUse(byoKey: KeyRecord, provider: string): boolean {
  return cloudKeySet(byoKey) === true && byoKey?.provider === provider
}
