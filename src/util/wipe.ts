/**
 * The steps of the identity wipe. State that belongs to a person joins one where it is declared, at the top level of
 * its module: so whatever is loaded is wiped, and nobody keeps a list of it.
 *
 *     const marks = table<number>()
 *     onWipe('unseen replies', () => clearTable(marks))
 */

import { attempt } from './attempt'

/** In the order in which they run. No step relies on an earlier one's success. */
export const WIPE_STEPS = [
  /*  1 */ 'owner of the local data',
  /*  2 */ 'transport',
  /*  3 */ 'watchdogs and notices',
  /*  4 */ 'attachments',
  /*  5 */ 'unsent text',
  /*  6 */ 'sign-in gate and account',
  /*  7 */ 'typed sends and outbox',
  /*  8 */ 'armed sign-out',
  /*  9 */ 'local history',
  /* 10 */ 'history sync, quote, search and menu',
  /* 11 */ 'open thread',
  /* 12 */ 'consent',
  /* 13 */ 'voice uplink',
  /* 14 */ 'dashboard',
  /* 15 */ 'quota, depth, own key and push',
  /* 16 */ 'what the log has drawn',
  /* 17 */ 'caches by thread and agent',
  /* 18 */ 'pending thread resets',
  /* 19 */ 'turns and delivery ledger',
  /* 20 */ 'stop keys of dispatched tasks',
  /* 21 */ 'background tasks',
  /* 22 */ 'activity rings',
  /* 23 */ 'live narration',
  /* 24 */ 're-login strip',
  /* 25 */ 'notification feed',
  /* 26 */ 'approval requests',
  /* 27 */ 'unseen replies',
  /* 28 */ 'agent mail',
  /* 29 */ 'work-order mirror',
  /* 30 */ 'media cache',
  /* 31 */ 'reply acknowledgements',
  /* 32 */ 'voice marks',
  /* 33 */ 'chosen voice',
  /* 34 */ 'notice choices by agent',
  /* 35 */ 'feedback',
  /* 36 */ 'projects',
  /* 37 */ 'model picker',
  /* 38 */ 'playback',
  /* 39 */ 'sheets',
  /* 40 */ 'viewers',
  /* 41 */ 'engine settings',
  /* 42 */ 'member form',
  /* 43 */ 'own-key fields and language list',
  /* 44 */ 'contacts strip',
  /* 45 */ 'roster',
  // After 9 and 16, or it would find nothing changed.
  /* 46 */ 'transcript',
  /* 47 */ 'header',
  /* 48 */ 'member form, should a redraw have shown it',
] as const

export type WipeStep = (typeof WIPE_STEPS)[number]

/** Steps that nothing joins, and why. They keep their numbers, by which the wipe's record names a failure. */
export const IDLE_STEPS: Partial<Record<WipeStep, string>> = {
  projects: 'They live and die with their sheet.',
  'member form, should a redraw have shown it': 'No redraw shows it.',
}

const resets: [WipeStep, () => unknown][] = []

/** Within one step the resets run in the order in which their modules were loaded. */
export function onWipe(step: WipeStep, reset: () => unknown): void {
  resets.push([step, reset])
}

/** Runs every reset of the step, whatever becomes of the others. False when one failed. */
export function runWipeStep(step: WipeStep): boolean {
  const outcomes = resets
    .filter(([its]) => its === step)
    .map(([, reset]) =>
      attempt(`wipe: ${step}`, () => {
        reset()
        return true
      }),
    )
  return outcomes.every(Boolean)
}
