/** Whether the space key types or talks. The desktop app follows the same rule. */

/** As much of an element as the rule looks at. */
interface Focused {
  tagName?: string
  type?: string
  value?: string
  isContentEditable?: boolean
}

const TEXT_TYPES = ['', 'text', 'search', 'email', 'url', 'tel', 'password', 'number']

export function isTextEntry(el: Focused | null): boolean {
  const tag = el?.tagName?.toLowerCase()
  if (!el || !tag) return false
  if (el.isContentEditable || tag === 'textarea') return true
  return tag === 'input' && TEXT_TYPES.includes(el.type?.toLowerCase() ?? '')
}

/** No message begins with a space, so the empty composer talks too. */
export function spaceIntent(focused: Focused | null, composer: Focused): 'talk' | 'type' {
  if (focused === composer) return composer.value?.trim() ? 'type' : 'talk'
  return isTextEntry(focused) ? 'type' : 'talk'
}
