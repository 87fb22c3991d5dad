/** The row that shows an agent's working directory in full, and copies it on a tap. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { agentRowOf } from '@/util/brain-name'
import { copyText } from '@/util/clipboard'
import { asText } from '@/util/read'
import { h } from './dom'
import { createRefill } from './refill'
import { addSettingRow } from './setting-rows'

const COPIED_MS = 2000

export function initAgentCwd(): void {
  const row = h('div', { id: 'agcwdgrp', class: 'grp' })
  const refill = createRefill(row)
  addSettingRow('directory', row, () => {
    const path = asText(agentRowOf(activeBrain)?.cwd).trim()
    row.toggleAttribute('hidden', !path)
    refill(path, () => (path ? [h('span', { class: 'lbl' }, t('agentadv.cwd')), cwdButton(path)] : []))
  })
}

export function cwdButton(path: string, look?: string): HTMLElement {
  const copied = h('span', { class: 'cwd-copied', role: 'status' })
  const named = { type: 'button', class: look, 'data-key': 'cwd', 'aria-label': t('agent.cwd.copy_aria', { path }) }
  let timer = 0
  return h('button', { ...named, onclick: (tap) => void copy(tap) }, h('bdi', { dir: 'ltr' }, path), copied)

  async function copy(tap: Event): Promise<void> {
    tap.stopPropagation()
    if (!(await copyText(path))) return console.warn('[agent-cwd]', 'not copied')
    copied.textContent = t('chat.copied')
    clearTimeout(timer)
    timer = window.setTimeout(() => copied.replaceChildren(), COPIED_MS)
  }
}
