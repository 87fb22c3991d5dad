/**
 * The local mode, in which a server of the person's own hosts several members, each a thread. Behind this door:
 *
 * - `engine`  the row of the settings sheet that chooses what the open member runs on
 * - `form`    adding, editing and letting go; no screen shows it at present
 * - `chips`   the form's templates, and the agents found on that machine
 */

import { t } from '@/i18n'
import { toast } from '@/ui/notify'
import { clearPending } from '@/util/pending'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Dashboard, FrameHandlers } from '@/wire/types'
import { followEngineOfThread, initEnginePanel } from './member-settings/engine'
import { createMemberForm, type MemberForm } from './member-settings/form'

export { renderEngine } from './member-settings/engine'

export interface MemberSettingsDeps {
  getDash(): Partial<Dashboard>
}

const ADDED_TOAST_MS = 4500
const UPDATED_TOAST_MS = 3500
const REMOVED_TOAST_MS = 3000

let deps: MemberSettingsDeps
let form: MemberForm | undefined

export const frames = {
  [FRAME.BRAIN_ADDED]: ({ brain }) => onSaved(t('member.added_toast', { name: brain?.name ?? '' }), ADDED_TOAST_MS),
  [FRAME.BRAIN_UPDATED]: () => onSaved(t('member.updated_toast'), UPDATED_TOAST_MS),
  [FRAME.BRAIN_REMOVED]: onRemoved,
  [FRAME.BRAIN_CONFIG]: (frame) => form?.fillMemberEditForm(frame),
  [FRAME.AGENTS_DISCOVERED]: ({ agents = [] }) => form?.takeDiscovered(agents),
} satisfies FrameHandlers

export function initMemberSettings(record: MemberSettingsDeps): void {
  deps = record
  initEnginePanel()
}

/** The form with its keys, for whoever will show it. There is only one. */
export function memberFormEl(): HTMLElement {
  form ??= createMemberForm(() => (deps.getDash().contacts ?? []).map(({ id }) => id))
  return form.el
}

/** For a dashboard or a new language. */
export function renderMemberForm(): void {
  form?.draw()
}

export function followThread(): void {
  followEngineOfThread()
  form?.endEdit()
}

onWipe('member form', () => {
  form?.takeDiscovered([])
  form?.close()
})

function onSaved(notice: string, ms: number): void {
  clearPending('member')
  toast(notice, ms)
  form?.close()
}

function onRemoved(): void {
  clearPending('member_rm')
  toast(t('member.removed_toast'), REMOVED_TOAST_MS)
}
