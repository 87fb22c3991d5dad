/** What the outbox needs to know about typed lines: how one is resent, rebuilt, found landed or given up on. */

import { t } from '@/i18n'
import { type OutboxEntry, outboxRegister } from '@/net/outbox'
import { getTransportOwner, wsSend } from '@/net/ws'
import { announce } from '@/ui/bubble'
import type { MsgFate } from '@/ui/msg-fate'
import type { HistEntry } from '@/util/hist-entry'
import { urlTail } from '@/util/hist-entry'
import { histSeqOf } from '@/util/hist-merge'
import { activeBrain, addLive, hist, renderThread, saveHist } from '../thread'
import { textFrame } from './line'

let redrawQueued = false

export function registerTextOutbox(MF: MsgFate): void {
  // Files are resent from here too, so that they keep their place among the lines before their block has come.
  outboxRegister('file', {
    send: sendFrame,
    landed: ({ url }) => hist.some((entry) => isNumbered(entry) && entry.url && urlTail(entry.url) === urlTail(url)),
  })
  outboxRegister('text', {
    send({ cmid, brain, payload }) {
      if (!sendFrame({ payload })) return false
      const entry = entryOf(cmid)
      // The ledger was emptied when the line dropped, and this message may yet be queued.
      MF.track(cmid, undefined, brain, entry?.text ?? '')
      if (entry) setMark(entry)
      return true
    },
    stuck({ cmid }) {
      const entry = entryOf(cmid)
      if (entry && !isNumbered(entry)) setMark(entry, 'fail')
    },
    waiting({ cmid }) {
      const entry = entryOf(cmid)
      if (entry && !isNumbered(entry) && !entry.fail) setMark(entry, 'wait')
    },
    inherited({ cmid, brain, payload, quote, ts, state }) {
      const marks = { ...(quote && { quote }), ...(state === 'unsent' && { wait: 1 as const }) }
      if (payload?.type === 'text' && !entryOf(cmid))
        addLive({ r: 'me', kind: 'text', text: payload.text, cmid, brain, ts, ...marks })
    },
    landed: ({ cmid }) => isNumbered(entryOf(cmid)),
    rebuild: ({ cmid = '', brain = activeBrain, text = '', quote, ts }) =>
      textFrame({ cmid, brain, text, quote }, ts ?? Date.now()),
  })
}

function sendFrame({ payload }: Pick<OutboxEntry, 'payload'>): boolean {
  return payload !== null && getTransportOwner() === 'web' && wsSend(payload)
}

function entryOf(cmid: string): HistEntry | undefined {
  return hist.findLast((entry) => entry.r === 'me' && entry.cmid === cmid)
}

function isNumbered(entry?: HistEntry): boolean {
  return entry !== undefined && histSeqOf(entry) > 0
}

/** An entry waits, has failed, or neither. */
function setMark(entry: HistEntry, mark?: 'wait' | 'fail'): void {
  if (mark ? entry[mark] : !entry.wait && !entry.fail) return
  delete entry.wait
  delete entry.fail
  if (mark) entry[mark] = 1
  if (mark === 'fail') announce(t('voice.send_failed_retry'))
  saveHist()
  redrawSoon()
}

/** A resend of many lines redraws once. */
function redrawSoon(): void {
  if (redrawQueued) return
  redrawQueued = true
  queueMicrotask(() => {
    redrawQueued = false
    renderThread()
  })
}
