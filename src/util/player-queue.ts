/** The queue through which voice replies take the sound in turn: at most one of them has it. */

import { attempt } from './attempt'

export interface PlayerEntry {
  stopped: boolean
  /** Starts, or goes on with what has arrived since. */
  play(): void
  /** It has played all it has, yet its voice never closed. Judged by these facts, never by a clock. */
  isStuck(): boolean
  end(): void
}

export interface Player {
  /** The entry that has the sound now. */
  readonly cur: PlayerEntry | null
  /** `entry` has something to play. */
  request(entry: PlayerEntry): void
  /** Somebody wants the sound next. */
  waiting(): boolean
  /** `entry` has the sound, or waits for it. */
  holds(entry: PlayerEntry): boolean
  /** `entry` hands the sound on. */
  done(entry: PlayerEntry): void
  /** Holds the sound while `play` runs, so that live replies only queue. However it ends, the queue moves on. */
  replay<Result>(play: () => Promise<Result>): Promise<Result>
  /** Forgets everyone; nobody is told. */
  clearAll(): void
}

export function createPlayer(): Player {
  let cur: PlayerEntry | null = null
  let queue: PlayerEntry[] = []

  function next(): void {
    queue = queue.filter((entry) => !entry.stopped)
    cur = queue.shift() ?? null
    cur?.play()
  }

  function done(entry: PlayerEntry): void {
    if (entry === cur) next()
  }

  return {
    get cur() {
      return cur
    },
    request(entry) {
      if (entry.stopped) return
      if (entry === cur) return entry.play()
      if (!queue.includes(entry)) queue.push(entry)
      const owner = cur
      if (!owner) return next()
      if (!owner.stopped && !owner.isStuck()) return
      attempt('player', () => owner.end())
      done(owner)
    },
    waiting: () => queue.some((entry) => !entry.stopped),
    holds: (entry) => entry === cur || queue.includes(entry),
    done,
    async replay(play) {
      const placeholder: PlayerEntry = { stopped: false, play() {}, isStuck: () => false, end() {} }
      cur = placeholder
      try {
        return await play()
      } finally {
        done(placeholder)
      }
    },
    clearAll() {
      cur = null
      queue = []
    },
  }
}
