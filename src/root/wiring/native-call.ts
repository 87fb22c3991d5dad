/** Inside the shells: the iPhone's native call, and Android's keep-alive for the page's own. */

import { nativeCallRunning } from '@/app/call-state'
import { initNativeCall, updateContext } from '@/app/native-call'
import { createCallKeepAlive } from '@/net/native-call-keepalive'
import { dropInflightReplies } from '../connection'
import { onMsg } from '../dispatch'
import { footer } from '../footer'
import { clearReauthIdentityBoundary } from '../identity'
import { inTurn } from '../in-turn'

export * from '@/app/native-call'

export const keepAlive = createCallKeepAlive()

export function wire(): void {
  initNativeCall({
    tray: footer.attachPrev,
    onMsg,
    reauth: () => void clearReauthIdentityBoundary(),
    dropInflightReplies: () => inTurn(dropInflightReplies),
  })
  void keepAlive.reset()
}

/** The runtime sends what it hears to the thread that it knows. */
export function followThread(): void {
  if (nativeCallRunning) updateContext()
}
