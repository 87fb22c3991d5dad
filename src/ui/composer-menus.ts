/** The two menus above the composer: the one that a slash opens, and the one behind the plus key. */

import './composer-menus.css'

export { initPlusMenu, type PlusMenu } from './composer-menus/plus'
export { closeSlashMenu, initSlashMenu, slashMenuOpen, slashRefresh, updateSlashDraft } from './composer-menus/slash'
