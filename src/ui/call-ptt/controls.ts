/** The pickup controls of a web page: the key that changes the mode, and the bar that is held to talk. */

import { t } from '@/i18n'
import { h, setTip } from '../dom'
import { icon } from '../icon'

export type Pickup = 'live' | 'ptt'

interface Actions {
  toggle(): unknown
  press(): unknown
  release(): unknown
  cancel(): unknown
  setAside(): unknown
}

/** A finger this far above the bar has changed its mind. */
const SLIDE_UP_PX = 44

/** To the eye the key names the mode that it leads to. */
export function pickupToggleAltKey(mode: Pickup) {
  return mode === 'ptt' ? 'pickup.live' : 'pickup.ptt'
}

/** Puts the controls on the page, and gives the operation that draws them. */
export function createControls(composeEl: HTMLElement, actions: Actions) {
  const toggleKey = h('button', { type: 'button', id: 'pickuptoggle', class: 'iconbtn', onclick: actions.toggle })
  const holdBar = createHoldBar(actions)
  const row = h('div', { id: 'callmodebar', class: 'callmodebar' }, holdBar)
  composeEl.before(row)
  composeEl.insertBefore(toggleKey, composeEl.querySelector('#talkbar + *'))

  return ({ inCall, mode, holding }: { inCall: boolean; mode: Pickup; holding: boolean }): void => {
    const ptt = mode === 'ptt'
    row.classList.toggle('on', inCall && ptt)
    row.classList.toggle('ptt', ptt)
    holdBar.classList.toggle('holding', holding)
    setTip(holdBar, t('ptt.hold_to_talk'), t(holding ? 'ptt.release_hint' : 'ptt.hold_to_talk'))
    toggleKey.hidden = !inCall
    toggleKey.ariaPressed = String(ptt)
    toggleKey.dataset.icon = ptt ? 'wave' : 'waveoff'
    // Read with the state: "Hold to talk, pressed".
    setTip(toggleKey, t(pickupToggleAltKey(mode)), t('pickup.ptt'))
  }
}

function createHoldBar({ press, release, cancel, setAside }: Actions): HTMLElement {
  const bar = h('button', { type: 'button', id: 'pttbar', class: 'pttbar', 'data-icon': 'mic' }, icon('mic'))
  /** The finger that holds it; a second one neither sends nor cancels. */
  let finger = { id: Number.NaN, cancelAbove: 0 }

  bar.onpointerdown = ({ button, pointerId }) => {
    const cancelAbove = bar.getBoundingClientRect().top - SLIDE_UP_PX
    if (button !== 0 || !press()) return
    finger = { id: pointerId, cancelAbove }
    bar.setPointerCapture(pointerId)
  }
  bar.onpointermove = ({ pointerId, clientY }) => {
    if (clientY < finger.cancelAbove) letGo(pointerId, cancel)
  }
  bar.onpointerup = ({ pointerId }) => letGo(pointerId, release)
  bar.onpointercancel = ({ pointerId }) => letGo(pointerId, setAside)
  // A screen reader's click comes without a finger or a key: one begins, the next sends.
  bar.onclick = ({ detail }) => detail === 0 && (press() || release())
  // A long press is the point of it, and asks for no menu.
  bar.oncontextmenu = (event) => event.preventDefault()
  return bar

  function letGo(pointerId: number, end: () => unknown): void {
    if (pointerId !== finger.id) return
    finger.id = Number.NaN
    end()
  }
}
