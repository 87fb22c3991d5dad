/** Every tap on the native surface runs what the page's own control would. No rule lives in the shell. */

import { t } from '@/i18n'
import { reportVoiceError } from '@/net/voice-report'
import { openAttachmentPicker } from '@/ui/attach-pickers'
import { showTextField } from '@/ui/compose-mode'
import { keepOnceRested } from '@/ui/composer'
import { withdrawConsent } from '@/ui/consent-web'
import { byId } from '@/ui/dom'
import { toast } from '@/ui/notify'
import { stopReplyNow, syncSendMode } from '@/ui/reply-stop'
import { goToList } from '@/ui/tabnav'
import { attemptAsync } from '@/util/attempt'
import { asRecord, asText } from '@/util/read'
import { table } from '@/util/table'
import { ACCT, doLogout, isLoggedIn, withGate } from '../account'
import { doDeleteAccount } from '../account/deletion'
import { CALLPTT, pttCancelRec, pttDown, pttUp, toggleCall } from '../call'
import { running } from '../call-state'
import { handleNativeComposerAction } from '../native-composer-menus'
import { openPrivacyDoc } from '../platform'
import { SPK } from '../playback'
import { sendText } from '../text-send'
import { deps, shell } from './state'
import { focusComposer, sync } from './surface'

type Action = Record<string, unknown>

declare global {
  interface Window {
    /** The latest actions that only older shells send, for the developer's console. */
    __legacyShellActions?: object[]
  }
}

const ACCOUNT_TOAST_MS = 5200
const CONSENT_TOAST_MS = 4800
const TRACES_MAX = 20
/** These come with every key and every move of the keyboard, and need no answer. */
const UNANSWERED = ['draft', 'bottomInset']

const ACTIONS = table<(action: Action) => unknown>({
  draft: takeDraft,
  bottomInset: ({ px }) =>
    document.body.style.setProperty('--native-bottom-inset', `${Math.max(0, Math.round(Number(px)) || 0)}px`),
  send(action) {
    takeDraft(action)
    // The shell has emptied its field. A line that did not go out returns to it.
    return sendText().finally(sync)
  },
  inputToggle: () => deps.vtoggle.click(),
  attachment: openAttachmentPicker,
  stopReply: stopReplyNow,
  backChat: goToList,

  callToggle: toggleCall,
  pickupToggle: () => CALLPTT.toggle(),
  pickup: ({ mode }) => CALLPTT.setMode(asText(mode)),
  holdStart: () => CALLPTT.press(),
  holdEnd: () => CALLPTT.release(),
  holdCancel: () => CALLPTT.cancel(),
  speakStop: () => SPK.stop(),

  pttStart: legacyHold(() => CALLPTT.press(), pttDown),
  pttEnd: legacyHold(() => CALLPTT.release(), pttUp),
  pttCancel: legacyHold(() => CALLPTT.cancel(), pttCancelRec),
  toggleMode: (action) => trace(action, 'ignored'),

  account: showAccount,
  authSubmit: ({ mode, email, password }) =>
    withGate((gate) => void gate.submitForm(mode === 'signup' ? mode : 'login', asText(email), asText(password))),
  authReset: ({ email }) => withGate((gate) => void gate.submitReset(asText(email))),
  // The shell has asked "are you sure" itself.
  logout: doLogout,
  deleteAccount: doDeleteAccount,
  complianceBack() {
    shell.curtainAsked = false
    withGate((gate) => gate.gateBack())
  },

  privacy: showPolicy,
  privacyOpen: showPolicy,
  consent: () => deps.showConsent(true),
  consentAccept() {
    byId('consent_agree').click()
    goToList()
    toast(t('native.consent.accepted'), CONSENT_TOAST_MS)
  },
  consentDecline: withdrawConsent,
})

export function onChatAction(event: unknown): void {
  const action = asRecord(event)
  const type = asText(action.type)
  void attemptAsync('native-chat', () => {
    if (shell.live) handleNativeComposerAction(action, fillDraft)
    return ACTIONS[type]?.(action)
  })
  if (!UNANSWERED.includes(type)) sync()
}

/** An `input` event would open the page's own menu, and tell the surface what it has just said. */
function takeDraft({ text }: Action): void {
  deps.ta.value = asText(text)
  keepOnceRested()
  syncSendMode()
}

function fillDraft(text: string): void {
  takeDraft({ text })
  showTextField()
  focusComposer()
}

/** A toast is part of the page, and shows only where no curtain covers it. */
function showAccount(): void {
  if (!isLoggedIn()) {
    shell.curtainAsked = true
    return
  }
  goToList()
  const key = shell.version > 3 ? 'native.acct.signedin2' : 'native.acct.signedin'
  toast(t(key, { email: ACCT.email }), ACCOUNT_TOAST_MS)
}

function showPolicy(): void {
  shell.curtainAsked = false
  goToList()
  openPrivacyDoc()
}

/** In a call the gesture must not reach the recorder, whose end releases the microphone and with it the call. */
function legacyHold(inCall: () => unknown, outside: () => unknown): (action: Action) => unknown {
  return (action) => {
    trace(action, running ? 'call-hold' : 'voice-message')
    return running ? inCall() : outside()
  }
}

function trace({ type }: Action, routed: string): void {
  const fields = { action: asText(type), routed, shell: shell.version }
  const earlier = window.__legacyShellActions ?? []
  window.__legacyShellActions = [...earlier, { at: Date.now(), ...fields }].slice(-TRACES_MAX)
  reportVoiceError('legacy_shell_action', fields)
}
