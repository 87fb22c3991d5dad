/** Inside the shells: the native composer and sign-in curtain. */

import { install } from '@/app/native-chat'
import { initNativeComposerMenus } from '@/app/native-composer-menus'
import { byId } from '@/ui/dom'
import { showConsent } from '../consent'
import { footer } from '../footer'
import { plusMenu } from './attach'

export { formFills, pickAttachments, sync } from '@/app/native-chat'
export { fillNativeComposer } from '@/app/native-composer-menus'

export function wire(): void {
  const { composeEl, ta, callBtn, menu } = footer
  initNativeComposerMenus({ menu, plus: plusMenu })
  install({ composeEl, ta, talkbar: callBtn, vtoggle: byId('vtoggle'), showConsent })
}
