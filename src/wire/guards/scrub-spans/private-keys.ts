/** Finds PEM private-key blocks by pairing their boundaries in one pass. Public keys and certificates are not secret. */

import { matchesOf, re } from '../rule-pattern'

export interface KeyBlock {
  start: number
  /** Just after the begin boundary. */
  bodyStart: number
  /** Just after the first later end boundary with the same label; null when there is none. */
  end: number | null
}

export const PEM_RULE = '-----'

/** Words with one blank between them: PRIVATE KEY, RSA PRIVATE KEY. */
const LABEL = /(?:[A-Z0-9 ](?<! {2}))*?(?<= )PRIVATE KEY/

/** The closing hyphens are only looked at: they may also open the next boundary. */
const BOUNDARY = re`-----(?<side>BEGIN|END) (?<label>${LABEL})(?=-----)`

/** One block for each begin boundary, in text order. */
export function privateKeyBlocks(text: string): KeyBlock[] {
  const blocks: KeyBlock[] = []
  const openByLabel = new Map<string | undefined, KeyBlock[]>()
  for (const match of matchesOf(BOUNDARY, text)) {
    const label = match.groups?.label
    const boundaryEnd = match.index + match[0].length + PEM_RULE.length
    let open = openByLabel.get(label) ?? []
    if (match.groups?.side === 'BEGIN') {
      const block = { start: match.index, bodyStart: boundaryEnd, end: null }
      blocks.push(block)
      open.push(block)
    } else {
      for (const block of open) if (block.bodyStart <= match.index) block.end = boundaryEnd
      open = open.filter((block) => block.end === null)
    }
    openByLabel.set(label, open)
  }
  return blocks
}
