/**
 * The text field while the app's script is still on its way. What is sent stands in the log at once, and the app takes
 * it from here as soon as it runs: see `root/first-words`.
 */

import { isSessionAlive } from '@/net/sign-in-marks'
import { local } from '@/net/storage'
import { byId, h, isEnter } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { asRecord } from '@/util/read'

// A link into a conversation, or a sign-in that is coming back, is for the app to follow first.
if (mayWrite() && !location.search && !location.hash && !inNativeShell()) openField()

/** Somebody who will meet a gate writes behind it. */
function mayWrite(): boolean {
  const signedIn = Boolean(asRecord(local.getJson('ew_backend')).token)
  const staysSignedIn = local.get('ew_remember') !== '0' || isSessionAlive()
  return signedIn && staysSignedIn && local.get('ew_consent_v1') === '1'
}

function openField(): void {
  const log = byId('log')
  const compose = byId('compose')
  const field = byId('ta', HTMLTextAreaElement)
  const sendKey = byId('send')
  const bubbles: HTMLElement[] = []

  document.documentElement.dataset.early = ''
  byId('vtoggle').onclick = () => {
    compose.classList.toggle('voicein')
    field.focus()
  }
  field.onkeydown = (key) => {
    if (!isEnter(key) || key.shiftKey) return
    key.preventDefault()
    send()
  }
  sendKey.onclick = send

  window.takeFirstWords = () => {
    delete document.documentElement.dataset.early
    field.onkeydown = sendKey.onclick = null
    for (const bubble of bubbles) bubble.remove()
    return bubbles.map((bubble) => bubble.textContent)
  }

  function send(): void {
    const text = field.value.trim()
    if (!text) return
    const bubble = h('div', { class: 'bubble me' }, text)
    bubbles.push(bubble)
    log.append(bubble)
    field.value = ''
    document.body.dataset.screen = 'chat'
  }
}
