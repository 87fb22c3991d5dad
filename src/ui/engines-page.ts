/** The engines of every computer that is online: version, account, quota, and the way to another account. */

import './engines-page.css'
import { t } from '@/i18n'
import { agentKindLabel } from '@/util/agent-kind'
import type { RosterComputer } from '@/util/agent-normalize'
import { computerEngines, type InstalledEngine } from '@/util/computer-engines'
import { type Child, h } from './dom'
import { icon } from './icon'
import { canLoginInApp, engineLoginState, startEngineLogin, watchEngineLogin } from './login-strip'
import { createRefill } from './refill'
import { openSubPage } from './sub-page'
import { currentTab, setTab } from './tabnav'
import { type PlanRow, planPart } from './usage-ring/plan'

/**
 * Functions, not values, because each painting asks for the present state.
 */
export interface EnginesPageDeps {
  /** None while nobody is signed in. */
  getComputers(): RosterComputer[]
  /** When the last dashboard came. */
  getDashAt(): number
}

/**
 * Set before `page` is, and read only while painting or from a key on the page, so it is there by
 * then.
 */
let deps: EnginesPageDeps
let page: { paint(): void; close(): void } | undefined

export function openEnginesPage(record: EnginesPageDeps): void {
  deps = record
  watchEngineLogin(renderEnginesPage)
  // A second opening keeps the page that stands and only paints it with the new `deps`.
  page ??= createPage()
  page.paint()
}

/** Rebuilds only when something that it shows has changed, so no press is lost. */
export function renderEnginesPage(): void {
  page?.paint()
}

export function closeEnginesPage(): void {
  page?.close()
}

function createPage() {
  // Must be read before `setTab('me')` below, or the way back would lead to "me" itself.
  const tabBefore = currentTab()
  const body = h('div')
  const refill = createRefill(body)
  const close = openSubPage('engines-page', 'engines.title', body, () => {
    page = undefined
    // Whoever has changed to another tab meanwhile stays there.
    if (currentTab() === 'me') setTab(tabBefore)
  })
  setTab('me')

  function paint(): void {
    // The plain values go to `refill` beside the function that builds elements from them. Whatever
    // the page shows of an engine belongs in these values: a change that is read only while
    // building would not count as one.
    const computers = onlineComputers().map(viewOfComputer)
    const nobody = () => (['engines.no_computers', 'metab.desktop'] as const).map((text) => note(t(text)))
    refill(computers, () => (computers.length > 0 ? computers.map(computerSection) : nobody()))
  }

  return { paint, close }
}

function onlineComputers(): RosterComputer[] {
  return deps.getComputers().filter(({ online }) => online)
}

function viewOfComputer(computer: RosterComputer) {
  return { id: computer.computerId, name: computer.name, engines: computerEngines(computer).map(viewOfEngine) }
}

/**
 * Flattens an engine and the state of its login into plain values. Fields without a value drop out
 * here, so the card needs no check of its own, and without a quota `limits` is an empty list.
 */
function viewOfEngine(row: InstalledEngine) {
  const { phase, locked, text, out } = engineLoginState(row)
  // An engine that does not say whether it is signed in gives false here and so gets no line at
  // all, rather than "signed out".
  const signedIn = typeof row.loggedIn === 'boolean' && t(row.loggedIn ? 'engines.signed_in' : 'engines.signed_out')
  return {
    kind: row.agentKind,
    fields: [
      { key: 'version', label: t('engines.version'), value: row.agentVersion },
      { key: 'account', label: t('agent.account.label'), value: row.account?.email },
      { key: 'login', label: t('engines.login'), value: signedIn },
    ].filter(({ value }) => value),
    limits: row.quota ? planPart(row.quota, deps.getDashAt(), Date.now()).rows : [],
    out,
    text,
    switchable: canLoginInApp(row),
    disabled: locked || phase === 'sending' || phase === 'verify',
  }
}

/**
 * A computer without engines keeps its heading and gets a note instead of cards; `h` leaves out
 * the false that stands there otherwise.
 */
function computerSection({ id, name, engines }: ReturnType<typeof viewOfComputer>): HTMLElement {
  return h(
    'section',
    { class: 'engpc', 'data-computer': id },
    h('h2', null, icon('monitor'), h('bdi', null, name), h('span', null, t('status.online'))),
    ...engines.map((engine) => engineCard(id, engine)),
    engines.length === 0 && note(t('engines.no_engines')),
  )
}

function engineCard(computerId: string, engine: ReturnType<typeof viewOfEngine>): HTMLElement {
  const { kind, fields, limits, out, text, switchable, disabled } = engine
  // The same kind of engine may be on several computers, so the key is marked with both the
  // computer and the kind. `h` writes `disabled` only when it is true.
  const key = { class: 'cfmbtn', 'data-key': `${computerId} ${kind}`, disabled }
  // Hands over a way to find the engine, not the engine, which may be out of date by the time the
  // login begins.
  const onclick = () => startEngineLogin(() => currentRow(computerId, kind))
  // Names, versions and addresses stand in `bdi`, so that their writing direction does not disturb
  // the label beside them. Quota, output and key are left out when there is nothing to show, but
  // the status line stays in place, hidden while it has no text.
  return h(
    'article',
    { class: 'engcard', 'data-engine': kind },
    h('h3', null, agentKindLabel(kind)),
    ...fields.map(({ key, label, value }) => pair(key, label, h('bdi', null, value))),
    limits.length > 0 &&
      h('div', { 'data-field': 'quota' }, h('h4', null, t('engines.quota')), ...limits.map(limitRow)),
    out ? h('p', { class: 'engout' }, out) : null,
    h('p', { role: 'status', hidden: !text }, text),
    switchable && h('button', { ...key, onclick }, t('agent.account.switch')),
  )
}

/** Asked again after the confirmation: the computer may have gone meanwhile. */
function currentRow(computerId: string, kind: string): InstalledEngine | undefined {
  // Searches only computers that are online now. Undefined means that the computer has gone or no
  // longer has an engine of this kind.
  const computer = onlineComputers().find((one) => one.computerId === computerId)
  return computer && computerEngines(computer).find(({ agentKind }) => agentKind === kind)
}

function limitRow({ label, text, reset }: PlanRow): HTMLElement {
  // A limit has no key, and for null `pair` writes no `data-field`.
  return pair(null, label, h('b', null, text), reset ? h('small', null, reset) : null)
}

function pair(key: string | null, label: string, ...value: Child[]): HTMLElement {
  return h('p', { class: 'engpair', 'data-field': key }, h('span', null, label), ...value)
}

function note(text: string): HTMLElement {
  return h('p', { class: 'engnote' }, text)
}
