/** Our side of the own-key connection: what was asked of the cloud, and what it has answered. No key is kept here. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { getBackend, saveBackend } from '@/net/backend'
import { connAccepted, thisConn } from '@/net/conn-epoch'
import { local } from '@/net/storage'
import { afterTab, TAB_ID } from '@/net/tabs'
import { isByoKeyArriving, onByoKeySettled, sendByoClearOnce, sendByoKeyOnce, sendByoSwitchOnce } from '@/net/ws'
import {
  type ByoLine,
  type ByoPhase,
  byoStatus,
  type Choice,
  canSwitchNow,
  cloudKeySet,
  keyMask,
  normByoModel,
  receiptLanded,
} from '@/ui/byo-connect'
import { callOffForget, isForgotten } from '@/ui/byo-forget'
import { toast } from '@/ui/notify'
import { dashReceived } from '@/util/brain-name'
import { armPending } from '@/util/pending'
import { asRecord, asText, parseJson } from '@/util/read'
import { onWipe } from '@/util/wipe'
import type { Down } from '@/wire/types'
import { chooseBackend } from '../onboard/choice'
import { byoModelLabel, getByoKey } from './offers'

interface ByoState {
  phase: ByoPhase
  failMsg: string
  /** The key that was in use when that one was refused. */
  maskAtFail?: string
  /** What awaits its receipt, or has had it. */
  sent: Choice | undefined
  /** The way back to the included quota awaits its receipt. */
  clearing: boolean
  /** The model that answered the last turn on the own key. */
  liveModel: string
}

const AT_REST: ByoState = { phase: '', failMsg: '', sent: undefined, clearing: false, liveModel: '' }
const CONNECTED_TOAST_MS = 2000
const INCLUDED_TOAST_MS = 4500
const LOST_TOAST_MS = 8000
/**
 * Names the tab that has handed over a key, until the cloud has it, and the choice, where the cloud's record will then
 * change. The key itself is never stored.
 */
const KEY_MARK = 'ew_key_under_way'
/** Should the request be lost, the key goes on being billed; after this the dashboard may say so again. */
const CLEAR_WAIT_MS = 10_000

let changed = () => {}
/** The connection that took the switch that awaits its receipt; none while there was no line. */
let takenBy: object | undefined
let hasSoughtLostKey = false
export let byo: Readonly<ByoState> = AT_REST

onWipe('quota, depth, own key and push', () => {
  byo = AT_REST
})

export function onByoChange(callback: () => void): void {
  changed = callback
}

/** Nothing on the included quota. */
export function storedChoice(): Choice | undefined {
  return getBackend()?.mode === 'byo' ? lastChoice() : undefined
}

/** It outlasts the way back to the included quota. */
export function lastChoice(): Choice {
  const { provider = '', model = '' } = getBackend() ?? {}
  return { provider, model }
}

/** False when nothing was sent. The key goes out once: now, or when the line is next open. */
export async function connectKey(key: string, choice: Choice): Promise<boolean> {
  const config = configOf(choice)
  update({ liveModel: '' })
  if (!(await chooseBackend(config))) return false
  callOffForget(choice.provider)
  local.setJson(KEY_MARK, { tab: TAB_ID, ...(!receiptLanded(getByoKey(), choice) && choice) })
  onByoKeySettled((forgotten) => {
    if (!isByoKeyArriving()) local.remove(KEY_MARK)
    if (forgotten && forgotten === byo.sent?.provider) update(AT_REST)
    else if (!forgotten) followByoKey()
  })
  sendByoKeyOnce({ key, provider: config.provider, model: config.model })
  takenBy = undefined
  awaitReceipt(choice)
  toast(t('brain.now_byo'), CONNECTED_TOAST_MS)
  return true
}

/** To a provider whose key the cloud has or is about to get, over the line as it is. False when it has none. */
export function byoSwitchTo(choice: Choice): boolean {
  if (!canSwitchNow(getByoKey(), choice.provider) && !isByoKeyArriving(choice.provider)) return false
  sendByoSwitchOnce(choice)
  store(choice)
  takenBy = connAccepted() ? thisConn() : undefined
  awaitReceipt(choice)
  return true
}

/** The only road on which a clear frame is sent. */
export async function useIncludedQuota(): Promise<boolean> {
  if (!(await chooseBackend(configOf(undefined)))) return false
  const keyLost = isByoKeyArriving()
  sendByoClearOnce()
  update({ ...AT_REST, clearing: true })
  armPending('own-key-clear', CLEAR_WAIT_MS, () => update({ clearing: false }))
  if (keyLost) sayKeyLost()
  else toast(t('brain.now_free'), INCLUDED_TOAST_MS)
  return true
}

/** Unless a change awaits its answer, the stored choice is the dashboard's: nobody reads "included" while they pay. */
export function followByoKey(): void {
  const byoKey = getByoKey()
  const set = cloudKeySet(byoKey)
  if (dashReceived() && !hasSoughtLostKey) seekLostKey()
  const mayHaveCome = byo.phase === 'sending' && !isByoKeyArriving()
  if (mayHaveCome && receiptLanded(byoKey, byo.sent)) update({ phase: '' })
  else if (mayHaveCome && !isStillComing(byo.sent)) update({ phase: '', sent: undefined })
  // Another device has connected a good one.
  const mask = keyMask(byoKey)
  if (byo.phase === 'fail' && mask && mask !== byo.maskAtFail) update(AT_REST)
  if (byo.clearing && set === false) update({ clearing: false })
  if (set === null || byo.phase === 'sending' || byo.clearing) return

  const inUse = set ? { provider: byoKey?.provider ?? '', model: byoKey?.model ?? '' } : undefined
  if (JSON.stringify(inUse) !== JSON.stringify(storedChoice()) && store(inUse)) update({ liveModel: '' })
}

export function noteRefusal(failMsg: string): void {
  update({ phase: 'fail', failMsg, maskAtFail: keyMask(getByoKey()) })
}

export function noteByoUsage({ brain, model = '' }: Partial<Down<'usage'>>): void {
  const isOurs = (brain || activeBrain) === 'assistant'
  if (storedChoice() && isOurs && model.trim()) update({ liveModel: normByoModel(model) })
}

export function statusLine(): ByoLine {
  const stored = storedChoice()
  const provider = stored?.provider ?? ''
  const sel = normByoModel(stored?.model || getByoKey()?.model)
  return byoStatus({
    // After a refused first key the choice falls back to the included quota; the reason must stay to be read.
    isByo: stored !== undefined || byo.phase === 'fail',
    phase: byo.phase,
    failMsg: byo.failMsg,
    live: byo.liveModel,
    sel,
    liveLabel: byoModelLabel(provider, byo.liveModel),
    selLabel: byoModelLabel(provider, sel),
    cloudSet: cloudKeySet(getByoKey()),
  })
}

/** A page that ended too early took its new key along. The next one says so. */
function seekLostKey(): void {
  hasSoughtLostKey = true
  const mark = local.get(KEY_MARK)
  const { tab, provider, model } = asRecord(parseJson(mark))
  if (!tab) return
  afterTab(asText(tab), () => {
    if (local.get(KEY_MARK) !== mark) return
    const hasCome = provider && receiptLanded(getByoKey(), { provider: asText(provider), model: asText(model) })
    if (hasCome) local.remove(KEY_MARK)
    else sayKeyLost()
  })
}

function sayKeyLost(): void {
  local.remove(KEY_MARK)
  noteRefusal(t('byo.lost'))
  toast(t('byo.lost'), LOST_TOAST_MS)
}

function awaitReceipt(sent: Choice): void {
  update({ ...AT_REST, phase: 'sending', sent })
}

/** A request that its line took along is made again, where that needs no key. */
function isStillComing(sent: Choice | undefined): boolean {
  if (!sent || isForgotten(sent.provider)) return false
  const wasLost = takenBy !== undefined && takenBy !== thisConn()
  takenBy = thisConn()
  if (!wasLost) return true
  const needsNoKey = canSwitchNow(getByoKey(), sent.provider)
  if (needsNoKey) sendByoSwitchOnce(sent)
  return needsNoKey
}

function update(change: Partial<ByoState>): void {
  byo = { ...byo, ...change }
  changed()
}

/** False in the local mode, whose choice stays as it is. */
function store(choice: Choice | undefined): boolean {
  const stored = getBackend()
  if (stored?.mode === 'local') return false
  saveBackend({ ...stored, ...configOf(choice) })
  return true
}

function configOf(choice: Choice | undefined) {
  const { provider, model } = choice ?? lastChoice()
  return { mode: choice ? 'byo' : 'cloud', provider: provider || undefined, model: model || undefined }
}
