/** The history tools without their screens, for a console or an automated check. */

import type { HistEntry } from '@/util/hist-entry'
import { logEl } from '../bubble'
import { tools } from './deps'
import { jumpTo } from './jump'
import { currentFrom, nearTop } from './paging'
import { startQuote } from './start-quote'

export const _histToolsProbe = {
  window: () => ({ from: currentFrom(tools.list()), total: tools.list().length }),
  drawn: () => logEl.querySelectorAll(':scope > .bubble').length,
  nearTop,
  jumpTo,
  startQuote,
  search: (query: string) => tools.sync.search(tools.line(), query),
  del: (entry: HistEntry) => tools.sync.del(entry).finally(tools.dropDeleted),
}
