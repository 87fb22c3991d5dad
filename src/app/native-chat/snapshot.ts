/** Everything that the native surface shows, read off the page. Shells in people's hands know these names. */

import { getCurLang, type MessageKey, RTL_LANGS, t } from '@/i18n'
import { authView } from '@/ui/auth-gate'
import { pickupToggleAltKey } from '@/ui/call-ptt'
import { consentGateBusy } from '@/ui/consent-web'
import { overlayOpen } from '@/ui/dialog'
import { byId } from '@/ui/dom'
import { nativeLabels } from '@/ui/native-labels'
import { replyStopActive } from '@/ui/reply-stop'
import { ACCT, isLoggedIn } from '../account'
import { gateBackable, nativeFillEmail, nativeFillId } from '../account/gate-room'
import { CALLPTT } from '../call'
import { running, starting } from '../call-state'
import { draftForNative } from '../text-send'
import { deps, shell } from './state'

/** For a surface that it does not know the shell draws nothing, and the page's own view shows. */
export interface View {
  visible: boolean
  surface: 'chat' | 'auth' | 'authVerify' | 'consentWeb'
}

export type ChatSurfaceSnapshot = ReturnType<typeof snapshotOf>

/** Native surfaces are drawn above the page, so they give way to whatever the page lays over itself. */
export function currentView(): View {
  const surface = currentSurface()
  const { tab, screen } = document.body.dataset
  const hasRoom = surface === 'auth' || (tab === 'chat' && screen === 'chat' && !overlayOpen())
  return { surface, visible: hasRoom && !document.hidden && !document.querySelector('#shellupd:not([hidden])') }
}

export function snapshotOf(view: View) {
  const { composeEl, talkbar, vtoggle } = deps
  const inCall = CALLPTT.inCall()
  const callText = (key: MessageKey) => (inCall ? t(key) : '')
  return {
    ...view,
    composerFocus: false,
    draft: draftForNative(),
    // The footer is off the page, where a change of language no longer finds it.
    placeholder: t('compose.ph'),
    voiceInput: composeEl.matches('.voicein'),
    hasStaged: composeEl.matches('.hasstaged'),
    replyStop: replyStopActive(),
    running,
    starting,
    callLabel: talkbar.ariaLabel ?? '',
    toggleLabel: vtoggle.ariaLabel ?? '',
    pickup: inCall ? CALLPTT.mode() : '',
    holding: inCall && CALLPTT.holding(),
    pickupToggleLabel: callText(pickupToggleAltKey(CALLPTT.mode())),
    holdLabel: callText('ptt.hold_to_talk'),
    holdingLabel: callText('ptt.release_hint'),
    pickupLiveLabel: callText('pickup.live'),
    pickupPttLabel: callText('pickup.ptt'),
    speakStop: false,
    speakStopLabel: '',
    signedIn: isLoggedIn(),
    accountName: ACCT.email || t('metab.logged_out'),
    message: byId('authMsg').textContent,
    complianceBackable: shell.curtainAsked || gateBackable(),
    authFillId: nativeFillId(),
    authFillEmail: nativeFillEmail(),
    allowLandscape: document.querySelector('#viewer.on') !== null,
    ...alwaysTold(),
  }
}

/** Draws nothing on a shell of any version, and says nothing of the person. */
export function blankSnapshot(): Record<string, unknown> {
  const fields = Object.entries(snapshotOf({ visible: false, surface: 'chat' }))
  const emptied = Object.fromEntries(fields.map(([name, value]) => [name, typeof value === 'string' && '']))
  return { ...emptied, surface: 'chat', voiceInput: true, ...alwaysTold() }
}

/** Without `mode` the surfaces 3 to 5 would turn their call button into hold-to-talk. */
function alwaysTold() {
  return { labels: nativeLabels(t), rtl: RTL_LANGS.has(getCurLang()), mode: 'rt', modeLabel: '' }
}

function currentSurface(): View['surface'] {
  if (authView === 'authVerify' || authView === 'authPick') return 'authVerify'
  if (shell.curtainAsked || authView) return 'auth'
  return consentGateBusy() ? 'consentWeb' : 'chat'
}
