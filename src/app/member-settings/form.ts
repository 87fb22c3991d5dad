/** Adds a member, edits the open one, or lets it go. The form keeps what was typed until the server has confirmed. */

import { type MessageKey, t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { eraseField, h, setAttr, setText, VERBATIM } from '@/ui/dom'
import { labelled, secretField } from '@/ui/fields'
import { setError, toast } from '@/ui/notify'
import { createRefill } from '@/ui/refill'
import { brainNameOf } from '@/util/brain-name'
import { armPending } from '@/util/pending'
import { FRAME } from '@/wire/frames'
import type { DiscoveredAgent, Down, UpFrame } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '../account'
import { type Draft, discoveredChip, templateChips, uniqueMemberId } from './chips'

export type MemberForm = ReturnType<typeof createMemberForm>

const CONFIRMATION_WAIT_MS = 10_000
const TIMEOUT_ERROR_MS = 8000

export function createMemberForm(getMemberIds: () => string[]) {
  const input = (id: string, dir = 'ltr') => h('input', { ...VERBATIM, id, class: 'field', dir })
  const option = (value: string, text: MessageKey) => h('option', { value, 'data-i18n': text }, t(text))
  const kinds = [option('local', 'member.type_local'), option('remote', 'member.type_remote')]
  const type = h('select', { id: 'm_type', class: 'field', onchange: draw }, ...kinds)
  const fields = {
    id: input('m_id'),
    name: input('m_name', 'auto'),
    self: h('textarea', { id: 'm_self', class: 'field', rows: 3, dir: 'auto' }),
    cwd: input('m_cwd'),
    endpoint: input('m_endpoint'),
    token: secretField('member.token_ph', { id: 'm_token', 'data-i18n-ph': null }),
  }
  const cwdRow = labelled('agentadv.cwd', fields.cwd)
  const endpointRow = labelled('member.endpoint_label', fields.endpoint)
  const templates = h('div', { id: 'mtemplates', class: 'mchips' })
  const found = h('div', { id: 'mdiscover', class: 'mchips' })
  const [refillTemplates, refillFound] = [createRefill(templates), createRefill(found)]
  const save = h('button', { type: 'button', id: 'membersave', class: 'cfmbtn cfmok', onclick: () => void onSave() })
  const form = h(
    'div',
    { id: 'memberform', class: 'form', hidden: true },
    templates,
    found,
    labelled('agentadv.kind', type),
    labelled('member.id_label', fields.id),
    labelled('cagent.add.name_label', fields.name),
    labelled('member.self_label', fields.self),
    cwdRow,
    endpointRow,
    fields.token,
    save,
  )
  const keys = [
    formKey('memberadd', 'cagent.add.go', onAdd),
    formKey('memberedit', 'member.edit_btn', () => void onEdit()),
    formKey('memberdel', 'agentadv.remove', () => void onDelete()),
  ]
  const el = h('div', { id: 'membergrp', class: 'form' }, h('div', { class: 'cfmacts' }, ...keys), form)

  let discovered: DiscoveredAgent[] = []
  /** The member whose configuration was asked for. */
  let asked: string | undefined
  /** The member whose configuration the fields hold. Only that one may be saved over. */
  let editing: { id: string; hasToken?: boolean } | undefined

  draw()
  return { el, draw, close, endEdit, fillMemberEditForm, takeDiscovered }

  function draw(): void {
    const remote = type.value === 'remote'
    const taken = getMemberIds()
    for (const locked of [type, fields.id]) locked.toggleAttribute('disabled', editing !== undefined)
    cwdRow.toggleAttribute('hidden', remote)
    for (const part of [endpointRow, fields.token]) part.toggleAttribute('hidden', !remote)
    templates.toggleAttribute('hidden', editing !== undefined)
    found.toggleAttribute('hidden', editing !== undefined || discovered.length === 0)
    refillTemplates(null, () => templateChips(startFrom))
    refillFound([discovered, taken], () => discovered.map((agent) => discoveredChip(agent, taken, startFrom)))
    setAttr(fields.token, 'placeholder', t(editing?.hasToken ? 'member.token_ph_keep' : 'member.token_ph'))
    setText(save, t(editing ? 'member.save_edit' : 'member.join_btn'))
  }

  /** Back to adding. What `values` does not name is emptied. */
  function resetMemberForm(values: Partial<Record<string, unknown>> = {}): void {
    asked = editing = undefined
    if (fields.token.value) eraseField(fields.token)
    for (const [name, field] of Object.entries(fields)) field.value = String(values[name] ?? '')
    draw()
  }

  function close(): void {
    form.hidden = true
    resetMemberForm()
  }

  function endEdit(): void {
    if (asked || editing) close()
  }

  function takeDiscovered(agents: DiscoveredAgent[]): void {
    discovered = agents
    draw()
  }

  function startFrom({ id, name, self, remote }: Draft): void {
    type.value = remote ? 'remote' : 'local'
    resetMemberForm({ id: uniqueMemberId(id, getMemberIds()), name, self })
  }

  function fillMemberEditForm({ brain, config }: Down<'brain_config'>): void {
    if (!config || brain !== asked || brain !== activeBrain) return
    const { name, self, cwd, endpoint, isLocal, hasToken } = config
    type.value = isLocal ? 'local' : 'remote'
    resetMemberForm({ id: brain, name, self, cwd, endpoint })
    editing = { id: brain, hasToken }
    form.hidden = false
    draw()
  }

  function onAdd(): void {
    const wasAdding = !form.hidden && !asked && !editing
    close()
    if (wasAdding) return
    form.hidden = false
    void wsSendForCurrentIdentity({ type: FRAME.DISCOVER_AGENTS })
  }

  async function onEdit(): Promise<void> {
    const brain = activeBrain
    if (await wsSendForCurrentIdentity({ type: FRAME.GET_BRAIN_CONFIG, brain })) asked = brain
  }

  async function onSave(): Promise<void> {
    if (blockIfNotLoggedIn()) return
    const typed = (field: keyof typeof fields) => fields[field].value.trim()
    const remote = type.value === 'remote'
    const id = typed('id')
      .toLowerCase()
      .replace(/[^a-z0-9_-]/g, '')
    if (!typed('name')) return toast(t('member.need_name'))
    if (!editing && !id) return toast(t('member.need_id'))
    if (remote && !typed('endpoint')) return toast(t('member.need_endpoint'))

    // An empty token keeps the stored one; an empty directory clears it.
    const place = remote
      ? { endpoint: typed('endpoint'), token: typed('token') || undefined }
      : { cwd: editing ? typed('cwd') : typed('cwd') || undefined }
    const patch = { name: typed('name'), self: typed('self'), ...place }
    await sendWatched(
      'member',
      editing
        ? { type: FRAME.UPDATE_BRAIN, brain: editing.id, patch }
        : { type: FRAME.ADD_BRAIN, brain: { id, ...patch } },
    )
  }
}

async function onDelete(): Promise<void> {
  const brain = activeBrain
  if (blockIfNotLoggedIn() || !confirm(t('member.confirm_del', { name: brainNameOf(brain) }))) return
  await sendWatched('member_rm', { type: FRAME.REMOVE_BRAIN, brain })
}

async function sendWatched(watchdog: string, frame: UpFrame): Promise<void> {
  if (!(await wsSendForCurrentIdentity(frame))) return
  armPending(watchdog, CONFIRMATION_WAIT_MS, () => setError(t('member.timeout'), TIMEOUT_ERROR_MS))
}

function formKey(id: string, text: MessageKey, onclick: () => void): HTMLElement {
  return h('button', { type: 'button', id, class: 'cfmbtn', 'data-i18n': text, onclick }, t(text))
}
