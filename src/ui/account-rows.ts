/** Remembered accounts as rows: a tap switches, the key beside it forgets. */

import { needsPassword, type RememberedAccount } from '@/net/account-store'
import { keyed } from './auth-views'
import { h } from './dom'
import { icon } from './icon'

export interface RowActions {
  pick(account: RememberedAccount, key: HTMLElement): void
  forget(account: RememberedAccount): void
}

export function drawAccountRows(list: HTMLElement, accounts: RememberedAccount[], actions: RowActions): void {
  list.replaceChildren(...accounts.map((account) => accountRow(account, actions)))
}

export function setRowBusy(key: HTMLElement, busy: boolean): void {
  key.classList.toggle('busy', busy)
  key.setAttribute('aria-busy', String(busy))
}

function accountRow(account: RememberedAccount, actions: RowActions): HTMLElement {
  const [initial = '?'] = account.email
  const key: HTMLElement = h(
    'button',
    { type: 'button', class: 'acct-main', onclick: () => actions.pick(account, key) },
    h('span', { class: 'acct-av', 'aria-hidden': 'true' }, initial.toUpperCase()),
    h(
      'span',
      { class: 'acct-text' },
      h('bdi', null, account.email),
      needsPassword(account) && keyed(h('small'), 'acct.switch.needpw'),
    ),
    icon('chevron-right', 'flip'),
  )
  const forget = h('button', { type: 'button', class: 'acct-forget', onclick: () => actions.forget(account) })
  return h('div', { class: 'acct-row' }, key, keyed(forget, 'acct.switch.forget'))
}
