/** The voice in which the open thread's replies are spoken. A pick shows at once; the cloud's next report decides. */

import { lookUp, t } from '@/i18n'
import { activeBrain, isOpenThread } from '@/net/active-brain'
import { local } from '@/net/storage'
import { wsSendConfirmed } from '@/net/ws'
import { watchIdentity } from '@/util/identity'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Dashboard } from '@/wire/types'
import { h, setText } from './dom'
import { toast } from './notify'
import { addSettingRow } from './setting-rows'
import { tellIfLost } from './tell-if-lost'

const KEY = 'tamsel_voice'
const DEFAULT_VOICE = 'female-yujie'
const VOICES = [
  DEFAULT_VOICE,
  'female-tianmei',
  'female-shaonv',
  'female-chengshu',
  'presenter_female',
  'male-qn-jingying',
  'male-qn-qingse',
  'male-qn-badao',
  'presenter_male',
  'audiobook_female_1',
  'audiobook_male_1',
]

/** Ours, and after them whichever others the cloud has named. */
let offered = new Set(VOICES)
/** "" while nobody has told the open thread's. */
let curVoice = DEFAULT_VOICE
let picksInFlight = 0
let list: HTMLSelectElement | undefined

onWipe('chosen voice', () => {
  offered = new Set(VOICES)
  curVoice = DEFAULT_VOICE
  renderVoices()
})

export function initVoiceSelect(): HTMLSelectElement {
  const select = h('select', { id: 'voice', onchange: () => void pick(select.value) })
  const name = h('b', { id: 'voicelbl' })
  const suffix = new Text()
  const row = h('label', { class: 'grp' }, h('span', { class: 'lbl' }, name, suffix), select)
  addSettingRow('voice', row, (threadName) => {
    setText(name, threadName)
    setText(suffix, t('voice.suffix'))
  })
  list = select
  curVoice = local.get(KEY) || DEFAULT_VOICE
  renderVoices()
  return select
}

export function renderVoices(): void {
  if (curVoice) offered.add(curVoice)
  const options = [...offered].map((id) => new Option(labelOf(id), id, false, id === curVoice))
  // With any voice selected, picking that one would tell the cloud nothing.
  if (!curVoice) options.unshift(h('option', { value: '', disabled: true, selected: true }, '…'))
  list?.replaceChildren(...options)
}

/** Another thread is open, and the last one's voice says nothing about it. */
export function forgetVoice(): void {
  showVoice('')
}

/** Sends nothing. */
export function applyServerVoice(voice: string): void {
  if (voice && voice !== curVoice) showVoice(voice)
}

/** Follows another device. A dashboard that left before our own pick arrived would undo it. */
export function applyVoiceByBrain(voices: Dashboard['voiceByBrain'] = {}): void {
  if (picksInFlight === 0 && Object.hasOwn(voices, activeBrain)) applyServerVoice(voices[activeBrain] ?? '')
}

function showVoice(voice: string): void {
  curVoice = voice
  renderVoices()
}

async function pick(voice: string): Promise<void> {
  const samePerson = watchIdentity()
  const thread = activeBrain
  const previous = curVoice
  curVoice = voice
  local.set(KEY, voice)
  picksInFlight++
  const sent = await wsSendConfirmed({ type: FRAME.SET_VOICE, voice, brain: thread })
  picksInFlight--
  if (!samePerson()) return
  if (sent) {
    toast(t('voice.switched', { name: labelOf(voice) }))
    await tellIfLost()
    return
  }
  local.set(KEY, previous)
  if (isOpenThread(thread)) showVoice(previous)
}

function labelOf(id: string): string {
  return `🔊 ${VOICES.includes(id) ? lookUp(`voice.label.${id}`) : id}`
}
