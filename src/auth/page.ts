/** What all flows of the standalone pages do to the page: screens, banner, field errors, and the way onward. */

import { byId, type Child, eraseField, h } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { unstoredToken } from './service'
import { type TextKey, tt } from './texts'

const SCREENS = ['formScreen', 'verifyScreen', 'doneScreen'] as const
const REDIRECT_MS = 900

/** Each has an input `f_<name>` and a help line `<name>help`. */
export type FieldName = 'email' | 'pw' | 'pw2' | 'consent' | 'code'

export function queryValue(key: string): string {
  return new URLSearchParams(location.search).get(key) ?? ''
}

export function field(name: FieldName): HTMLInputElement {
  return byId(`f_${name}`, HTMLInputElement)
}

export function showScreen(shown: (typeof SCREENS)[number]): void {
  for (const id of SCREENS) byId(id).hidden = id !== shown
  // The page may stay open, or come back, for somebody else.
  if (shown !== 'formScreen') document.querySelectorAll<HTMLInputElement>('input.field').forEach(eraseField)
}

export function showDone(key: TextKey, ...extras: Node[]): void {
  showScreen('doneScreen')
  byId('doneMsg').textContent = tt(key)
  byId('doneExtra').replaceChildren(...extras)
  byId('doneMsg').focus()
}

/** The empty text hides the banner. */
export function setMsg(text: string, kind: 'ok' | 'err' = 'err'): void {
  const banner = byId('msg')
  banner.textContent = text
  banner.className = kind
  banner.hidden = !text
  banner.scrollIntoView({ block: 'nearest' })
}

/** Without words it clears the field's error. */
export function fieldErr(name: FieldName, ...words: (Node | string)[]): void {
  const help = byId(`${name}help`)
  help.replaceChildren(...words)
  help.classList.toggle('err', words.length > 0)
  field(name).setAttribute('aria-invalid', String(words.length > 0))
}

/** Keeps `button` locked, and saying so, until `work` has ended. */
export async function busyBtn<Result>(button: HTMLButtonElement, work: Promise<Result>): Promise<Result> {
  const label = button.textContent
  const set = (busy: boolean) => {
    button.disabled = busy
    button.dataset.busy = busy ? '1' : '0'
    button.textContent = busy ? tt('busy') : label
  }
  set(true)
  return work.finally(() => set(false))
}

export function link(href: string, text: Child): HTMLAnchorElement {
  return h('a', { href }, text)
}

/**
 * Where to go after success. Never off this origin: a link to a sign-in page must not be a way to elsewhere.
 * Nor with a fragment, in which it could carry somebody else's token.
 */
export function nextPath(): string {
  const next = queryValue('next').replace(/#.*/s, '')
  if (inNativeShell() || !/^\/(?!\/)/.test(next)) return '/'
  try {
    return new URL(next, location.href).origin === location.origin ? next : '/'
  } catch {
    return '/'
  }
}

export function withNext(path: string): string {
  return `${path}?next=${encodeURIComponent(nextPath())}`
}

/** Says that it is done, and leaves for the destination; Back does not lead here again. */
export function goNext(done: TextKey): void {
  showDone(done)
  setMsg(tt('redirecting'), 'ok')
  const token = encodeURIComponent(unstoredToken)
  setTimeout(() => location.replace(token ? `/#auth_token=${token}` : nextPath()), REDIRECT_MS)
}
