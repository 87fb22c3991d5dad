/**
 * The text field while the app's script is still on its way. What is sent stands in the log at once, and the app takes
 * it from here as soon as it runs: see `root/first-words`. Should this page end before that, the next one has it.
 */

import { placeOf } from '@/net/place'
import { isSessionAlive } from '@/net/sign-in-marks'
import { local, session } from '@/net/storage'
import { byId, h, isSendKey } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { asList, asRecord, asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { openFirstLine } from './first-line'

const WORDS_KEY = 'ew_first_words'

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
  const log = byId('log')
  const compose = byId('compose')
  const field = byId('ta', HTMLTextAreaElement)
  const sendKey = byId('send')
  const bubbles: HTMLElement[] = []

  document.documentElement.dataset.early = ''
  const { thread, hint } = placeOf(person) ?? { thread: 'assistant' }
  if (hint) field.placeholder = field.ariaLabel = hint
  // Until the app is here there is no voice to go back to, by a double tap least of all.
  byId('vtoggle').onclick = () => {
    compose.classList.remove('voicein')
    field.focus()
  }
  field.onkeydown = (key) => {
    if (!isSendKey(key, field)) return
    key.preventDefault()
    send()
  }
  sendKey.onclick = send

  const [owner, ...words] = asList(session.getJson(WORDS_KEY)).map(asText)
  if (owner === person) words.forEach(show)

  navigator.serviceWorker?.addEventListener('message', followNotification)
  addEventListener('pagehide', keepDraft)

  window.takeFirstWords = () => {
    delete document.documentElement.dataset.early
    field.onkeydown = sendKey.onclick = null
    navigator.serviceWorker?.removeEventListener('message', followNotification)
    removeEventListener('pagehide', keepDraft)
    for (const bubble of bubbles) bubble.remove()
    if (whoIsHere() === person) return shown()
    // In another tab somebody else has signed in meanwhile.
    field.value = ''
    session.remove(WORDS_KEY)
    return []
  }

  /** The app is not here to open its thread; a start at its address is. What was written stays where it was meant. */
  function followNotification({ data }: MessageEvent): void {
    const { type, url } = asRecord(data)
    if (type === 'ew_open' && bubbles.length === 0) location.search = new URL(asText(url), location.href).search
  }

  function send(): void {
    const text = field.value.trim()
    if (!text) return
    show(text)
    session.setJson(WORDS_KEY, [person, ...shown()])
    field.value = ''
  }

  /** Where the app keeps the drafts of a page that it leaves. */
  function keepDraft(): void {
    if (!field.value) return
    const [owner, ...last] = asList(session.getJson('ew_draft'))
    const [drafts, edits = [], tab = ''] = owner === person ? last : []
    const kept = asRecord(drafts)
    const draft = [asText(kept[thread]), field.value].filter(Boolean).join('\n')
    session.setJson('ew_draft', [person, { ...kept, [thread]: draft }, edits, tab])
  }

  function show(text: string): void {
    const bubble = h('div', { class: 'bubble me' }, text)
    bubbles.push(bubble)
    log.append(bubble)
    document.body.dataset.screen = 'chat'
  }

  function shown(): string[] {
    return bubbles.map((bubble) => bubble.textContent)
  }
}
