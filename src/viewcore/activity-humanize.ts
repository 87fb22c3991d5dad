/**
 * An agent's tool steps in plain words: what it is doing, what it did, and what it changed.
 * The desktop app runs these very rules, so that both ends say the same words for the same work.
 */

import { cardOf, helperLine, ofAgent, regroup, serverNow, sinceText } from './activity-humanize/desktop'
import { DIFF_FOLD_AT, DIFF_FOLD_SHOW, diffText, diffView } from './activity-humanize/diff'
import { DIFF_ID_TAIL, DIFF_IDS, editsOf } from './activity-humanize/edits'
import { endedText } from './activity-humanize/endings'
import { ARGS, CODEX_SUM, catByLabel, catOf, ICON, lastRun, NAME_CAT, runsOf } from './activity-humanize/rows'
import { detailOf, elapsedText, sentence, stepOf } from './activity-humanize/sentences'
import { useT } from './activity-humanize/texts'
import { clockText, EDIT_SHOW, rowsOfWork, summaryOf, workLastAt, workView } from './activity-humanize/work'

export { type DiffBlock, type DiffRow, type DiffSheet, hasDiffText } from './activity-humanize/diff'
export type { DiffHandle, EditedFile, LineCounts } from './activity-humanize/edits'
export type { ActivityRow } from './activity-humanize/rows'
export type { EditsCard, StepEntry, WorkView } from './activity-humanize/work'

export const ActivityHumanize = {
  ofAgent,
  lastRun,
  sentence,
  stepOf,
  regroup,
  cardOf,
  helperLine,
  summaryOf,
  editsOf,
  endedText,
  rowsOfWork,
  workView,
  workLastAt,
  useT,
  clockText,
  EDIT_SHOW,
  _tables: { NAME_CAT, ARGS, CODEX: CODEX_SUM },
  runsOf,
  catOf,
  catByLabel,
  detailOf,
  serverNow,
  elapsedText,
  sinceText,
  ICON,
  diffView,
  diffText,
  DIFF_ID_TAIL,
  DIFF_IDS,
  DIFF_FOLD_AT,
  DIFF_FOLD_SHOW,
}
Object.assign(globalThis, { ActivityHumanize })
