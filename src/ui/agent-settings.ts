/** The settings sheet of the open thread. Its rows come from their blocks, by way of `setting-rows`. */

import './agent-settings.css'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { brainNameOf } from '@/util/brain-name'
import { table } from '@/util/table'
import { h, setAttr, setText } from './dom'
import { addSettingRow, drawSettingRows, foldSettingRows, settingRows } from './setting-rows'
import { openSheet, type Sheet, sheetHead } from './sheet'

export interface AgentSettingsDeps {
  /** The cloud has a key to push notifications with. */
  cloudCanPush(): boolean
}

const BRAIN_EMOJI = table({ orlavo: ' 🌧️', merivo: ' ☁️' })

let sheet: Sheet | undefined
/** Read as the sheet opens: the browser takes longer over that answer than we do over a whole dashboard. */
let mayNotify = false

export function initAgentSettings({ cloudCanPush }: AgentSettingsDeps): void {
  const note = h('p', { id: 'agentset-pushwait-note', class: 'grpnote' })
  addSettingRow('note', note, () => {
    note.toggleAttribute('hidden', !mayNotify || cloudCanPush())
    setText(note, t('bench.notify_subwait'))
  })
}

export function openAgentSet(): void {
  if (sheet) return
  mayNotify = globalThis.Notification?.permission === 'granted'
  drawSettingRows(brainNameOf(activeBrain))
  const close = () => sheet?.close()
  sheet = openSheet(
    { id: 'agentset', label: title(), onClose },
    sheetHead(title(), close, 'agentsetClose'),
    settingRows(),
  )
}

/** Cheap when nothing changed, and nothing at all while the sheet is closed. */
export function updateSettingLabels(): void {
  const heading = sheet?.panel.querySelector('h2')
  if (!sheet || !heading) return
  setText(heading, title())
  setAttr(sheet.panel, 'aria-label', title())
  drawSettingRows(brainNameOf(activeBrain))
}

function onClose(): void {
  sheet = undefined
  foldSettingRows()
}

function title(): string {
  return brainNameOf(activeBrain) + (BRAIN_EMOJI[activeBrain] ?? '') + t('agentset.title_suffix')
}
