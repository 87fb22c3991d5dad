/** Whoever begins to type in an open chat means its message, also while the call button hides the field. */

import { isTextEntry } from '@/util/space-talk'
import { showTextField } from '../compose-mode'
import { overlayOpen } from '../dialog'
import { chatOpen, currentTab } from '../tabnav'
import { focusField } from './field'

/** These choose by letters themselves. */
const READS_LETTERS = 'select, [role="menu"] *, [role="listbox"] *'

export function typeAnywhere(): void {
  // The letter itself follows the focus into the field.
  document.addEventListener('keydown', (key) => {
    const focused = document.activeElement
    if (!writes(key) || isTextEntry(focused) || focused?.matches(READS_LETTERS)) return
    if (!chatOpen() || currentTab() !== 'chat' || overlayOpen()) return
    showTextField()
    focusField()
  })
}

/** Not a space, which is held to talk, nor a shortcut. AltGr, which writes, can look like Ctrl and Alt, or like Alt. */
function writes({ key, ctrlKey, altKey, metaKey, defaultPrevented }: KeyboardEvent): boolean {
  const isLetter = key.trim().length === 1 || key === 'Dead' || key === 'Process'
  const isShortcut = metaKey || (altKey ? !ctrlKey && /^\w$/.test(key) : ctrlKey)
  return isLetter && !isShortcut && !defaultPrevented
}
