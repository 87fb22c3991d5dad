/**
 * The text field while the app's script is still on its way. What is written stays in it, and the app sends it as soon
 * as it runs, if Enter or the key was pressed last. Should this page end before that, the next one has it as a draft.
 */

import { lastPick, placeOf } from '@/net/place'
import { isSessionAlive } from '@/net/sign-in-marks'
import { local } from '@/net/storage'
import { joinTabs, TAB_ID } from '@/net/tabs'
import { lastWords, shelve } from '@/ui/composer/kept'
import { byId, isSendKey } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { openFirstLine } from './first-line'

const writer = whoMayWrite()
// A link into a conversation, or a sign-in that is coming back, is for the app to follow first.
if (writer && !location.search && !location.hash && !inNativeShell()) {
  openField(writer)
  openFirstLine()
}

/** "" for somebody who will meet a gate, and writes behind it. */
function whoMayWrite(): string {
  const person = whoIsHere()
  const staysSignedIn = local.get('ew_remember') !== '0' || isSessionAlive()
  const ownsTheData = [person, null].includes(local.get('ew_owner'))
  return staysSignedIn && ownsTheData && local.get('ew_consent_v1') === '1' ? person : ''
}

function whoIsHere(): string {
  return tokenIdentity(asText(asRecord(local.getJson('ew_backend')).token))
}

function openField(person: string): void {
  const field = byId('ta', HTMLTextAreaElement)
  const sendKey = byId('send')
  const { thread, hint } = placeOf(person) ?? { thread: lastPick() }
  // By this beginning the tab's next page finds it, should the app never come.
  let tab = lastWords().tab + TAB_ID
  let sent = ''

  document.documentElement.dataset.early = ''
  if (hint) field.placeholder = field.ariaLabel = hint
  // Until the app is here there is no voice to go back to, by a double tap least of all.
  byId('vtoggle').onclick = () => {
    byId('compose').classList.remove('voicein')
    field.focus()
  }
  const send = () => {
    if (/\S$/.test(field.value) && field.selectionStart === field.value.length) {
      // What is written on stands apart from it. Typed, it leaves Undo its history; the draft does without it.
      field.oninput = null
      field.focus()
      document.execCommand('insertText', false, ' ')
      field.oninput = keepDraft
    }
    sent = field.value
  }
  field.onkeydown = (key) => {
    if (!isSendKey(key, field)) return
    key.preventDefault()
    send()
  }
  sendKey.onclick = send
  field.oninput = keepDraft
  joinTabs(tab)
  navigator.serviceWorker?.addEventListener('message', followNotification)

  window.takeFirstWords = (appTab) => {
    field.onkeydown = field.oninput = sendKey.onclick = null
    navigator.serviceWorker?.removeEventListener('message', followNotification)
    shelve(tab)
    // The app keeps them itself once it has started.
    tab = appTab
    keepDraft()
    // In another tab somebody else has signed in meanwhile.
    if (whoIsHere() !== person) field.value = ''
    return { sent, thread }
  }

  /** The app is not here to open its thread; a start at its address is. What was written stays where it was meant. */
  function followNotification({ data }: MessageEvent): void {
    const { type, url } = asRecord(data)
    if (type === 'ew_open') location.search = new URL(asText(url), location.href).search
  }

  function keepDraft(): void {
    if (whoIsHere() === person) shelve(tab, { person, drafts: { [thread]: field.value }, edits: [] })
  }
}
