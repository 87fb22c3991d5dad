/**
 * Which backend this page talks to, with which token, and the addresses that follow from it.
 * Loading this module reads the stored choice once; from then on each tab has its own copy.
 */

import { t } from '@/i18n'
import { asText, isRecord } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { onWipe } from '@/util/wipe'
import { requestJson } from './request'
import { local } from './storage'
import { buildHttp, buildWs, cloudHost, cloudScheme, cloudWs } from './url'

export interface BackendConfig {
  /** "cloud", "byo" (the cloud with the user's own provider key) or "local". Any other text is served as "cloud". */
  mode: string
  token?: string
  /** The user's own server, in the local mode. */
  endpoint?: string
  provider?: string
  model?: string
  /** A provider key that older versions stored; the next connection hands it to the cloud and removes it. */
  key?: string
}

export const BACKEND_KEY = 'ew_backend'
const TEXT_FIELDS = ['token', 'endpoint', 'provider', 'model', 'key'] as const
const ANON_TIMEOUT_MS = 8000
const NO_INJECTED_TOKEN = '__WS_TOKEN__'
const ABSOLUTE = /^(?:https?|wss?|data|blob):/i

let backend = readStored()
/** Rises with every change, so that an answer to an older configuration can tell that it is late. */
let backendGeneration = 0
let changed = () => {}

/** The same object until a writer replaces it; change its fields and hand it to `saveBackend`. */
export function getBackend(): BackendConfig | null {
  return backend
}

/** With or without an own key: it is the same cloud, the same account and the same token. */
export function inCloud(config: BackendConfig | null): config is BackendConfig {
  return config?.mode === 'cloud' || config?.mode === 'byo'
}

/** The token in use, or "". */
export function backendToken(): string {
  return backend?.token ?? ''
}

/** In memory only, and nobody is told. */
export function setBackend(config: BackendConfig): void {
  backend = config
  backendGeneration++
}

export function saveBackend(config: BackendConfig): void {
  setBackend(config)
  local.setJson(BACKEND_KEY, config)
  changed()
}

export function onBackendChange(callback: () => void): void {
  changed = callback
}

/** Gives a cloud configuration without a token the page's injected one, else an anonymous one. Never fails. */
export async function ensureBackendToken(): Promise<void> {
  const config = backend
  if (!config || config.mode === 'local' || config.token) return
  const asked = backendGeneration
  const token = takeInjectedToken() || (await anonymousToken())
  // A late anonymous token must never replace what a sign-in wrote meanwhile.
  if (!token || asked !== backendGeneration || config.token) return
  config.token = token
  saveBackend(config)
}

/** Another tab may have ended the session since this module was loaded. */
export function readBackendAgain(): void {
  const stored = readStored()
  if (stored) setBackend(stored)
}

/** After a refusal: takes over the newer token that another tab stored, provided it is the same user's. */
export function adoptNewerStoredToken(usedToken: string): boolean {
  const stored = readStored()
  const uid = tokenIdentity(usedToken)
  if (!inCloud(backend) || !inCloud(stored) || !uid || uid !== tokenIdentity(stored.token)) return false
  if (stored.token === usedToken) return false
  backend.token = stored.token
  backendGeneration++
  return true
}

/** The next attempt to connect gets an anonymous one. */
export function dropBackendToken(): void {
  if (!backend) return
  backend.token = ''
  saveBackend(backend)
}

/** The choice of a provider, and a key that was never handed over, are their owner's and not the device's. */
function dropOwnKey(): void {
  if (backend?.mode !== 'byo' && !backend?.provider && !backend?.key) return
  const { mode, token, endpoint } = backend
  saveBackend({ mode: mode === 'byo' ? 'cloud' : mode, token, endpoint })
}
onWipe('quota, depth, own key and push', dropOwnKey)

/** What stands before the path of every request. */
export function apiBase(): string {
  if (backend?.mode === 'local' && backend.endpoint) return buildHttp(backend.endpoint)
  return `${cloudScheme()}//${cloudHost()}`
}

/** Inside the shells the page's origin is not the service's, so every address from a frame passes through here. */
export function absUrl(url: string): string {
  if (!url || ABSOLUTE.test(url)) return url
  return apiBase() + (url.startsWith('/') ? url : `/${url}`)
}

/** The socket's address, or "" when there is none. */
export function wsUrl(): string {
  if (!backend) return ''
  if (backend.mode === 'local') return buildWs(backend.endpoint ?? '', backend.token)
  return cloudWs(backend.token ?? '')
}

export function backendLabel(): string {
  if (!backend) return t('backend.none')
  if (backend.mode === 'local') return t('backend.local') + (backend.endpoint ?? '')
  return t(backend.mode === 'byo' ? 'backend.byo' : 'backend.cloud')
}

function readStored(): BackendConfig | null {
  const stored = local.getJson(BACKEND_KEY)
  if (!isRecord(stored)) return null
  const config: BackendConfig = { mode: asText(stored.mode) }
  for (const field of TEXT_FIELDS) if (typeof stored[field] === 'string') config[field] = stored[field]
  return config
}

/**
 * The token that the host put into the page lets a first visitor in, once. It comes again with every page, so after
 * that it would undo each sign-out.
 */
function takeInjectedToken(): string {
  const token = local.get('ew_owner') === null ? (window.__WST ?? '') : ''
  dropInjectedToken()
  return token === NO_INJECTED_TOKEN ? '' : token
}

function dropInjectedToken(): void {
  window.__WST = NO_INJECTED_TOKEN
}
onWipe('owner of the local data', dropInjectedToken)

function anonymousToken(): Promise<string> {
  return requestJson(`${apiBase()}/auth/anon`, { method: 'POST', timeoutMs: ANON_TIMEOUT_MS }).then(
    ({ j }) => asText(j.token),
    () => '',
  )
}
