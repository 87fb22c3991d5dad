/** A thread's history on the server: its pages, search in it, and deleting one entry. */

import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { type ApiResult, requestMine } from './me-api'

export type { ApiResult }

/** An empty value is left out of the address. */
type QueryValue = string | number | null | undefined

type Query<Key extends string> = { brain: ThreadId } & { [K in Key | 'limit']?: QueryValue }

export type PageQuery = Query<'floor' | 'cursor' | 'around' | 'aroundTs' | 'after'>
export type SearchQuery = Query<'q' | 'beforeSeq' | 'beforeTs'>

export function histPage(query: PageQuery): Promise<ApiResult> {
  return requestMine(`/me/history?${queryText(query)}`)
}

export function histSearch(query: SearchQuery): Promise<ApiResult> {
  return requestMine(`/me/history/search?${queryText(query)}`)
}

export function histDelete({ brain, seq, ts }: { brain: ThreadId; seq: number; ts?: number }): Promise<ApiResult> {
  return requestMine('/me/history/delete', { brain, seq, ts })
}

/** The browser's timing records hold the address of every request, search words included. Also of one still under way. */
function forgetRequests(): void {
  performance.setResourceTimingBufferSize(0)
  performance.clearResourceTimings()
}
onWipe('history sync, quote, search and menu', forgetRequests)

function queryText(query: Record<string, QueryValue>): string {
  const pairs = Object.entries(query).map(([key, value]) => [key, String(value ?? '')])
  // Unlike `encodeURIComponent`, this does not throw on half an emoji in a search term.
  return String(new URLSearchParams(pairs.filter(([, value]) => value))).replaceAll('+', '%20')
}
