/** A file in the log, as a chip with its name. */

import { t } from '@/i18n'
import { safeRelayUrl } from '@/net/relay-url'
import { fileTypeIcon } from '@/util/file-icon'
import { h } from './dom'

interface IncomingFile {
  url?: string
  name?: string
  mime?: string
}

/** An address that the sanitiser refuses leaves the name without a link. */
export function fileChip({ url = '', name, mime = '' }: IncomingFile): HTMLElement {
  const href = safeRelayUrl(url) || undefined
  return h(
    'a',
    { class: 'filechip', 'data-mime': mime, href, download: name || 'file', target: '_blank' },
    `${fileTypeIcon(name, mime)} ${name || t('file.default')}`,
  )
}
