/**
 * Whether a thread's replies are spoken: a key in the header and a switch in the thread's settings. The cloud owns
 * the setting, so neither moves before it has answered.
 */

import { t } from '@/i18n'
import { activeBrain, isOpenThread } from '@/net/active-brain'
import { wsSendConfirmed } from '@/net/ws'
import { brainNameOf } from '@/util/brain-name'
import { watchIdentity } from '@/util/identity'
import { within } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId } from '@/wire/types'
import { uiConfirm } from './confirm'
import { h, setAttr, setText, setTip } from './dom'
import { toast } from './notify'
import { addSettingRow } from './setting-rows'
import { setSwitch, switchKey } from './switch'

export interface SpeakToggleDeps {
  headerKey: HTMLElement
  voiceList: HTMLElement
  /** With whom the running call is held. */
  callThread(): ThreadId | undefined
  hangup(): unknown
  stopPlayback(reason: 'speak_off'): void
}

const CONFIRM_MS = 8000

const offSet = new Set<ThreadId>()
/** Threads that this page has asked to silence. */
const askedOff = new Set<ThreadId>()
/** The running call's thread, when it has just fallen silent. */
let silenced: ThreadId | undefined
/** Only the latest request waits for its answer. */
let pendingConfirm: { thread: ThreadId; on: boolean; settle(done: boolean): void } | undefined
let deps: SpeakToggleDeps
let row: { name: HTMLElement; suffix: Text; key: HTMLElement }

onWipe('chosen voice', () => {
  offSet.clear()
  askedOff.clear()
  silenced = undefined
  pendingConfirm?.settle(false)
})

export function initSpeakToggle(given: SpeakToggleDeps): void {
  deps = given
  row = {
    name: h('b', { id: 'speaklbl' }),
    suffix: new Text(),
    key: switchKey({ id: 'speaksw', onclick: () => void toggleSpeak() }),
  }
  const label = h('span', { class: 'lbl' }, row.name, row.suffix)
  addSettingRow('speak', h('div', { id: 'speakgrp', class: 'grp' }, label, row.key), (name) => setText(row.name, name))
  renderSpeakToggle()
}

export function isSpeakOff(thread: ThreadId = activeBrain): boolean {
  return offSet.has(thread)
}

export function renderSpeakToggle(): void {
  const on = !isSpeakOff()
  setText(row.suffix, t('speak.label_suffix'))
  setSwitch(row.key, on, t('speak.aria'))
  setAttr(deps.headerKey, 'aria-pressed', String(on))
  setTip(deps.headerKey, t(on ? 'speak.state_on' : 'speak.state_off'))
  deps.voiceList.classList.toggle('speakoff-dim', !on)
}

/** Only a `live` frame settles a request: a kept one is older than the tap. */
export function applySpeakSettings({ brain, speak }: Down<'brain_settings'>, live: boolean): void {
  if (!brain) return
  const on = speak !== false
  note(brain, on)
  if (live && pendingConfirm?.thread === brain) pendingConfirm.settle(pendingConfirm.on === on)
  renderSpeakToggle()
}

/**
 * The dashboard's list of all silent threads. When its own thread falls silent, a call ends. Looking into a silent
 * thread does it no harm.
 */
export function applySpeakOff(threads: readonly ThreadId[] = []): void {
  const off = new Set(threads)
  for (const thread of [...offSet, ...off]) note(thread, !off.has(thread))
  renderSpeakToggle()
  const thread = silenced
  silenced = undefined
  if (!thread || thread !== deps.callThread()) return
  deps.hangup()
  toast(t(askedOff.has(thread) ? 'speak.call_ended_here' : 'speak.call_ended'))
}

/**
 * True when a call may start: the thread's replies are spoken, or the user has just had them turned on. A call that was
 * meant for this thread does not begin in another.
 */
export async function speakGateForCall(thread: ThreadId = activeBrain): Promise<boolean> {
  if (!isSpeakOff(thread)) return true
  const agreed = await new Promise((answer) => {
    const texts = { title: t('speak.call_title'), body: t('speak.call_body'), okLabel: t('speak.call_ok') }
    uiConfirm({ ...texts, onOk: () => answer(true), onDismiss: () => answer(false) })
  })
  return agreed === true && (await request(thread, true)) && isOpenThread(thread)
}

export async function toggleSpeak(thread = activeBrain): Promise<void> {
  const on = isSpeakOff(thread)
  if (!(await request(thread, on))) return
  if (!on && isOpenThread(thread)) deps.stopPlayback('speak_off')
  toast(t(on ? 'speak.toast_on' : 'speak.toast_off', { name: brainNameOf(thread) }))
}

async function request(thread: ThreadId, on: boolean): Promise<boolean> {
  const samePerson = watchIdentity()
  pendingConfirm?.settle(false)
  // In a native call the answer can come before the send has been confirmed.
  const answer = new Promise<boolean>((settle) => {
    pendingConfirm = { thread, on, settle }
  })
  if (!on) askedOff.add(thread)
  const sent = await wsSendConfirmed({ type: FRAME.SET_SPEAK, brain: thread, on })
  if (!sent) askedOff.delete(thread)
  const done = sent && (await within(CONFIRM_MS, answer, false))
  if (!done && samePerson()) toast(t('speak.send_failed'))
  return done
}

function note(thread: ThreadId, on: boolean): void {
  if (on) {
    offSet.delete(thread)
    askedOff.delete(thread)
    if (silenced === thread) silenced = undefined
  } else if (!offSet.has(thread)) {
    offSet.add(thread)
    if (thread === deps.callThread()) silenced = thread
  }
}
