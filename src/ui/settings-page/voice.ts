/** The "Voice" group: this device's microphone, and whether the account's status events are spoken. */

import { t } from '@/i18n'
import { wsSendConfirmed } from '@/net/ws'
import { dashReceived } from '@/util/brain-name'
import { FRAME } from '@/wire/frames'
import { byId, h, setAttr } from '../dom'
import { icon } from '../icon'
import { unfoldSelect } from '../setting-rows'
import type { SettingsDeps } from '../settings-page'
import { setSwitch, switchKey } from '../switch'
import { tellIfLost } from '../tell-if-lost'
import { group, label } from './rows'

export function voiceGroup({ statusVoiceOff }: SettingsDeps) {
  const key = switchKey({ id: 'statusVoiceSw', 'data-i18n-aria': 'set.statusVoice', onclick: () => void toggle() })
  const hint = h('small', { class: 'metab-sub', 'data-i18n': 'set.statusVoice.hint' }, t('set.statusVoice.hint'))
  const words = h('span', { class: 'metab-rt' }, label('set.statusVoice'), hint)
  const row = h('div', { id: 'statusVoiceRow', class: 'metab-row setpg-row' }, words, key)
  const show = (on: boolean) => setSwitch(key, on, t('set.statusVoice'))
  let busy = false

  /** It moves at once, and back when the frame was not taken. The next dashboard has the last word. */
  async function toggle(): Promise<void> {
    if (busy || !dashReceived()) return
    const on = key.ariaChecked !== 'true'
    busy = true
    show(on)
    if (await wsSendConfirmed({ type: FRAME.SET_STATUS_VOICE, on })) void tellIfLost()
    else show(!on)
    busy = false
  }

  /** Until the account's choice is known, the switch stands still. */
  function draw(): void {
    show(!statusVoiceOff())
    setAttr(key, 'aria-disabled', dashReceived() ? null : 'true')
  }

  return { el: group({ title: 'setpg.grp.voice' }, microphoneRow(), row), draw }
}

/** The list is the call's, which shows the row when there is more to choose than the default and one device. */
function microphoneRow(): HTMLElement {
  const list = byId('mic', HTMLSelectElement)
  list.hidden = false
  const arrow = h('span', { class: 'metab-chev' }, icon('chevron-down'))
  const props = { class: 'grp setpg-block setpg-row', hidden: list.length < 3, onclick: unfoldSelect }
  return h('label', props, label('mic.section'), list, arrow)
}
