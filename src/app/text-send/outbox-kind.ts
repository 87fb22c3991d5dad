/** What the outbox needs to know about typed lines: how one is resent, rebuilt, found landed or given up on. */

import { type KindHandlers, type OutboxEntry, outboxHas, outboxRegister, outboxUnsent } from '@/net/outbox'
import { getTransportOwner, wsSend, wsSendConfirmed } from '@/net/ws'
import type { MsgFate } from '@/ui/msg-fate'
import type { HistEntry } from '@/util/hist-entry'
import { urlTail } from '@/util/hist-entry'
import { histSeqOf } from '@/util/hist-merge'
import { mediaKindOf } from '@/util/upload-rules'
import { activeBrain, addLive, dropUnsent, hist, renderThread, saveHist } from '../thread'
import { textFrame } from './line'
import { setMark } from './mark'

export function registerTextOutbox(MF: MsgFate): void {
  const marks: KindHandlers = {
    stuck(record) {
      const entry = entryOf(record)
      if (!entry || isNumbered(entry)) return false
      setMark(entry, 'fail')
      return true
    },
    waiting(record) {
      const entry = entryOf(record)
      if (entry && !isNumbered(entry) && !entry.fail) setMark(entry, 'wait')
    },
    inherited(record) {
      const entry = !entryOf(record) && entryFor(record)
      if (!entry) return
      addLive(entry)
      if (record.state !== 'sent') setMark(entry, record.state === 'held' ? 'fail' : 'wait')
    },
    landed: (record) => isNumbered(entryOf(record)),
    delivered(record, via) {
      const entry = entryOf(record)
      if (!entry || isNumbered(entry)) return
      if (via === 'ack') entry.acked = Date.now()
      setMark(entry)
      saveHist()
    },
  }

  // Files are resent from here too, so that they keep their place among the lines before their block has come.
  outboxRegister('file', {
    ...marks,
    send(record) {
      if (!sendFrame(record)) return false
      const entry = entryOf(record)
      if (entry) setMark(entry)
      return true
    },
  })
  outboxRegister('text', {
    ...marks,
    withdrawn: (name) => void (dropUnsent(name) && renderThread()),
    send(record) {
      if (!sendFrame(record)) return false
      const entry = entryOf(record)
      // The ledger was emptied when the line dropped, and this message may yet be queued.
      MF.track(record.cmid, undefined, record.brain, entry?.text ?? '')
      if (entry) setMark(entry)
      return true
    },
    rebuild: ({ cmid = '', brain = activeBrain, text = '', quote, ts }) =>
      textFrame({ cmid, brain, text, quote }, ts ?? Date.now()),
  })
}

/** During a native call its runtime takes the frame, and answers later. What it refuses waits for its next line. */
function sendFrame(record: OutboxEntry): boolean {
  const { cmid, payload } = record
  if (!payload) return false
  if (getTransportOwner() === 'web') return wsSend(payload)
  void wsSendConfirmed(payload, { quiet: true }).then((taken) => {
    const entry = entryOf(record)
    if (taken || getTransportOwner() === 'web' || !outboxHas(cmid)) return
    outboxUnsent(cmid)
    if (entry) setMark(entry, 'wait')
  })
  return true
}

/** Of several files that went together, the last: it has the caption, and so the mark. */
function entryOf({ cmid, kind, url }: OutboxEntry): HistEntry | undefined {
  const isIt = (entry: HistEntry) =>
    kind === 'file' ? Boolean(entry.url) && urlTail(entry.url) === urlTail(url) : entry.cmid === cmid
  return hist.findLast((entry) => entry.r === 'me' && isIt(entry))
}

/** As it was drawn in the tab that took the input. */
function entryFor({ cmid, brain, payload, quote, ts, url }: OutboxEntry): HistEntry | undefined {
  if (payload?.type === 'text')
    return { r: 'me', kind: 'text', text: payload.text, cmid, brain, ts, ...(quote && { quote }) }
  const { name, mime = '' } = payload?.files?.at(-1) ?? payload ?? {}
  return url ? { r: 'me', kind: mediaKindOf(mime), url, name, mime, text: payload?.caption, brain, ts } : undefined
}

function isNumbered(entry?: HistEntry): boolean {
  return entry !== undefined && histSeqOf(entry) > 0
}
