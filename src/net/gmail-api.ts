/** The user's mail link: its status, connecting and disconnecting. Nothing here rejects. */

import { t } from '@/i18n'
import { SITE_HOST } from '@/i18n/src/deployment'
import { asText } from '@/util/read'
import { authPost } from './auth-api'

export interface GmailStatus {
  connected: boolean
  email: string
  /** The service has the mail link set up. */
  configured: boolean
}

export interface GmailApi {
  /** Null means "not read", which is not the same as "not connected". */
  gmailStatus(): Promise<GmailStatus | null>
  gmailConnect(): Promise<{ ok: true } | { ok: false; error: string }>
  gmailDisconnect(): Promise<{ ok: true } | null>
}

/** The only address that a reply may send the user to. */
const GMAIL_START_OK = `https://${SITE_HOST}/gmail/connect/start?`

export function makeGmailApi({ openOAuthUrl }: { openOAuthUrl(url: string): void }): GmailApi {
  return {
    async gmailStatus() {
      const { good, j } = await ask('/gmail/status')
      return good
        ? { connected: Boolean(j.connected), email: asText(j.email), configured: Boolean(j.configured) }
        : null
    },
    async gmailConnect() {
      const { good, j } = await ask('/gmail/connect/prepare')
      const url = asText(j.openUrl)
      if (!good || !url.startsWith(GMAIL_START_OK)) {
        return { ok: false, error: asText(j.error) || t('apis.connect_failed') }
      }
      openOAuthUrl(url)
      return { ok: true }
    },
    async gmailDisconnect() {
      return (await ask('/gmail/disconnect')).good ? { ok: true } : null
    },
  }
}

function ask(path: string): Promise<{ good: boolean; j: Record<string, unknown> }> {
  return authPost(path, {}, true).then(
    ({ status, j }) => ({ good: status >= 200 && status < 300 && j.ok === true, j }),
    () => ({ good: false, j: {} }),
  )
}
