/** The device's list of notifications, newest first, and how many of them came unseen. It reads its key once, at load. */

import { type MessageKey, t } from '@/i18n'
import { local } from '@/net/storage'
import { FEED_ITEM } from '@/util/read-frame/shapes'
import { read } from '@/util/shape'
import { feedTime } from '@/util/sheet-times'
import { table } from '@/util/table'
import { onWipe } from '@/util/wipe'
import type { FeedItem } from '@/wire/types'
import { h, setText } from './dom'
import { openSheet, sheetHead } from './sheet'
import './feed.css'

const KEY = 'tamsel_feed'
/**
 * The list is kept with the newest at its end, so `slice(-KEEP)` drops from the front.
 */
const KEEP = 80
const BADGE_MAX = 9

const FEED_STATE_KEY = table<MessageKey>({
  start: 'feed.state.start',
  running: 'feed.state.running',
  done: 'feed.state.done',
  error: 'feed.state.error',
  msg: 'feed.state.msg',
})

/** For the key that opens the feed. */
export const feedBadge = h('span', { id: 'feedbadge' })

/**
 * One element for the whole life of the page. Whether it is connected tells whether the feed is
 * open.
 */
const list = h('div', { id: 'feedlist', role: 'list', tabindex: 0 })
/**
 * Stored data of another shape counts as an empty list. The number of unseen ones is not stored
 * and begins at 0 with each load.
 */
let notifs = (read<FeedItem[]>([FEED_ITEM], local.getJson(KEY)) ?? []).slice(-KEEP)
let unread = 0

export function openFeed(): void {
  if (list.isConnected) return
  const label = t('metab.msg')
  const sheet = openSheet(
    { id: 'feed', label },
    sheetHead(label, () => sheet.close(), 'feedClose'),
    list,
  )
  // Only now, as `renderFeed` does nothing while the list is not in the page.
  renderFeed()
  setUnread(0)
}

export function addNotif({ state, title, text, source, ts }: FeedItem): void {
  // Picks out the five fields, so nothing else that came along gets into storage.
  keep([...notifs, { state, title, text, source, ts }])
  // What arrives while the feed is open counts as seen.
  if (!list.isConnected) setUnread(unread + 1)
}

/** The cloud's own list, after every connect. It counts as seen. */
export function mergeFeed(items: FeedItem[]): void {
  const known = new Set(notifs.map(feedKey))
  // `add` returns the set, which is truthy, so it notes the item in passing: of two equal ones in
  // `items` the second is dropped as well.
  const fresh = items.filter((item) => !known.has(feedKey(item)) && known.add(feedKey(item)))
  // Sorted with the oldest first. An item without a time counts as 0, goes to the front and is the
  // first to be cut. Without fresh items nothing is stored or drawn.
  if (fresh.length > 0) keep([...notifs, ...fresh].sort((a, b) => (a.ts ?? 0) - (b.ts ?? 0)))
}

export function renderFeed(): void {
  if (!list.isConnected) return
  const empty = h('p', { class: 'feedempty', role: 'listitem' }, t('feed.empty'))
  list.replaceChildren(...(notifs.length > 0 ? notifs.map(itemEl).reverse() : [empty]))
}

/** The wipe removes the stored list with the person's other keys. */
export function clearFeed(): void {
  notifs = []
  // Done directly, for `renderFeed` would skip a closed list and leave the old items in it.
  list.replaceChildren()
  setUnread(0)
}
onWipe('notification feed', clearFeed)

function keep(items: FeedItem[]): void {
  notifs = items.slice(-KEEP)
  local.setJson(KEY, notifs)
  renderFeed()
}

function setUnread(count: number): void {
  unread = count
  // 0 gives an empty badge, 9 gives "9", and 10 gives "9+".
  setText(feedBadge, unread > BADGE_MAX ? `${BADGE_MAX}+` : String(unread || ''))
  document.querySelector('.tabnav-btn[data-tab="me"]')?.classList.toggle('hasbadge', unread > 0)
}

function itemEl({ state = 'msg', title, text, source, ts }: FeedItem): HTMLElement {
  // A state that the table does not know is shown as it came.
  const known = FEED_STATE_KEY[state]
  const top = h(
    'div',
    { class: 'ftop' },
    h('span', { class: 'fstate' }, known ? t(known) : state),
    h('bdi', { class: 'fsrc' }, source),
    h('span', { class: 'ftime' }, ts ? feedTime(ts) : ''),
  )
  const body = h('div', { class: 'fbody', dir: 'auto' }, h('b', null, title), text && ` · ${text}`)
  // The sender's word must not become more than one class.
  return h('div', { class: `feeditem s-${state.replace(/\s/g, '')}`, role: 'listitem' }, top, body)
}

/**
 * Items with the same time, title and text are one and the same, whatever their state or source.
 */
function feedKey({ ts, title = '', text = '' }: FeedItem): string {
  return `${ts ?? 0}|${title}|${text}`
}
