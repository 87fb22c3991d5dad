/** What the ways to pay for an engine are called. */

import { type MessageKey, t } from '@/i18n'
import { table } from './table'

const ENG_NAME = table<MessageKey>({
  'claude-sub': 'eng.name.sub',
  'claude-token': 'eng.name.token',
  'anthropic-api': 'eng.name.api',
})

/** A backend that we do not know goes by its type. */
export function engName(type: string): string {
  const key = ENG_NAME[type]
  return key ? t(key) : type
}
