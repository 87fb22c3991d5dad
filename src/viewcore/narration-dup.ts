/** An agent's final text repeats its live narration word for word. This finds the narration that would stand twice. */

/** Shorter bodies ("OK", "Done") are too common to judge. */
const MIN_BODY = 8

/** The ascending positions of the `lines` that repeat `body`: one by one, or as a run that ends with the last. */
export function dupNarrationDrop(lines: readonly string[], body: string): number[] {
  if (body.trim().length < MIN_BODY) return []
  const wanted = norm(body)
  const said = lines.map(norm)
  const runStart = trailingRun(said, wanted)
  return said.flatMap((line, at) => (at >= runStart || line === wanted ? [at] : []))
}

/** Where the last lines begin that together read `wanted`; past the end when there are none. */
function trailingRun(said: string[], wanted: string): number {
  let run = ''
  for (let at = said.length - 1; at >= 0 && run.length < wanted.length; at--) {
    run = said[at] + run
    if (run === wanted) return at
  }
  return said.length
}

/** The two roads differ in spaces and line breaks, and in nothing else. */
function norm(text: string): string {
  return text.replace(/\s/g, '')
}
