/** What the classic scripts, the shells and the module graph share on `window`. */

interface CrashDetails {
  message?: unknown
  /** File, line and column. */
  src?: string
  /** Short `name=value` pairs; sent as they are. */
  flags?: string
  [more: string]: unknown
}

interface Window {
  /** A socket token that the serving side may fill in; "__WS_TOKEN__" means none. */
  __WST?: string
  ewCrashReport?: (kind: string, extra?: CrashDetails) => void
  /** The crash reports accepted on this page, for inspection. */
  __clientErrs?: CrashDetails[]
  /** Set once the app has booted. */
  ewAppVer?: string
  /** True while an update must not interrupt. */
  ewBusy?: () => boolean
  /** Asks the person first when a reload would lose something. */
  ewMayReload?: () => Promise<boolean>
  otaCheck?: (force: boolean) => Promise<string>
  StagedRollout?: typeof import('./ota/rollout')
  createMobileOta?: typeof import('./ota/bundles').createMobileOta
  __uvraNativeSurfaceLive?: boolean
  // The script in the page's head is a build of its own, with another `TAB_ID`. So it is given the app's.
  /** Ends the page's own care of the text field. `sent` is what stood in it when Enter was pressed last. */
  takeFirstWords?: (appTab: string) => { sent: string; thread: string }
  /** The line to the service that the page opened before the app was here, and what has come over it. */
  firstLine?: { address: string; instance: string; socket: WebSocket; events: Event[] }
  /** Only in newer engines. */
  navigation?: { activation?: { from: object | null } | null }
  Temporal?: { Now: { timeZoneId(): string } }
}

interface Document {
  /** Only in Chromium: the browser had thrown this page away to save memory. */
  wasDiscarded?: boolean
}

interface DocumentEventMap {
  /** The chip of a file that has just arrived. A redraw of the history never raises it. */
  'ew:file-arrived': CustomEvent<{ el: HTMLAnchorElement }>
}
