/** What the devices hear beside the threads: news for the feed, and the letters that agents write to each other. */

import { randomUUID } from 'node:crypto'
import { agentAck, agentMessage } from '@/wire/builders'
import { FRAME } from '@/wire/frames'
import type { AgentRow, FeedItem } from '@/wire/types'
import { announce } from '../socket/line'
import { type Account, nameOfAgent } from '../store'

export interface Letter {
  subject: string
  preview: string
  /** What the recipient says to it. */
  greeting: string
}

const FEED_KEPT = 80
const GREETS_AFTER_MS = 3000

export function notify(account: Account, news: Omit<FeedItem, 'ts'>): void {
  const item = { ...news, ts: account.clock.now() }
  account.feed = [...account.feed, item].slice(-FEED_KEPT)
  announce(account, { type: FRAME.NOTIFY, ...item })
}

export function sendLetter(account: Account, sender: AgentRow, recipient: AgentRow, letter: Letter): void {
  const { clock } = account
  const { subject, preview, greeting: text } = letter
  const [from, to] = [nameOfAgent(account, sender), nameOfAgent(account, recipient)]
  const about = { messageId: `mail-${randomUUID()}`, agentId: recipient.agentId }
  announce(account, agentMessage({ ...about, from, to, subject, preview, at: clock.now() }))
  clock.after(GREETS_AFTER_MS, () =>
    announce(account, agentAck({ ...about, from: to, to: from, text, at: clock.now() })),
  )
}
