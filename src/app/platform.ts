/** The device's audio session inside the shells, and the overlay that shows our documents without leaving the app. */

import { t } from '@/i18n'
import { holdDialog } from '@/ui/dialog'
import { h } from '@/ui/dom'
import { toast } from '@/ui/notify'
import { askShell } from '@/util/native-shell'
import { onWipe } from '@/util/wipe'

interface NativeChat {
  sync(): void
}

const DOCUMENT_PATH = /^\/[a-z-]+\.html$/
const PRIVACY_PATH = '/privacy.html'

/** The open overlay. Native surfaces are drawn above the page, so they step aside while it is set. */
export let privacyDocEl: HTMLElement | null = null
let releaseDialog: (() => void) | undefined
let nativeChat: NativeChat | undefined

/** Tells the shell when we record or play, so that other apps get the audio back afterwards. Holds are counted. */
export const NA = {
  recOn: () => tellAudioSession('begin', 'record'),
  recOff: () => tellAudioSession('end', 'record'),
  playOn: () => tellAudioSession('begin', 'playback'),
  playOff: () => tellAudioSession('end', 'playback'),
}

export function wirePlatformLate({ NCI }: { NCI: NativeChat }): void {
  nativeChat = NCI
}

/** Shows one of our own top-level pages; any other path shows the privacy policy. */
export function openPrivacyDoc(path = PRIVACY_PATH): void {
  if (privacyDocEl) return
  const frame = h('iframe', {
    src: DOCUMENT_PATH.test(path) ? path : PRIVACY_PATH,
    onload: () => adoptDocument(frame),
  })
  const close = h('button', { class: 'authlink', onclick: closePrivacyDoc }, t('common.close'))
  privacyDocEl = h('div', { id: 'privacydoc', class: 'on-dark', role: 'dialog' }, close, frame)
  document.body.append(privacyDocEl)
  releaseDialog = holdDialog(privacyDocEl, closePrivacyDoc)
  nativeChat?.sync()
}

export function closePrivacyDoc(): void {
  if (!privacyDocEl) return
  privacyDocEl.remove()
  privacyDocEl = null
  releaseDialog?.()
  nativeChat?.sync()
}
onWipe('viewers', closePrivacyDoc)

function adoptDocument(frame: HTMLIFrameElement): void {
  const doc = frame.contentDocument
  if (!doc && !frame.title) {
    // It never came: no cache has the documents, and the browser's own error page is nothing to show inside the app.
    closePrivacyDoc()
    toast(t('auth.err.network'))
  }
  if (!doc) return
  frame.title = doc.title
  privacyDocEl?.setAttribute('aria-label', doc.title)
  // The document's own way home would load the whole app into the frame.
  for (const link of doc.querySelectorAll<HTMLElement>('a[href="/"]')) link.style.display = 'none'
  doc.addEventListener('keydown', ({ key }) => key === 'Escape' && closePrivacyDoc())
}

function tellAudioSession(operation: 'begin' | 'end', mode: 'record' | 'playback'): void {
  askShell('AudioSession', operation, { mode }).catch(() => {
    // Older shells have no such plugin and keep the device's default handling.
  })
}
