/**
 * The ways in which a test makes the service fail. Only `createCloud` builds them; no request or frame reaches them.
 * What lasts returns the operation that ends it.
 */

import { asNumber, asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { DownName, ThreadId, UpName } from '@/wire/types'
import { makeIdle } from './computers'
import { createLane, type Lane } from './faults/lane'
import { deviceOf, type Passing, type Rule } from './faults/tap'
import { respond } from './http'
import { addressOf, fail } from './http/exchange'
import type { Journal } from './journal'
import { type Fields, type Policy, type Service, USUAL_POLICY } from './service'
import { allLines, CLOSE_RESTARTING } from './socket'
import { hangUp, type Line } from './socket/line'
import { forgetSlot } from './socket/resume'
import { agentsOf, noWork, threadOfAgent } from './store'
import { revokeTokens } from './tokens'
import { abandonTurns } from './turns'
import { recogniseHeld } from './voice-in'

/** Whom a fault strikes: an account, a device, or the frames of a thread. Without it, everybody. */
type On = { uid: string } | { name: string } | ThreadId

/** Frames can be held, lost and repeated on their way up as well. */
type FrameName = DownName | UpName

type End = () => void

interface HttpFault {
  /** Without a status, the true answer comes, after the delay. */
  status?: number
  body?: Fields
  /** A page in the place of whatever was asked for, with status 200 unless told otherwise. */
  html?: string
  delay?: number
  times?: number
  /** No answer at all; when the fault ends, the request goes on. */
  hang?: boolean
}

interface TokenFault {
  /** New tokens have run out already. */
  expired?: boolean
  /** Accounts that are not verified get verify-only tokens. */
  verifyOnly?: boolean
  /** `/auth/me` hands out a new token. */
  renew?: boolean
  /** Every token issued so far is refused, for good. Open lines stay open. */
  revoke?: boolean
  /** The page is served with this token in it. */
  inject?: string
}

interface MediaFault {
  /** False: only a bearer opens a media file. */
  cookie?: boolean
  /** The path of a file that is not found, or with `gone` no longer there. */
  missing?: string
  gone?: boolean
  /** The path of a file whose first read comes back without a byte. */
  empty?: string
  /** Uploads lose their line as soon as bytes flow. */
  cut?: boolean
}

const LATE_TEXTS = ['Late words of a stopped turn.', 'And some more.']

export function createFaults(service: Service, rules: Set<Rule>, journal: Journal) {
  const { clock } = service
  const lasting = new Set<End>()

  const linesHit = (on?: On) => allLines(service).filter((line) => hitsLine(line, on))

  /** Ending a fault twice does no harm. */
  function untilEnded(undo: () => void): End {
    const end = () => {
      if (lasting.delete(end)) undo()
    }
    lasting.add(end)
    return end
  }

  function addRule(rule: Rule, onEnd?: () => void): End {
    rules.add(rule)
    return untilEnded(() => {
      rules.delete(rule)
      onEnd?.()
    })
  }

  /** Applies `tamper` to the next `times` frames of this name. */
  function tamperWith(type: FrameName, times: number, on: On | undefined, tamper: NonNullable<Rule['carry']>): End {
    let left = times
    return addRule({
      carry(passing, pass) {
        if (passing.frame.type === type && hits(passing, on) && left-- > 0) tamper(passing, pass)
        else pass(passing.frame)
      },
    })
  }

  /** Keeps frames back for `ms`, and no longer than the fault lasts. */
  function holdBack(isHeld: (passing: Passing) => boolean, ms?: number): End {
    const held: (() => void)[] = []
    const carry: Rule['carry'] = (passing, pass) => {
      if (!isHeld(passing)) return pass(passing.frame)
      held.push(() => pass(passing.frame))
      if (ms !== undefined) clock.after(ms, () => held.shift()?.())
    }
    return addRule({ carry }, () => {
      for (const release of held.splice(0)) release()
    })
  }

  function changePolicy(change: Partial<Policy>): End {
    const usual = Object.entries(USUAL_POLICY).filter(([key]) => key in change)
    Object.assign(service.policy, change)
    return untilEnded(() => Object.assign(service.policy, Object.fromEntries(usual)))
  }

  return {
    /** Cuts the line without a word: 1006. */
    drop(on?: On): void {
      for (const line of linesHit(on)) hangUp(line)
    },

    close(code: number, reason = '', on?: On): void {
      for (const line of linesHit(on)) hangUp(line, code, reason)
    },

    /** Today's lines stay open and carry nothing either way; new ones work. Ending it cuts those that are left. */
    halfOpen(on?: On): End {
      const dead = linesHit(on)
      for (const { socket } of dead) socket.pause()
      const carry: Rule['carry'] = ({ line, frame }, pass) => dead.includes(line) || pass(frame)
      return addRule({ carry }, () => {
        for (const line of dead) hangUp(line)
      })
    },

    /** The service reads and works, but sends nothing, not even `pong`. When it ends, the backlog comes. */
    silent: (on?: On): End => holdBack((passing) => passing.way === 'down' && hits(passing, on)),

    /** The next `times` connections are cut before `ready`. */
    refuse(times = Infinity, on?: On): End {
      let left = times
      return addRule({ refuses: (line) => hitsLine(line, on) && left-- > 0 })
    },

    /** Delays the frames of one name, or of several, by `ms` or until the fault ends. Others overtake them. */
    hold: (type: FrameName | (FrameName | 'bytes')[], ms?: number, on?: On): End =>
      holdBack((passing) => [type].flat().some((name) => passing.frame.type === name) && hits(passing, on), ms),

    lose: (type: FrameName, times = 1, on?: On): End => tamperWith(type, times, on, () => {}),

    repeat: (type: FrameName, times = 1, on?: On): End =>
      tamperWith(type, times, on, ({ frame }, pass) => {
        pass(frame)
        pass({ ...frame })
      }),

    /** The next frame of this name takes these fields, even another `type`. The store does not change with it. */
    answer: (type: DownName, fields: Fields, on?: On): End =>
      tamperWith(type, 1, on, ({ frame }, pass) => pass({ ...frame, ...fields })),

    /** Any frame, unasked and past all other faults. A text goes out as it stands. */
    send(frame: unknown, on?: On): void {
      for (const { socket } of linesHit(on)) socket.send(typeof frame === 'string' ? frame : JSON.stringify(frame))
    },

    /** Forgets what was kept for replay, also for devices whose line is down. */
    gap(on?: On): void {
      for (const instance of [...service.accounts.values()].flatMap(({ instances }) => [...instances.values()])) {
        const line = instance.line ?? instance.leftBy
        if (line && hitsLine(line, on)) forgetSlot(instance)
      }
    },

    /** A new life of the process, with the same accounts: no resume slots, no running work, turns from 1. */
    restart(): void {
      for (const line of allLines(service)) hangUp(line, CLOSE_RESTARTING)
      for (const account of service.accounts.values()) {
        account.work.ended.abort()
        account.work = noWork()
        abandonTurns(account)
        recogniseHeld(account)
        account.instances.clear()
        agentsOf(account).forEach(makeIdle)
      }
    },

    /** The next turn that is stopped goes on talking: two `cctext` follow its `reply_end`. */
    late(on?: On): End {
      let stopped: unknown
      const end = addRule({
        carry(passing, pass) {
          const { type, brain, turn, replyTo } = passing.frame
          if (type === FRAME.BARGE_IN && hits(passing, on)) stopped = brain
          pass(passing.frame)
          if (type !== FRAME.REPLY_END || brain !== stopped) return
          end()
          for (const text of LATE_TEXTS) pass({ type: FRAME.CCTEXT, text, brain, turn, replyTo })
        },
      })
      return end
    },

    /** The next dashboard shows things as they were `ms` ago, as far as the journal knows, and says so in its `ts`. */
    old: (ms: number, on?: On): End =>
      tamperWith(FRAME.DASHBOARD, 1, on, ({ line, frame }, pass) => {
        const ts = clock.now() - ms
        const sent = journal.of('down').filter(({ uid }) => uid === line.account.uid)
        const earlier = sent.map((entry) => entry.frame).filter(({ type }) => type === FRAME.DASHBOARD)
        const then = earlier.findLast((snapshot) => (asNumber(snapshot.ts) ?? 0) <= ts) ?? earlier[0] ?? frame
        pass({ ...then, ts })
      }),

    /** The service's clock runs `ms` ahead, or behind. */
    clock(ms: number): End {
      clock.offsetMs += ms
      return untilEnded(() => {
        clock.offsetMs -= ms
      })
    },

    http(
      path: string | RegExp,
      { status, body = { ok: false }, html, delay = 0, times = Infinity, hang }: HttpFault,
    ): End {
      const hanging: (() => void)[] = []
      let left = times
      const intercepts: Rule['intercepts'] = async (request, response) => {
        const { pathname } = addressOf(request)
        const matches = typeof path === 'string' ? pathname === path : path.test(pathname)
        if (!matches || left-- <= 0) return false
        if (hang || delay) await new Promise<void>((goOn) => (hang ? hanging.push(goOn) : clock.after(delay, goOn)))
        // Many hosts have all that lies in this folder kept for good, whatever it is.
        const kept = pathname.startsWith('/assets/') && { 'Cache-Control': 'max-age=31536000' }
        if (html) response.writeHead(status ?? 200, { 'Content-Type': 'text/html', ...kept }).end(html)
        else if (status) respond(response, { status, body })
        return Boolean(status || html)
      }
      return addRule({ intercepts }, () => {
        for (const goOn of hanging) goOn()
      })
    },

    /** Lines carry so many bytes a second each way, today's and new ones. What is under way when one is cut is lost. */
    slowLine(bytesPerSecond: number, on?: On): End {
      const lanes = { up: new Map<Line, Lane>(), down: new Map<Line, Lane>() }
      const carry: Rule['carry'] = ({ way, line, frame }, pass) => {
        if (!hitsLine(line, on)) return pass(frame)
        const lane = lanes[way].get(line) ?? createLane(clock)
        lanes[way].set(line, lane)
        lane.push((sizeOf(frame) / bytesPerSecond) * 1000, () => pass(frame))
      }
      return addRule({ carry }, () => {
        for (const lane of [...lanes.up.values(), ...lanes.down.values()]) lane.empty()
      })
    },

    /** Uploads and media files pass at this rate, on the service's clock: while that is frozen, they are stuck. */
    slow(bytesPerSecond: number): End {
      const waiting = new Set<() => void>()
      const pace = (bytes: number) =>
        new Promise<void>((goOn) => {
          waiting.add(goOn)
          clock.after((bytes / bytesPerSecond) * 1000, goOn)
        })
      const endPace = changePolicy({ pace })
      return untilEnded(() => {
        endPace()
        for (const goOn of waiting) goOn()
      })
    },

    media({ cookie = true, missing, gone, empty, cut }: MediaFault): End {
      let emptyPath = empty
      const intercepts: Rule['intercepts'] = async (request, response) => {
        const { pathname } = addressOf(request)
        if (pathname === missing) respond(response, fail(gone ? 410 : 404, 'not_found'))
        else if (pathname === '/upload' && cut) request.once('data', () => request.socket.destroy())
        else if (pathname === emptyPath) {
          emptyPath = undefined
          respond(response, { status: 200 })
        } else return false
        return true
      }
      return addRule({ intercepts }, changePolicy(cookie ? {} : { takesMediaCookie: false }))
    },

    token({ expired, verifyOnly, renew, revoke, inject }: TokenFault): End {
      if (revoke) for (const account of service.accounts.values()) revokeTokens(service, account)
      return changePolicy({
        ...(expired && { tokenLifeSec: -1 }),
        ...(verifyOnly && { demandsVerification: true }),
        ...(renew && { renewsTokens: true }),
        ...(inject && { pageToken: inject }),
      })
    },

    mail: (works: boolean): End => changePolicy({ mailWorks: works }),

    /** The pages take the service to be at this address, and not where they came from. */
    origin: (cloudOrigin: string): End => changePolicy({ cloudOrigin }),

    /** Serves another build, or with "" the same one. */
    release: (dir: string, { broken = false } = {}): End => changePolicy({ releaseDir: dir, releaseBroken: broken }),

    /** As hosts do that make the `ETag` from date and size, when all files have one date. */
    compareSizes: (): End => changePolicy({ comparesSizes: true }),

    /** Ends them all. */
    reset(): void {
      for (const end of lasting) end()
    },
  }
}

function hitsLine({ account, request }: Line, on?: On): boolean {
  if (typeof on !== 'object') return true
  return 'uid' in on ? account.uid === on.uid : deviceOf(request) === on.name
}

function hits({ line, frame }: Passing, on?: On): boolean {
  if (typeof on !== 'string') return hitsLine(line, on)
  const agentId = asText(frame.agentId)
  return [frame.brain, agentId, threadOfAgent({ agentId })].includes(on)
}

/** As it is on the wire, where sound has no stand-in. */
function sizeOf(frame: Fields): number {
  return frame.type === 'bytes' ? (asNumber(frame.length) ?? 0) : JSON.stringify(frame).length
}
