/** A mirror of the dashboard's contacts and the open thread. No layout shows it, and the shells do without. */

import { t } from '@/i18n'
import { dotted } from '@/util/agent-label'
import { onWipe } from '@/util/wipe'
import type { Contact, ThreadId } from '@/wire/types'
import { h } from './dom'
import { createRefill } from './refill'

export const contactsEl = h('div', { id: 'contacts', class: 'contacts', hidden: true })

const refill = createRefill(contactsEl)

/** A single contact leaves nothing to choose. */
export function renderContacts(contacts: Contact[], open: ThreadId, onPick: (id: ThreadId) => void): void {
  const offered = contacts.length > 1 ? contacts : []
  const offline = t('status.offline')
  refill([offered, open, offline], () => offered.map(chipOf))

  function chipOf({ id, name, blurb, online }: Contact): HTMLElement {
    const title = dotted(blurb || name, online ? '' : offline)
    const chip = h(
      'button',
      { class: 'contactchip', title, onclick: () => onPick(id) },
      h('i', { class: 'cdot' }),
      name,
    )
    chip.classList.toggle('active', id === open)
    chip.classList.toggle('off', !online)
    return chip
  }
}

onWipe('contacts strip', () => refill(null, () => []))
