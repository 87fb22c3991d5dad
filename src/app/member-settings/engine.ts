/** What the open member runs on. A secret is sent once and never shown back: only that one is on file, and its mask. */

import { dashReceived } from '@/util/brain-name'
import './member-settings.css'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { type Child, eraseField, h, setAttr, setText } from '@/ui/dom'
import { secretField, textField } from '@/ui/fields'
import { toast } from '@/ui/notify'
import { createRefill } from '@/ui/refill'
import { addSettingRow } from '@/ui/setting-rows'
import { engName } from '@/util/eng-name'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { BackendType, MemberBackend } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '../account'
import { brainSettingsCache } from '../brain-settings'

const ENGINE_TYPES = [
  ['claude-sub', 'eng.opt.sub'],
  ['claude-token', 'eng.opt.token'],
  ['anthropic-api', 'eng.opt.api'],
] as const

let panel: ReturnType<typeof createPanel> | undefined
/** The open thread's; nothing while it has sent none. */
let curBackend: MemberBackend | undefined

export function initEnginePanel(): void {
  panel = createPanel()
  addSettingRow('engine', panel.el, panel.draw, panel.startOver)
  followEngineOfThread()
}

/** Every new connection repeats the record, as when somebody comes back from copying the secret in another app. */
export function renderEngine(backend: MemberBackend): void {
  const repeated = JSON.stringify(backend) === JSON.stringify(curBackend)
  curBackend = backend
  if (!repeated || !panel?.isEntering()) panel?.showCurrent()
}

/** Neither a typed secret nor the record of one member follows to the next. */
export function followEngineOfThread(): void {
  curBackend = brainSettingsCache[activeBrain]?.backend
  panel?.startOver()
}

onWipe('engine settings', () => {
  curBackend = undefined
  panel?.startOver()
  panel?.draw('')
})

function createPanel() {
  const label = h('label', { id: 'englbl', class: 'lbl', for: 'engtype' })
  const options = ENGINE_TYPES.map(([value, text]) => ({ text, el: h('option', { value }) }))
  const select = h('select', { id: 'engtype', onchange: () => void onPick() }, ...options.map(({ el }) => el))
  const key = secretField('eng.key_ph', { id: 'engkey', 'data-i18n-ph': null })
  const base = textField('eng.base_ph', { id: 'engbase', inputmode: 'url', dir: 'auto' })
  const save = h('button', { type: 'button', id: 'engsave', class: 'cfmbtn cfmok', onclick: () => void onSave() })
  const secret = h('div', { id: 'engsecret', class: 'form', oninput: () => (entering = true) }, key, base, save)
  const status = h('div', { id: 'engstatus', role: 'status' })
  const refill = createRefill(status)
  const el = h('div', { id: 'enggrp', class: 'grp' }, label, select, secret, status)
  const picked = () => ENGINE_TYPES[select.selectedIndex]?.[0] ?? 'claude-sub'
  const onFile = () => Boolean(curBackend?.slots?.[picked()]?.set)
  /** Something was chosen or typed, and is not sent yet. */
  let entering = false

  return { el, draw, showCurrent, startOver, isEntering: () => entering }

  /** Only texts: a dashboard leaves alone what is being chosen or typed. */
  function draw(name: string): void {
    setText(label, name + t('eng.label_suffix'))
    for (const { el, text } of options) setText(el, t(text))
    setAttr(base, 'placeholder', t('eng.base_ph'))
    setText(save, t('eng.save'))
    drawState()
  }

  function drawState(): void {
    const waiting = t(dashReceived() ? 'agentset.engine_none' : 'read.loading')
    setAttr(key, 'placeholder', t(onFile() ? 'eng.key_ph_set' : 'eng.key_ph'))
    refill(curBackend ?? waiting, () => (curBackend ? statusLines(curBackend) : [h('p', null, waiting)]))
  }

  function startOver(): void {
    if (key.value) eraseField(key)
    base.value = ''
    showCurrent()
  }

  function showCurrent(): void {
    entering = false
    select.disabled = !curBackend
    select.value = curBackend?.current ?? 'claude-sub'
    syncEngSecretUI()
  }

  function syncEngSecretUI(): void {
    const apiSlot = curBackend?.slots?.['anthropic-api']
    secret.hidden = picked() === 'claude-sub'
    base.hidden = picked() !== 'anthropic-api'
    if (apiSlot) base.value = apiSlot.baseUrl ?? ''
    drawState()
  }

  /** The subscription needs no secret, so choosing it is enough. */
  async function onPick(): Promise<void> {
    syncEngSecretUI()
    entering = picked() !== 'claude-sub'
    if (entering) return
    if (!blockIfNotLoggedIn() && (await send('claude-sub'))) toast(t('eng.switched_sub'))
    else showCurrent()
  }

  async function onSave(): Promise<void> {
    if (blockIfNotLoggedIn()) return
    const type = picked()
    const typed = key.value.trim()
    if (!typed && !onFile()) return toast(t('eng.need_secret'))
    const baseUrl = type === 'anthropic-api' ? base.value.trim() : undefined
    if (!(await send(type, { secret: typed || undefined, baseUrl }))) return
    entering = false
    eraseField(key)
    toast(t('eng.saved_switch', { name: engName(type) }))
  }
}

function send(backendType: BackendType, secrets?: { secret?: string; baseUrl?: string }): Promise<boolean> {
  return wsSendForCurrentIdentity({ type: FRAME.SET_BACKEND, brain: activeBrain, backendType, ...secrets })
}

function statusLines({ current = 'claude-sub', remote, slots = {} }: MemberBackend): Child[] {
  const { 'claude-token': token, 'anthropic-api': api } = slots
  const isolated = (text = '') => h('bdi', null, text || '✓')
  const forward = api?.baseUrl ? [t('eng.api_forward'), isolated(api.baseUrl), '）'] : []
  return [
    h('p', null, t('eng.cur'), h('b', null, engName(current))),
    remote && h('p', null, t('eng.remote_note')),
    token?.set && h('p', null, t('eng.token_recorded'), isolated(token.mask)),
    api?.set && h('p', null, t('eng.api_recorded'), isolated(api.mask), ...forward),
    current === 'anthropic-api' && h('p', { class: 'warn' }, t('eng.api_billing_warn')),
  ]
}
