/** The red mark under a typed line that did not arrive, and the tap that sends it again. */

import { t } from '@/i18n'
import { outboxIdOf, outboxRetry } from '@/net/outbox'
import { h } from '@/ui/dom'
import { setError } from '@/ui/notify'
import { unsentEl } from '@/ui/send-wait'
import { type HistEntry, trimmedText } from '@/util/hist-entry'
import { hist, renderThread, saveHistNow } from '../thread'
import { sendTextAgain } from './gate'
import { textSendPending, watchTextAck } from './line'
import { setMark } from './mark'

export function markTextSendFailed(bubble: HTMLElement, line: HistEntry): void {
  const button = h(
    'button',
    { type: 'button', class: 'vsendfail-btn tsendfail-btn', onclick: () => void retryFailedText(line, button) },
    t('voice.send_failed_retry'),
  )
  bubble.classList.add('vsendfail')
  bubble.append(unsentEl(button))
}

async function retryFailedText(line: HistEntry, button: HTMLButtonElement): Promise<void> {
  if (textSendPending) return
  button.disabled = true
  button.textContent = t('voice.resending')
  const id = outboxIdOf(line)
  if (id) retryTextSameId(line, id)
  else if (line.url) setError(t('attach.upload_fail'))
  else await sendAnew(line)
  button.disabled = false
  button.textContent = t('voice.send_failed_retry')
}

/** Safe even when the first send did arrive: the cloud takes each id once. */
function retryTextSameId(line: HistEntry, cmid: string): void {
  const sent = outboxRetry(cmid, line)
  setMark(line, sent ? undefined : 'wait')
  if (sent) watchTextAck(line)
}

/** A line from before lines had ids is sent as a new one, and gives way to it. */
async function sendAnew(line: HistEntry): Promise<void> {
  if (!(await sendTextAgain(trimmedText(line))) || !hist.includes(line)) return
  hist.splice(hist.indexOf(line), 1)
  saveHistNow()
  renderThread()
}
