/**
 * What a drawing unfolds to. It may show one of its parts in ten places, and each of these ten of another: a few
 * lines, over which an engine stands still for minutes. So its elements are counted as often as they are drawn.
 */

/** About two seconds of a fast computer's time. Charts with 50,000 points stay below it. */
const COST_MAX = 120_000
/** What moves is drawn anew in every frame. */
const MOVING_FACTOR = 40
const CHARS_PER_ELEMENT = 10
const CHARS_PER_CORNER = 4
/** Editors shorten addresses so. Longer ones, or some made of others, serve only to grow. */
const ENTITY_MAX_CHARS = 200

const TOKEN =
  /<!--.*?-->|<!\[CDATA\[(.*?)\]\]>|<\?.*?\?>|<!DOCTYPE[^[>]*(?:\[(.*?)\]\s*)?>|<\/[^>]*>|<([^\s/>]+)((?:[^"'>]|"[^"]*"|'[^']*')*)>|[^<]+/gs
const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g
const ENTITY = /<!ENTITY\s+([^\s"']+)\s+(?:"([^"]*)"|'([^']*)')/g
const STYLE = /<(?:\w+:)?style\b[^>]*>(.*?)<\/(?:\w+:)?style/gs
const RULE = /([^{};]*)\{([^{}]*)\}/g
const REFERENCE = /#([^\s'")]+)/g
const INNER_DRAWING = /data:image\/svg\+xml([^,]*),([^"')\s]*)/gi
/** Nobody writes these by hand, and what they add would go uncounted. */
const HIDDEN_STYLE = /data:text\/css|<!ATTLIST[^>]*["'][^"'>]*#/i
/** Filters are worked out point by point, in some engines on the page's own thread. Nobody draws with more than this. */
const FILTER_MAX = new Map([
  ['numOctaves', 10],
  ['order', 15],
  ['radius', 100],
])
const MOVING = /^(?:animate\w*|set)$/
/** What an element hands down to all that it holds. */
const HANDED_DOWN = /^\s*(?:fill|stroke|marker)/
/** Drawn at each corner of a line. */
const AT_CORNERS = /^\s*marker(?:-mid)?\s*:/

interface Part {
  /** How often something is drawn here. */
  places: number
  /** The same with what fills, frames and cuts it, as often as that is drawn. */
  all: number
  /** What is still to be added: parts that it holds or repeats, and those that a property names. */
  uses: { part: Part | string; property: string }[]
}

export function isCheapToDraw(source: string): boolean {
  try {
    return costOf(source) <= COST_MAX
  } catch {
    // Too deep to be followed to its end.
    return false
  }
}

export function costOf(source: string): number {
  if (HIDDEN_STYLE.test(source)) return Infinity
  const entities = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" }))
  const rules = [...source.matchAll(STYLE)].flatMap(([, sheet = '']) => rulesOf(sheet))
  const named = new Map<string, Part>()
  const top: Part = { places: 0, all: 0, uses: [] }
  const open = [{ part: top, name: '' }]
  let moving = false
  let corners = 0

  for (const [token, data, subset, tag, attributes = ''] of source.matchAll(TOKEN)) {
    const around = open.at(-1)
    if (!around) break
    if (subset) {
      for (const [, name = '', double = '', single = ''] of subset.matchAll(ENTITY)) {
        const value = double + single
        if (value.length > ENTITY_MAX_CHARS || /[&%<]/.test(value)) return Infinity
        entities.set(name, value)
      }
    } else if (tag) {
      const name = tag.replace(/.*:/, '')
      const part = begin(name, attributes)
      if (attributes.endsWith('/')) end(part, around.part)
      else open.push({ part, name })
    } else if (token.startsWith('</')) {
      open.pop()
      const outer = open.at(-1)
      if (outer) end(around.part, outer.part)
    } else if (!/^(?:style|script)$/.test(around.name) && (data ?? !token.startsWith('<'))) {
      around.part.all += (data ?? token).trim().length / (around.name === 'textPath' ? 1 : CHARS_PER_ELEMENT)
    }
  }
  return unfold(top).all * (moving ? MOVING_FACTOR : 1)

  function begin(name: string, attributes: string): Part {
    const part: Part = { places: 1, all: 1, uses: [] }
    const marks = ['*', name]
    const styles: string[] = []
    if (MOVING.test(name)) moving = true
    for (const [, given = '', double = '', single = ''] of attributes.matchAll(ATTRIBUTE)) {
      const attribute = given.replace(/.*:/, '')
      const value = decoded(double + single)
      // A gradient is a look-up, however often it is used.
      if (attribute === 'id' && !name.endsWith('Gradient')) named.set(value, part)
      if (attribute === 'id') marks.push(`#${value}`)
      else if (attribute === 'class') marks.push(...value.split(/\s+/).map((word) => `.${word}`))
      else if (attribute === 'style') styles.push(...value.split(';'))
      else if (attribute === 'd' || attribute === 'points') corners = Math.max(corners, value.length / CHARS_PER_CORNER)
      else if (attribute === 'href') use(part, '', value)
      else if (Number.parseFloat(value) > (FILTER_MAX.get(attribute) ?? Number.POSITIVE_INFINITY)) part.all = Infinity
      else styles.push(`${attribute}:${value}`)
    }
    for (const rule of rules) if (marks.some((mark) => rule.marks.has(mark))) styles.push(...rule.styles)
    for (const style of styles) use(part, style, style)
    return part
  }

  function use(part: Part, property: string, value: string): void {
    if (/^\s*(?:-webkit-)?animation(?:-name)?\s*:/.test(value)) moving = true
    if (value.includes('data:')) {
      for (const [, type = '', data = ''] of value.matchAll(INNER_DRAWING)) {
        const inner = decodeURIComponent(data)
        part.all += costOf(/;base64$/i.test(type) ? atob(inner) : inner)
      }
    } else if (value.includes('#')) {
      for (const [, id = ''] of value.matchAll(REFERENCE)) part.uses.push({ part: id, property })
    }
  }

  function decoded(value: string): string {
    if (!value.includes('&')) return value
    return value.replace(/&(?:#x([\da-f]+)|#(\d+)|([^;]+));/gi, (_, hex, decimal, name) =>
      name ? (entities.get(name) ?? '') : String.fromCodePoint(hex ? Number.parseInt(hex, 16) : Number(decimal)),
    )
  }

  function unfold(part: Part): Part {
    const { uses } = part
    // An engine follows no ring either.
    part.uses = []
    const found = uses.flatMap(({ part, property }) => {
      const used = typeof part === 'string' ? (named.get(part) ?? named.get(decodeURIComponent(part))) : part
      return used ? { used: unfold(used), property } : []
    })
    for (const { used, property } of found) if (!property) add(used, part)
    const { places } = part
    for (const { used, property } of found) {
      if (property)
        part.all += used.all * (HANDED_DOWN.test(property) ? places : 1) * (AT_CORNERS.test(property) ? corners : 1)
    }
    return part
  }
}

function end(part: Part, outer: Part): void {
  if (part.uses.length > 0) outer.uses.push({ part, property: '' })
  else add(part, outer)
}

function add(part: Part, sum: Part): void {
  sum.places += part.places
  sum.all += part.all
}

/** Whom a rule may meet, at least: any name in its selector will do. */
function rulesOf(sheet: string): { marks: Set<string>; styles: string[] }[] {
  return [...sheet.matchAll(RULE)].flatMap(([, selector = '', body = '']) => {
    const styles = body.split(';').filter((style) => /#|data:|animation/.test(style))
    const marks = new Set(selector.includes('[') ? ['*'] : selector.match(/[.#]?[\w-]+|\*/g))
    return styles.length > 0 ? { marks, styles } : []
  })
}
