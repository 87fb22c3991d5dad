/** How a thread's replies are spoken: whether at all, and in which voice. */

import { replayBrainSettings } from '@/app/brain-settings'
import { callThread, running } from '@/app/call-state'
import { onLangChange } from '@/app/on-lang'
import { byId } from '@/ui/dom'
import { applySpeakOff, initSpeakToggle, renderSpeakToggle } from '@/ui/speak-toggle'
import { applyVoiceByBrain, forgetVoice, initVoiceSelect, renderVoices } from '@/ui/voice-select'
import type { Dashboard } from '@/wire/types'
import { stopPlayback } from '../audio'
import { call } from '../blocks'
import { root } from '../state'

export { applySpeakSettings, toggleSpeak } from '@/ui/speak-toggle'
export { applyServerVoice } from '@/ui/voice-select'

export function wire(): void {
  initSpeakToggle({
    headerKey: byId('speaktoggle'),
    voiceList: initVoiceSelect(),
    callThread: () => (running && callThread) || undefined,
    hangup: () => void call.now?.hangUp(),
    stopPlayback,
  })
  onLangChange(renderSpeakToggle)
  onLangChange(renderVoices)
}

export function followThread(): void {
  renderSpeakToggle()
  forgetVoice()
  applyVoiceByBrain(root.dash.voiceByBrain)
  replayBrainSettings()
}

export function followDashboard({ speakOff, voiceByBrain }: Partial<Dashboard>): void {
  applySpeakOff(speakOff)
  applyVoiceByBrain(voiceByBrain)
}
