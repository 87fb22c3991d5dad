/** The open agent's models, and which of them is chosen. A pick changes nothing until its connector has confirmed it. */

import { lookUp, t } from '@/i18n'
import { activeBrain, isOpenThread } from '@/net/active-brain'
import { wsSendConfirmed } from '@/net/ws'
import { dotted } from '@/util/agent-label'
import { agentIdOf } from '@/util/brain-id'
import { brainNameOf } from '@/util/brain-name'
import { watchIdentity } from '@/util/identity'
import { newReqId } from '@/util/misc'
import { armPending, clearPending } from '@/util/pending'
import { personTable } from '@/util/person-table'
import { FRAME } from '@/wire/frames'
import type { Down } from '@/wire/types'
import { toast } from '../notify'

export interface ModelStateDeps {
  /** As the cloud has stored it for the open thread; "" stands for the default, here and below. */
  getSelectedModel(): string
  getDefaultModel(): string
  onChange(): void
}

export interface Model {
  id: string
  name: string
  configured: boolean
}

/** All that is known of the open thread. A thread switch makes a new one, and what the old one awaited is void. */
interface Picker {
  /** Those that can be chosen, the ones that are set up first. */
  models: Model[]
  loading: boolean
  offline: boolean
  listed: boolean
  /** When the list may be asked for. While an answer stays away that is later each time: an older cloud has none. */
  askAt: number
  askPauseMs: number
  /** The request whose answer an open menu waits for. */
  refreshId?: string
  wait?: 'running' | 'over'
  /** Confirmed, and not yet stored. */
  confirmed?: string
  pending?: { id: string; since: number; before: string }
}

const LOADING_WAIT_MS = 8000
/** The cloud takes up to 20 s over its last word. */
const ANSWER_WAIT_MS = 22_000
const WAIT_KEY = 'model-list'

/** Id → name. Kept across threads, so that a name does not fall back to its id at every switch. */
const names = personTable<string>('model picker')
/** Thread → the model that was asked for and has had no answer. Its thread may have been left. */
const awaited = personTable<string>('model picker')
export let picker = newPicker()
let deps: ModelStateDeps

export function initModelState(record: ModelStateDeps): void {
  deps = record
}

export function forgetPicker(): void {
  stopWaiting()
  picker = newPicker()
}

export function modelDisplayName(id: string): string {
  return names[id] ?? id
}

/** A confirmation shows at once; when the store has caught up, the store counts again, and with it other devices. */
export function selectedModel(): string {
  return picker.confirmed ?? deps.getSelectedModel()
}

export function defaultLabel(): string {
  const id = deps.getDefaultModel()
  return id ? `${t('model.default')} · ${modelDisplayName(id)}` : t('model.default')
}

/** The stored selection may have changed. When it has become the pick, only the result was lost; else the pick may be. */
export function followStoredModel(): void {
  const stored = deps.getSelectedModel()
  if (picker.confirmed === stored) picker.confirmed = undefined
  const { pending } = picker
  if (!pending) return
  const isStored = pending.id === stored && pending.before !== stored
  if (isStored || isOverdue(pending)) picker.pending = undefined
}

/** Asked with every dashboard until it is there. Nobody tapped for it, so a line that is down is not worth a notice. */
export async function requestModels(): Promise<void> {
  const asking = picker
  if (asking.listed || Date.now() < asking.askAt) return
  asking.askAt = Infinity
  const sent = await wsSendConfirmed({ type: FRAME.LIST_MODELS, agentId: agentIdOf(activeBrain) }, { quiet: true })
  asking.askAt = sent ? Date.now() + asking.askPauseMs : 0
  if (sent) asking.askPauseMs *= 2
}

export async function refreshModels(): Promise<void> {
  const asking = picker
  const reqId = newReqId()
  Object.assign(asking, { refreshId: reqId, offline: false })
  stopWaiting()
  deps.onChange()
  const sent = await wsSendConfirmed({ type: FRAME.LIST_MODELS, agentId: agentIdOf(activeBrain), reqId, refresh: true })
  if (picker !== asking || asking.refreshId !== reqId) return
  if (sent) waitForModels(ANSWER_WAIT_MS)
  else giveUpWaiting()
}

export function applyServerModels({ agentId, items, loading, reqId, status }: Down<'models'>): void {
  if (agentId && agentId !== agentIdOf(activeBrain)) return
  picker.listed ||= !loading
  if (Array.isArray(items)) takeCatalogue(items)
  picker.loading = Boolean(loading)
  picker.offline = status === 'offline'
  if (reqId && reqId === picker.refreshId) {
    picker.refreshId = undefined
    stopWaiting()
  }
  // A stream of answers that keep saying "loading" does not put the end of the wait off.
  if (picker.models.length > 0 || !(picker.loading || picker.refreshId)) stopWaiting()
  else if (!picker.wait) waitForModels(LOADING_WAIT_MS)
  deps.onChange()
}

/** The pick that waits is not sent twice, unless its answer is overdue. */
export async function pickModel(id: string): Promise<void> {
  const picking = picker
  const thread = activeBrain
  const samePerson = watchIdentity()
  if (picking.pending?.id === id && !isOverdue(picking.pending)) return
  const before = deps.getSelectedModel()
  if (!(await wsSendConfirmed({ type: FRAME.SET_MODEL, brain: thread, modelId: id })) || !samePerson()) return
  awaited[thread] = id
  picking.pending = { id, since: Date.now(), before }
  deps.onChange()
}

/** True when the open thread's model was switched. "ok" alone does not say so: the connector must be using it. */
export function takeModelResult(result: Down<'set_model_result'>): boolean {
  const { brain: thread = activeBrain, modelId, ok, actualModel, reason, message } = result
  if (modelId === undefined) return false
  const wasAwaited = awaited[thread] === modelId
  if (wasAwaited) delete awaited[thread]
  const done = ok === true && (modelId === '' || actualModel === modelId)
  const name = modelDisplayName(modelId) || t('model.default')
  const words = done ? t('model.switched', { name }) : (lookUp(`model.reason.${reason}`) ?? t('model.reason.generic'))
  if (!isOpenThread(thread)) {
    if (wasAwaited && !done) toast(dotted(brainNameOf(thread), message || words))
    return false
  }
  if (picker.pending?.id === modelId) picker.pending = undefined
  if (done) picker.confirmed = modelId
  toast(message || words)
  followStoredModel()
  deps.onChange()
  return done
}

/** The cloud has echoed the open thread's settings: that is newer than any confirmation before it. */
export function applyServerModelId(): void {
  picker.confirmed = undefined
  followStoredModel()
  deps.onChange()
}

function isOverdue({ since }: { since: number }): boolean {
  return Date.now() - since >= ANSWER_WAIT_MS
}

function newPicker(): Picker {
  return { models: [], loading: false, offline: false, listed: false, askAt: 0, askPauseMs: ANSWER_WAIT_MS }
}

function takeCatalogue(items: NonNullable<Down<'models'>['items']>): void {
  const models: Model[] = []
  for (const { id, name = id, available, configured } of items) {
    if (!id) continue
    names[id] = name || id
    if (available !== false) models.push({ id, name: name || id, configured: Boolean(configured) })
  }
  picker.models = models.sort((a, b) => Number(b.configured) - Number(a.configured))
}

function waitForModels(ms: number): void {
  picker.wait = 'running'
  armPending(WAIT_KEY, ms, giveUpWaiting)
}

function giveUpWaiting(): void {
  Object.assign(picker, { refreshId: undefined, wait: 'over' })
  deps.onChange()
}

function stopWaiting(): void {
  clearPending(WAIT_KEY)
  picker.wait = undefined
}
