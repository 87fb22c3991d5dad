/**
 * Builds the patterns of the claim rules and the scrubbers out of small named pieces.
 *
 * A pattern ignores letter case as soon as one of its pieces does. None is global, so none remembers a position.
 */

/** A pattern with other patterns set into it, each as one group: re`${VERB}了`. */
export function re(text: TemplateStringsArray, ...pieces: RegExp[]): RegExp {
  return new RegExp(String.raw(text, ...pieces.map(grouped)), caseFlag(pieces))
}

/** Alternatives, tried in the order given. A string lists plain words between blanks: anyOf('没 未', /不(?!错)/). */
export function anyOf(...choices: (string | RegExp)[]): RegExp {
  const pieces = choices.map((choice) =>
    typeof choice === 'string' ? new RegExp(choice.replaceAll(' ', '|')) : choice,
  )
  return new RegExp(`(?:${pieces.map((piece) => piece.source).join('|')})`, caseFlag(pieces))
}

/** Every match that starts at or after `from`, each beginning where the one before ended. */
export function* matchesOf(pattern: RegExp, text: string, from = 0): Generator<RegExpExecArray> {
  if (from === 0 && !pattern.test(text)) return
  const search = new RegExp(pattern, `${pattern.flags}g`)
  search.lastIndex = from
  for (let match = search.exec(text); match; match = search.exec(text)) {
    yield match
    if (match[0] === '') search.lastIndex++
  }
}

function grouped(piece: RegExp): string {
  return `(?:${piece.source})`
}

function caseFlag(pieces: RegExp[]): string {
  return pieces.some((piece) => piece.ignoreCase) ? 'i' : ''
}
