/** A file from the assistant, as a chip with its name. Pictures and videos are chips too until there is a viewer. */

import { t } from '@/i18n'
import { safeRelayUrl } from '@/net/relay-url'
import { fileTypeIcon } from '@/util/file-icon'
import { bubble } from './bubble'
import { h } from './dom'

interface IncomingFile {
  url?: string
  name?: string
  mime?: string
}

export function renderIncomingFile(file: IncomingFile): HTMLElement {
  const el = bubble('cc')
  el.append(fileChip(file))
  return el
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
