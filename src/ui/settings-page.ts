/** The settings page: the account card, then groups of rows, with what cannot be undone last. It only shows and passes taps on. */

import { APPVER } from '@/app-version'
import { t } from '@/i18n'
import { byId, h, setAttr, setText } from './dom'
import { icon } from './icon'
import { renderLangSlot } from './lang-slot'
import { openMyComputers } from './my-computers'
import { initRows, showWhen } from './settings-page/in-place'
import { chevron, danger, group, info, label, opener, relabel } from './settings-page/rows'
import { voiceGroup } from './settings-page/voice'
import './settings-page.css'
import './lang-slot.css'
import './account-rows.css'

export interface SettingsDeps {
  /** Who is signed in, or nothing. Whether they are verified is null until the service has said. */
  getAccount(): { email: string; verified: boolean | null } | null
  /** Null until a dashboard has said. */
  getComputerCount(): number | null
  /** As the latest dashboard has it. */
  statusVoiceOff(): boolean
  /** Fills `#langslot`, and keeps it in step. */
  showLangRows(draw: typeof renderLangSlot): void
  /** The section of remembered accounts; it hides itself while there is nothing to switch. */
  accountSwitcher(): HTMLElement
  /** Settles when that section can show at once. */
  fetchSwitcher(): Promise<void>
  /** What follows the version inside a phone shell. */
  shellVerSuffix(): string
  /** The page comes on screen. Settles when it is known which of its rows have something to choose. */
  onSettings(): Promise<unknown>
  onProjects(): void
  usesOwnKey(): boolean
  openUsageSource(): void
  onApis(): void
  onFeedback(): void
  openLoginGate(): void
  openVerifyGate(): void
  openMessages(): void
  reviewConsent(): void
  confirmDeleteAccount(): void
  openDocument(path: string): void
  /** Takes two taps, and rewrites `label` in between. */
  onLogoutClick(label: HTMLElement): void
}

export interface SettingsPage {
  /** Runs on every dashboard, so it touches only what changed. */
  draw(): void
}

/** A piece of the page, and how it follows the account. */
interface Section {
  el: HTMLElement
  draw?(): void
}

export function buildSettingsPage(pane: HTMLElement, deps: SettingsDeps): SettingsPage {
  const card = accountCard(deps)
  // On a wide screen these stand side by side, and a group stays on its side however the others grow.
  const columns = [
    [verify, general, voiceGroup, connections, usageSource, devices],
    [dataControls, about, leave],
  ].map((column) => column.map((build) => build(deps)))

  function draw(): void {
    for (const section of [card, ...columns.flat()]) section.draw?.()
  }

  initRows()
  draw()
  const columnEls = columns.map((groups) => h('div', null, ...groups.map(({ el }) => el)))
  pane.append(card.el, h('div', { id: 'setpg', class: 'setpg' }, ...columnEls))
  deps.showLangRows(renderLangSlot)
  return { draw }
}

function accountCard(deps: SettingsDeps): Section {
  const name = h('bdi', { id: 'metab-acctname' })
  const sub = h('span', { id: 'metab-acctsub' })
  const avatar = h('span', { class: 'setpg-av' }, icon('user-round'))
  const onclick = () => (deps.getAccount() ? deps.openVerifyGate() : deps.openLoginGate())
  const el = h('button', { id: 'metab-acct', onclick }, avatar, name, sub, chevron())

  function draw(): void {
    const account = deps.getAccount()
    el.classList.toggle('setpg-acct-in', account !== null)
    // With nobody to sign in and nothing to verify, the card is no stop for the keyboard.
    el.toggleAttribute('disabled', account !== null && account.verified !== false)
    relabel(sub, account ? 'setpg.acct_in' : 'metab.acct_login')
    if (!account?.email) {
      relabel(name, 'metab.logged_out')
      return
    }
    // Without a key, a change of language leaves the address alone.
    setAttr(name, 'data-i18n', null)
    setText(name, account.email)
  }

  return { el, draw }
}

function verify(deps: SettingsDeps): Section {
  const row = opener(
    { id: 'acctVerifyBtn', onclick: () => deps.openVerifyGate() },
    icon('mail'),
    label('auth.unverified'),
  )
  return {
    el: group({ class: 'setpg-acctx' }, row),
    draw() {
      const account = deps.getAccount()
      showWhen(account !== null && (account.verified === null ? null : !account.verified), row)
    },
  }
}

function general(deps: SettingsDeps): Section {
  const messages = opener(
    { id: 'metab-msg', onclick: () => deps.openMessages() },
    icon('message-circle'),
    label('metab.msg'),
  )
  const projects = opener(
    { id: 'metab-projects', onclick: () => deps.onProjects() },
    icon('folder'),
    label('proj.entry'),
  )
  const languages = h('div', { id: 'langslot', class: 'setpg-block' })
  return { el: group({ title: 'setpg.grp.general' }, languages, messages, projects) }
}

function connections(deps: SettingsDeps): Section {
  const row = opener({ id: 'metab-apis', onclick: () => deps.onApis() }, icon('plug'), label('apis.entry'))
  return { el: group({ title: 'setpg.grp.connect' }, row) }
}

function usageSource(deps: SettingsDeps): Section {
  const chosen = label('brain.free')
  const row = opener({ id: 'setpg-quota', onclick: () => deps.openUsageSource() }, icon('key-round', 'flip'), chosen)
  return {
    el: group({ title: 'setpg.grp.quota' }, row),
    draw: () => relabel(chosen, deps.usesOwnKey() ? 'brain.byo' : 'brain.free'),
  }
}

function devices(deps: SettingsDeps): Section {
  const count = h('span', { id: 'mycompCount', class: 'setpg-val' })
  const onclick = () => openMyComputers()
  const row = opener({ id: 'mycompEntry', onclick }, icon('laptop'), label('mycomp.title'), count)
  const block = h('div', { id: 'mycompgrp', class: 'setpg-block' }, row)

  function draw(): void {
    const n = deps.getAccount() ? deps.getComputerCount() : 0
    showWhen(n === null ? null : n > 0, block)
    setText(count, t('mycomp.count', { n: n ?? 0 }))
  }

  return { el: group({ title: 'setpg.grp.devices' }, block), draw }
}

function dataControls(deps: SettingsDeps): Section {
  const consent = opener(
    { id: 'metab-consent', onclick: () => deps.reviewConsent() },
    icon('shield-check'),
    label('metab.consent'),
  )
  const warning = h('p', { id: 'acctDeleteSub' })
  relabel(warning, 'auth.delete_account.sub')
  const remove = danger('auth.delete_account', {
    id: 'acctDeleteBtn',
    'aria-describedby': warning.id,
    onclick: () => deps.confirmDeleteAccount(),
  })
  return {
    el: group({ title: 'setpg.grp.data' }, consent, remove, warning),
    draw: () => showWhen(deps.getAccount() !== null, remove, warning),
  }
}

function about(deps: SettingsDeps): Section {
  /** A real link, which a plain tap opens without leaving the app. */
  const documentLink = (id: string, href: string) => ({
    id,
    href,
    onclick(event: MouseEvent) {
      event.preventDefault()
      deps.openDocument(href)
    },
  })
  const version = h('span', { id: 'vernow', class: 'setpg-val' })
  const help = { id: 'metab-feedback', onclick: () => deps.onFeedback() }
  const el = group(
    { title: 'setpg.grp.about' },
    opener(help, icon('circle-question-mark'), label('setpg.about.help')),
    opener(documentLink('setpg-terms', '/terms.html'), icon('file-text', 'flip'), label('setpg.about.terms')),
    opener(documentLink('metab-privacy', '/privacy.html'), icon('lock'), label('metab.privacy')),
    opener(documentLink('setpg-oss', '/licenses.html'), icon('code'), label('setpg.about.oss')),
    info('metab-desktop', icon('monitor'), label('metab.desktop')),
    info('setpg-ver', icon('info'), label('setpg.about.version'), version),
    updateRow(),
  )
  return { el, draw: () => setText(version, APPVER + deps.shellVerSuffix()) }
}

/** There exactly while the update bar is, and a tap on it is a tap on that. */
function updateRow(): HTMLElement {
  const bar = byId('otabar')
  const onclick = () => byId('otabtn').click()
  const row = opener({ id: 'setpg-update', onclick }, icon('rotate-ccw'), label('setpg.about.update'))
  const follow = () => showWhen(!bar.hidden, row)
  new MutationObserver(follow).observe(bar, { attributeFilter: ['hidden'] })
  follow()
  return row
}

function leave(deps: SettingsDeps): Section {
  // The label is announced, because the first tap only changes it.
  const signOut: HTMLElement = danger('auth.logout', {
    id: 'acctLogoutBtn',
    onclick: () => deps.onLogoutClick(signOut),
  })
  return {
    el: group({ class: 'setpg-out' }, deps.accountSwitcher(), signOut),
    draw: () => showWhen(deps.getAccount() !== null, signOut),
  }
}
