/** Building and finding elements. Text only ever becomes a text node. */

export type Child = Node | string | number | false | null | undefined

type Listeners = { [Name in keyof HTMLElementEventMap as `on${Name}`]?: (event: HTMLElementEventMap[Name]) => void }

/** `true` sets an attribute without a value; `false` and nothing leave it out. */
type Attribute = string | number | boolean | null | undefined

export type Props = Listeners & Record<string, Attribute | Listeners[keyof Listeners]>

/** For a field of names, paths or keys, which the system must not improve. */
export const VERBATIM: Props = { autocapitalize: 'off', autocomplete: 'off', autocorrect: 'off', spellcheck: 'false' }

let idsGiven = 0

/** `h('button', { class: 'cfmbtn', onclick: close }, t('common.cancel'))` */
export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  props?: Props | null,
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const el = document.createElement(tag)
  for (const name in props) {
    const value = props[name]
    if (typeof value === 'function') el.addEventListener(name.slice(2), (event) => Reflect.apply(value, el, [event]))
    else if (value === true) el.setAttribute(name, '')
    else if (isPresent(value)) el.setAttribute(name, String(value))
  }
  for (const child of children) if (isPresent(child)) el.append(typeof child === 'number' ? String(child) : child)
  return el
}

/** An element that the page must carry; it fails loudly when the page and the code disagree. */
export function byId(id: string): HTMLElement
export function byId<Kind extends Element>(id: string, kind: new () => Kind): Kind
export function byId(id: string, kind: new () => Element = HTMLElement): Element {
  const el = document.getElementById(id)
  if (el instanceof kind) return el
  throw new Error(`The page has no #${id}`)
}

/** Touches the page only when the text really differs. */
export function setText(el: Node, text: string): void {
  if (el.textContent !== text) el.textContent = text
}

/**
 * A text of any length, to be appended in parts. Where blanks are kept and scripts or emoji mix, the engine needs time
 * with the square of a part's length: minutes for what takes a second this way.
 */
export function textParts(text: string): string[] {
  return text.match(/.{500}\S*\s*|.+/gs) ?? []
}

/** Sets an attribute, or removes it for null; touches the page only on a real change. */
export function setAttr(el: Element, name: string, value: string | null): void {
  if (value === null) el.removeAttribute(name)
  else if (el.getAttribute(name) !== value) el.setAttribute(name, value)
}

/** For what refers to `el` by its id, such as a name or a description. */
export function idOf(el: Element): string {
  el.id ||= `el-${++idsGiven}`
  return el.id
}

/** A key's tooltip and name. A screen reader would tell the tooltip too, if the key had no other description. */
export function setTip(el: Element, text: string, name = text): void {
  setAttr(el, 'title', text)
  setAttr(el, 'aria-label', name)
  setAttr(el, 'aria-describedby', 'untold')
}

/** The nearest element around an event's target that matches `selector`. */
export function closestTo(event: Event, selector: string): HTMLElement | null {
  return event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null
}

/** True while an input method owns the key. Safari may say so only through the old key code (WebKit bug 165004). */
export function isComposing(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229
}

/** Enter as a command, not as the end of an input method's word. */
export function isEnter(event: KeyboardEvent): boolean {
  return event.key === 'Enter' && !isComposing(event)
}

/** Ctrl or Command with this letter. On a keyboard of other letters, the key goes by its place. */
export function isShortcut({ key, code, ctrlKey, metaKey, altKey }: KeyboardEvent, letter: string): boolean {
  const isIt = key.toUpperCase() === letter || (code === `Key${letter}` && /[^ -~]/.test(key))
  return isIt && (ctrlKey || metaKey) && !altKey
}

/**
 * Enter, unless Shift asks for a new line. An iPhone reports Shift by itself wherever a sentence begins, and so does an
 * iPad, which calls itself a Mac.
 */
export function isSendKey(event: KeyboardEvent, field: HTMLTextAreaElement): boolean {
  const before = field.value.slice(0, field.selectionStart)
  const isTouchedApple = navigator.maxTouchPoints > 0 && navigator.userAgent.includes('Mac OS X')
  const isAutomatic = isTouchedApple && /(?:^|\n|[.!?]\s)$/.test(before)
  return isEnter(event) && (!event.shiftKey || isAutomatic)
}

function isPresent<Value>(value: Value | false | null | undefined): value is Value {
  return value !== false && value !== null && value !== undefined
}

/** Empties a field for good. Undo and Redo would bring its text back, even a password, unless it has left the page. */
export function eraseField(field: HTMLInputElement | HTMLTextAreaElement): void {
  const hadFocus = field === document.activeElement
  field.value = ''
  field.parentNode?.insertBefore(field, field.nextSibling)
  // WebKit forgets what can be undone only when a frame goes.
  document.documentElement.appendChild(h('iframe', { hidden: true })).remove()
  if (hadFocus) field.focus({ preventScroll: true })
}
