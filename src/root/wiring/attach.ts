/** Attachments: the tray with its pickers; the composer's two menus, and the new-topic key. */

import { blockIfNoConsent, blockIfNotLoggedIn, hasAiConsent, onAccountChange } from '@/app/account'
import { initNewTopic } from '@/app/new-topic'
import { onLangChange } from '@/app/on-lang'
import { blockIfSessionResetPending } from '@/app/text-send'
import { addLive, hist, noteLive, uplinkBrain } from '@/app/thread'
import { t } from '@/i18n'
import { isByoKeyArriving } from '@/net/ws'
import { initAttach } from '@/ui/attach-pickers'
import { showWords } from '@/ui/composer'
import {
  closeSlashMenu,
  initPlusMenu,
  initSlashMenu,
  type PlusMenu,
  slashRefresh,
  updateSlashDraft,
} from '@/ui/composer-menus'
import { uiConfirm } from '@/ui/confirm'
import { clearQuote } from '@/ui/hist-tools'
import { syncSendMode } from '@/ui/reply-stop'
import { callOffUpload, hasStaged, hasUnsentFiles, initStaged, renderStaged } from '@/ui/staged'
import { readAgentSkills } from '@/util/agent-skills'
import { urlTail } from '@/util/hist-entry'
import { stagedHistoryWriter } from '@/util/hist-merge'
import { onWipe } from '@/util/wipe'
import { releaseMic } from '../audio'
import { nativeChat } from '../blocks'
import { ensureSession } from '../connection'
import { footer } from '../footer'
import { root, slashByBrain } from '../state'

export { clearCurrentConversation } from '@/app/new-topic'
export { openAttachmentPicker } from '@/ui/attach-pickers'
export { slashMenuOpen, slashRefresh, slashRefresh as followDashboard } from '@/ui/composer-menus'
export { callOffUpload, clearStaged, flushStaged, hasStaged, stageFor } from '@/ui/staged'

export let plusMenu: PlusMenu | undefined

onWipe('unsent text', () => {
  closeSlashMenu()
  plusMenu?.close()
})

export function wire(): void {
  const { ta, composeEl, attachPrev, attachBtn, fileInput, plusBtn, menu } = footer
  initStaged({
    ta,
    compose: composeEl,
    attachPrev,
    onTrayChange,
    isGated: (thread) => blockIfNotLoggedIn() || blockIfNoConsent() || blockIfSessionResetPending(thread),
    ensureSession,
    noteLive,
    pushHist: stagedHistoryWriter(() => hist, addLive, urlTail),
  })
  initAttach({
    ta,
    compose: composeEl,
    attachBtn,
    fileInput,
    pickAttachments: (labels) => nativeChat.now?.pickAttachments(labels),
  })

  initNewTopic({ ensureSession, stopVoice: () => releaseMic(false), callOffUpload })
  initSlashMenu({ ta, menu, onFill: (text) => nativeChat.now?.fillNativeComposer(text) ?? false, getSkills })
  plusMenu = initPlusMenu({ plusBtn, attachBtn })
  onLangChange(slashRefresh)
  onAccountChange(() => {
    if (!hasAiConsent()) callOffUpload()
  })
  window.ewMayReload = mayReload
  if (ta === document.activeElement) updateSlashDraft(ta.value)
}

export function followThread(): void {
  renderStaged()
  slashRefresh()
}

/** A message with attachments carries no quote, and what stands in the field. */
function onTrayChange(): void {
  if (hasStaged()) {
    clearQuote()
    showWords()
  }
  syncSendMode()
}

/** Text outlives a reload. Files do not, nor does a provider key that is on its way. */
function mayReload(): Promise<boolean> {
  const losses = [hasUnsentFiles() && t('ota.files.body'), isByoKeyArriving() && t('ota.key.body')].filter(Boolean)
  if (losses.length === 0) return Promise.resolve(true)
  return new Promise((answer) =>
    uiConfirm({
      title: t('ota.files.title'),
      body: losses.join('\n'),
      okLabel: t('ota.bar.cta'),
      onOk: () => answer(true),
      onDismiss: () => answer(false),
    }),
  )
}

function getSkills() {
  const thread = uplinkBrain()
  return readAgentSkills(root.dash, thread, slashByBrain[thread], t('apis.gmail_label'))
}
