/** The line above the composer: how full the context is, and the two ways of making room. */

import './compact-button.css'
import { t } from '@/i18n'
import { dotted } from '@/util/agent-label'
import { h, setText, setTip } from './dom'
import { icon } from './icon'
import type { RingView } from './usage-ring/model'

export interface CompactControlsDeps {
  openContext(): void
  sendCompact(): void
}

let context: HTMLElement
let compact: HTMLElement
let words: Record<'context' | 'reading' | 'newTopic' | 'compact', HTMLElement>

/** The header's new-topic key moves in, and stays. */
export function initCompactControls({ openContext, sendCompact }: CompactControlsDeps): void {
  words = { context: h('span'), reading: h('bdi'), newTopic: h('span'), compact: h('span') }
  const opener = { type: 'button', class: 'mobile-compact-context', 'aria-haspopup': 'dialog', onclick: openContext }
  context = h('button', opener, words.context, words.reading)
  compact = h(
    'button',
    { type: 'button', id: 'compactbtn', onclick: sendCompact },
    icon('fold-vertical'),
    words.compact,
  )
  const newTopic = document.getElementById('newsession')
  newTopic?.classList.remove('hbtn')
  newTopic?.append(words.newTopic)
  const row = h('div', { id: 'mobile-compact-controls' }, context, newTopic, compact)

  const floatOverNativeComposer = () => {
    row.className = 'native-composer-actions'
    document.body.append(row)
  }
  if (Reflect.get(window, '__uvraNativeSurfaceLive') || document.body.matches('.native-chat-interaction')) {
    floatOverNativeComposer()
  } else {
    document.querySelector('footer .compose')?.before(row)
    addEventListener('uvra-native-interaction-ready', floatOverNativeComposer)
  }
}

/** Nothing is assumed of a press: the key waits only once the dashboard says that the agent is compacting. */
export function refreshCompactButton(view: RingView | undefined): void {
  const focused = [context, compact].find((key) => key === document.activeElement)
  setText(words.newTopic, t('newsess.short'))
  for (const key of [context, compact]) key.toggleAttribute('hidden', !view?.compact.show)
  setText(words.reading, view?.ctx.text ?? '')
  const { disabled = true, note = '' } = view?.compact ?? {}
  setText(words.context, `${t('ring.ctx')} `)
  setText(words.compact, t('ring.compact'))
  compact.toggleAttribute('disabled', disabled)
  setTip(compact, note || t('ring.compact'), dotted(t('ring.compact'), note))
  // A key that was pressed and goes would take the keyboard along.
  if (focused?.matches('[hidden], :disabled')) words.newTopic.closest('button')?.focus({ preventScroll: true })
}
