/** The tap of a test: it sends whatever passes through the rules in force, and writes the journal. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { addressOf } from '../http/exchange'
import type { Journal } from '../journal'
import type { Fields, Tap } from '../service'
import type { Line } from '../socket/line'

export interface Passing {
  way: 'up' | 'down'
  line: Line
  frame: Fields
}

/** A rule has any of three parts; what it has no part for passes untouched. */
export interface Rule {
  refuses?(line: Line): boolean
  /** Calls `pass` for the frame to go on: at once, later, twice, changed, or never. */
  carry?(passing: Passing, pass: (frame: Fields) => void): void
  intercepts?(request: IncomingMessage, response: ServerResponse): Promise<boolean>
}

/** A test gives each browser a name in this cookie. It labels the traffic and switches nothing. */
export const DEVICE_COOKIE = 'test_device'

export function createTap(rules: Set<Rule>, journal: Journal): Tap {
  return {
    admits(line) {
      journal.note({ kind: 'connect', ...whose(line), query: queryOf(line.request) })
      return ![...rules].some((rule) => rule.refuses?.(line))
    },
    carry(way, line, original, deliver) {
      const through = ([rule, ...rest]: Rule[], frame: Fields): void => {
        if (line.ended.signal.aborted) return
        // A rule may have ended while an earlier one held the frame.
        if (rule?.carry && rules.has(rule)) rule.carry({ way, line, frame }, (passed) => through(rest, passed))
        else if (rule) through(rest, frame)
        else {
          journal.note({ kind: way, ...whose(line), frame })
          deliver(frame)
        }
      }
      // A copy as the wire would make it: a frame that is held or recorded must not change with the store.
      through([...rules], JSON.parse(JSON.stringify(original)))
    },
    async intercepts(request, response) {
      const { method = 'GET' } = request
      const path = addressOf(request).pathname
      journal.note({ kind: 'request', device: deviceOf(request), method, path, query: queryOf(request) })
      for (const rule of [...rules]) if (await rule.intercepts?.(request, response)) return true
      return false
    },
    noteMixed: (how) => journal.note({ kind: 'mixed', how }),
    noteExtra: (type, fields) => journal.note({ kind: 'extra', type, fields }),
  }
}

export function deviceOf({ headers: { cookie = '' } }: IncomingMessage): string {
  return new RegExp(`(?:^|; )${DEVICE_COOKIE}=([^;]*)`).exec(cookie)?.[1] ?? ''
}

function whose({ account, request }: Line) {
  return { uid: account.uid, device: deviceOf(request) }
}

function queryOf(request: IncomingMessage): Record<string, string> {
  return Object.fromEntries(addressOf(request).searchParams)
}
