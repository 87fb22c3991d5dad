/** Walks the claim forms of the change and the cancel rule over a sentence. */

import { NO_CLAUSE_BREAK } from '../claims-clause'
import { type Hit, hitAt, readSentence, type Stretch } from '../claims-hits'
import { matchesOf, re } from '../rule-pattern'

export interface Form {
  name: 'already' | 'marked' | 'bare' | 'ba' | 'fromto' | 'en'
  /** Has the group `verb`. A match without that group is no hit; it only moves the search on. */
  pattern: RegExp
  /** The hit starts at the verb's last occurrence in the match, not where the match starts. */
  startsAtVerb?: true
}

export interface ActionHit extends Hit {
  form: Form['name']
  verb: string
  /** The whole sentence before the hit. */
  earlier: Stretch
  /** The whole sentence after the hit. */
  later: Stretch
  /** From the clause's start to the hit's end. */
  throughHit: Stretch
  /** From just after the verb (in a `ba` hit: after 把) to the clause's end. */
  afterVerb: Stretch
}

/** "Already", up to the verb: 已经帮你. 而已, 不已 and 得已 are other words. */
export const ALREADY_LEAD = re`(?<![而不得])已经?${NO_CLAUSE_BREAK}{0,10}?`

/** The object set before its verb: 把备注. */
export const BA_LEAD = re`把${NO_CLAUSE_BREAK}{1,12}?`

export function someHit(text: string, forms: readonly Form[], isClaim: (hit: ActionHit) => boolean): boolean {
  const sentence = readSentence(text)
  for (const form of forms) {
    for (const match of matchesOf(form.pattern, text)) {
      const verb = match.groups?.verb
      if (!verb) continue
      const verbAt = match.index + match[0].lastIndexOf(verb)
      const start = form.startsAtVerb ? verbAt : match.index
      const end = match.index + match[0].length
      const { from, to } = sentence.clauseAround(start, end)
      const hit: ActionHit = Object.assign(hitAt(sentence, start, end), {
        form: form.name,
        verb,
        earlier: sentence.stretch(0, start),
        later: sentence.stretch(end, text.length),
        throughHit: sentence.stretch(from, end),
        afterVerb: sentence.stretch(form.name === 'ba' ? start + 1 : verbAt + verb.length, to),
      })
      if (isClaim(hit)) return true
    }
  }
  return false
}
