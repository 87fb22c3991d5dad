/** What an agent changed in one file, line by line. The edits stay on its computer, and are fetched for each look. */

import { t } from '@/i18n'
import { copyText } from '@/util/clipboard'
import { newReqId } from '@/util/misc'
import { after } from '@/util/wait'
import { ActivityHumanize, type DiffHandle, type EditedFile, hasDiffText } from '@/viewcore/activity-humanize'
import { FRAME } from '@/wire/frames'
import type { Down } from '@/wire/types'
import { actions } from '../agent-actions'
import { h } from '../dom'
import { icon } from '../icon'
import { openSheet } from '../sheet'
import { countsEl } from './counts'
import { createDiffBody } from './diff-body'
import './change-sheet.css'

/** The cloud gives up on a silent computer after 12 s, and says so. This is for when the cloud is silent too. */
export const DIFF_WAIT_MS = 15_000
const COPIED_MS = 1500

/** The computer's, or ours when none will come. */
type Answer = Pick<Down<'diff_result'>, 'items' | 'reason'> & { status?: string }

let current: { reqId: string; settle(answer: Answer): void; close(): void } | undefined

export function openDiff(agentId: string, file: EditedFile, { ids, part }: DiffHandle): void {
  if (actions.blockIfNotLoggedIn()) return
  current?.close()
  const reqId = newReqId()
  const body = createDiffBody(file.name)
  const closeKey = h('button', { class: 'iconbtn wkd-x', 'aria-label': t('acw.diff.close'), onclick: close }, icon('x'))
  const title = h('div', { class: 'wkd-file' }, h('h2', { class: 'wkd-nm' }, file.name), countsEl(file))
  const head = h('div', { class: 'wkd-h' }, title, closeKey)
  const sheet = openSheet(
    { id: 'wkdiff', class: 'wkd', panelClass: 'wkd-sheet', label: file.name, onClose },
    head,
    body.el,
  )
  const stopWaiting = after(DIFF_WAIT_MS, () => settle({ status: 'timeout' }))
  let settled = false

  current = { reqId, settle, close }
  void actions
    .send({ type: FRAME.DIFF_FETCH, agentId, reqId, ids })
    .then((sent) => sent || settle({ status: 'unsent' }))

  /** The first word on the request is the last. */
  function settle(answer: Answer): void {
    if (settled) return
    settled = true
    stopWaiting()
    if (hasDiffText(answer)) closeKey.before(copyKey(() => ActivityHumanize.diffText(answer, file.name)))
    body.show((unfolded) => ActivityHumanize.diffView(answer, part, unfolded))
  }

  function close(): void {
    sheet.close()
  }

  function onClose(): void {
    settled = true
    current = undefined
    stopWaiting()
    body.release()
  }
}

export function onDiffResult(frame: Down<'diff_result'>): void {
  if (current && current.reqId === frame.reqId) current.settle(frame)
}

function copyKey(patch: () => string): HTMLElement {
  const key = h('button', { class: 'wkd-btn', 'aria-live': 'polite', onclick: () => void copy() }, t('acw.diff.copy'))
  let keepLabel = () => {}
  return key

  async function copy(): Promise<void> {
    const copied = await copyText(patch())
    keepLabel()
    label(copied ? 'ok' : 'fail', t(copied ? 'acw.diff.copied' : 'acw.diff.copy_fail'))
    keepLabel = after(COPIED_MS, () => label('', t('acw.diff.copy')))
  }

  function label(state: string, text: string): void {
    key.className = `wkd-btn ${state}`
    key.textContent = text
  }
}
