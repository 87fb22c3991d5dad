/** Paints entries of the open thread into the log, and remembers what the log shows. */

import { getCurLang, wording } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { h } from '@/ui/dom'
import { decorate } from '@/ui/hist-tools'
import { icon } from '@/ui/icon'
import { emptyLog, type LogItem, patchLog } from '@/ui/log-patch'
import { agentKindIcon, agentKindLabel } from '@/util/agent-kind'
import { attempt } from '@/util/attempt'
import { akindOf } from '@/util/brain-name'
import type { HistEntry } from '@/util/hist-entry'
import { interimTailCount } from '@/util/hist-merge'
import { idOf } from '@/viewcore/chat-list'
import { renderEntry, restamp } from './entry'
import { entrySig } from './signature'
import { wasLineStopped } from './stopped-lines'

/** What the log shows. Null: it cannot be trusted, and is redrawn even while hidden. */
let drawnSig: string | null = null
let drawnThread = ''

/** Paints `all` from index `from` on. False when the log already showed exactly this. */
export function paint(all: HistEntry[], from: number, arriving: readonly HistEntry[] = []): boolean {
  const entries = all.slice(from)
  const kind = akindOf(activeBrain)
  const setting = currentSetting()
  const items = entries.map((entry) => itemOf(entry, setting))
  const sig = [setting, kind, from, ...items.map((item) => `${item.stamp} ${item.sig}`)].join()
  const changed = sig !== drawnSig

  if (changed) {
    if (drawnThread !== activeBrain || entries.length === 0) emptyLog()
    drawnSig = sig
    drawnThread = activeBrain
    const entering = interimTailCount(entries, arriving) > 0 ? arriving : []
    const draw = (entry: HistEntry, had: Element[]) => renderEntry(entry, { entering: entering.includes(entry), had })
    patchLog(kindChip(kind), items, { draw, restamp })
  }
  attempt('thread', () => decorate(from))
  return changed
}

export function itemOf(entry: HistEntry, setting = currentSetting()): LogItem {
  const sig = entrySig(entry, setting)
  return { entry, sig: wasLineStopped(entry.cmid) ? `${sig} stopped` : sig, stamp: idOf(entry) }
}

export function setThreadSig(sig: string | null): void {
  drawnSig = sig
}

/** The next painting must look at the log, even when the thread seems unchanged. */
export function noteLogChanged(): void {
  drawnSig &&= ''
}

export function logIsTrusted(): boolean {
  return drawnSig !== null
}

/** Time stamps and marks are worded in the language, and by the day, of their drawing. */
function currentSetting(): string {
  return `${activeBrain} ${getCurLang()} ${wording} ${new Date().getDate()}`
}

/** An agent's thread begins with the name of its engine. */
function kindChip(kind: string): Element[] {
  if (!kind || kind === 'assistant') return []
  return [h('div', { class: 'threadkind' }, icon(agentKindIcon(kind)), agentKindLabel(kind))]
}
