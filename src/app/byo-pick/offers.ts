/** Providers and models. The app knows none of its own; it only keeps the last list, so that a start offline has one. */

import { t } from '@/i18n'
import { local } from '@/net/storage'
import { type KeyRecord, type Provider, pickProvList, providerTag, provListOf } from '@/ui/byo-connect'
import { dashReceived } from '@/util/brain-name'
import type { ByoModel, Dashboard } from '@/wire/types'

export type Entry = [value: string, text: string]

export const CUSTOM_MODEL = '__custom__'

const PROVIDERS_KEY = 'ew_byo_provs'

let getDash: () => Partial<Dashboard>
let cached: Provider[] = []

export function initOffers(accessor: typeof getDash): void {
  getDash = accessor
  cached = provListOf(local.getJson(PROVIDERS_KEY))
}

export function getByoKey(): KeyRecord {
  return getDash().byoKey
}

export function rememberByoProvs(): void {
  const listed = byoProvList()
  if (JSON.stringify(listed) === JSON.stringify(cached)) return
  cached = listed
  local.setJson(PROVIDERS_KEY, listed)
}

export function byoProvList(): Provider[] {
  return pickProvList(getDash().byoProviders, cached)
}

export function usableModels(provider: string): ByoModel[] {
  return byoProvModels(provider).filter(({ id, available }) => id && available !== false)
}

export function byoModelLabel(provider: string, model: string): string {
  return (model && byoProvModels(provider).find(({ id }) => id === model)?.label) || model
}

/** Why there are no models to choose from; "" once there are. */
export function missingModelsNote(): string {
  const dash = getDash()
  if (dash.byoProviders?.length) return ''
  return t(dashReceived() ? 'agentset.models_none' : 'read.loading')
}

export function providerEntries(): Entry[] {
  const entries = byoProvList().map(({ id, label }): Entry => {
    const tag = providerTag(getByoKey(), id)
    return [id, tag ? `${label} · ${t(`byoprov.${tag}`)}` : label]
  })
  return entries.length > 0 ? entries : [['', t('read.loading')]]
}

/** The cloud's own short list runs from the latest model down. The order of a provider's live list says nothing. */
export function modelEntries(provider: string): Entry[] {
  const isLive = byoProvModels(provider).some(({ src }) => src === 'live')
  const entries = usableModels(provider).map(({ id, label, available }, at): Entry => {
    const tier = at === 0 ? 'byomdl.latest' : 'byomdl.lite'
    return [id, (label || id) + (isLive ? '' : ` · ${t(available === true ? 'byomdl.avail' : tier)}`)]
  })
  return [...entries, [CUSTOM_MODEL, t('byomdl.custom')]]
}

function byoProvModels(provider: string): ByoModel[] {
  return getDash().byoProviders?.find(({ id }) => id === provider)?.models ?? []
}
