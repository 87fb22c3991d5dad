/** Readers for the edges: they turn what came from a frame, from storage or from JSON into a type. */

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

export function asRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

/** The records of a list that the other end promised; one bad element must not spoil the rest. */
export function recordsIn<Item>(list: readonly Item[] | null | undefined): Item[] {
  return Array.isArray(list) ? list.filter((item): boolean => isRecord(item)) : []
}

export function asText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

/** A finite number, else nothing: a value that was not read never turns into 0. */
export function asNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** Nothing when the text is missing or no JSON. */
export function parseJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined
  } catch {
    return undefined
  }
}

/** The words of whatever was thrown. */
export function messageOf(thrown: unknown): string {
  return asText(asRecord(thrown).message) || String(thrown ?? '')
}
