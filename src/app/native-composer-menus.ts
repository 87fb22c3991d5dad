/** The slash menu and the plus menu outlive the footer: they float above the native composer, which drives them. */

import { closeSlashMenu, type PlusMenu, updateSlashDraft } from '@/ui/composer-menus'
import { asText } from '@/util/read'

let plus: PlusMenu | undefined
/** Known from the first time that the native composer opened a menu. */
let fill: ((text: string) => void) | undefined

export function initNativeComposerMenus(menus: { menu: HTMLElement; plus?: PlusMenu }): void {
  plus = menus.plus
  addEventListener('uvra-native-interaction-ready', () => {
    for (const menu of [menus.menu, plus?.menu]) {
      menu?.classList.add('native-composer-menu')
      if (menu) document.body.append(menu)
    }
  })
}

export function closeNativeComposerMenus(): void {
  closeSlashMenu()
  plus?.close()
}

/** True when the native composer took the chosen command. */
export function fillNativeComposer(text: string): boolean {
  fill?.(text)
  return fill !== undefined
}

export function handleNativeComposerAction(action: Record<string, unknown>, fillDraft: (text: string) => void): void {
  const { type, text, composerMenu, composing } = action
  if (!document.body.matches('.native-chat-interaction')) closeNativeComposerMenus()
  else if (type === 'draft' && composerMenu === 'true') {
    fill = fillDraft
    plus?.close()
    updateSlashDraft(asText(text), composing === 'true')
  } else if (type === 'composerPlus') {
    fill = fillDraft
    plus?.toggle()
  } else if (type !== 'draft' && type !== 'bottomInset') closeNativeComposerMenus()
}
