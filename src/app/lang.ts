/**
 * The two language choices. The display language belongs to this device; the spoken language belongs to the account,
 * and the dashboard has the last word on it.
 */

import {
  DEFAULT_LANG,
  getCurLang,
  LANG_KEY,
  LANG_NAMES,
  type Lang,
  loadLang,
  pickLang,
  RTL_LANGS,
  setCurLang,
  t,
} from '@/i18n'
import { applyI18nDom } from '@/i18n/dom'
import { hasArrived } from '@/net/arrival'
import { local } from '@/net/storage'
import type { renderLangSlot } from '@/ui/lang-slot'
import { setError, toast } from '@/ui/notify'
import { tellIfLost } from '@/ui/tell-if-lost'
import { watchIdentity } from '@/util/identity'
import { within } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import { wsSendForCurrentIdentity } from './account'
import { onLangChange, runLangChange } from './on-lang'

/** Says that the stored language was chosen by hand. */
const MANUAL_KEY = 'ew_lang_manual'
/** Stands while the cloud has not heard of that choice. */
const UNSENT_KEY = 'ew_lang_unsent'

const PACK_WAIT_MS = 1000
const UNSENT_ERROR_MS = 6000

let drawRows: typeof renderLangSlot | undefined
let langPickerOpen = false
let speechPickerOpen = false
/** A language code; empty while the cloud detects the language by itself. */
let speechPin = ''
let choiceUnsent = false

export function initLang(): void {
  choiceUnsent = local.get(UNSENT_KEY) !== null
  onLangChange(renderMasterBrain)
}

/** The stored choice, else the first language of the device that we have. A host may name its own as `__osLocale`. */
export function pickInitialLang(): Lang {
  const wishes: unknown[] = [
    local.get(LANG_KEY),
    Reflect.get(window, '__osLocale'),
    ...navigator.languages,
    navigator.language,
  ]
  return wishes.map(pickLang).find((lang) => lang !== '') ?? DEFAULT_LANG
}

/** Puts the whole page into that language. A code that we do not have applies the current language again. */
export function applyLang(code: string): void {
  const lang = pickLang(code) || getCurLang()
  setCurLang(lang)
  document.documentElement.lang = lang
  document.documentElement.dir = RTL_LANGS.has(lang) ? 'rtl' : 'ltr'
  applyI18nDom()
  runLangChange()
}

/** The settings page is built, and brings what draws its language rows. */
export function showLangRows(draw: typeof renderLangSlot): void {
  drawRows = draw
  renderMasterBrain()
}

export function renderMasterBrain(): void {
  const slot = document.getElementById('langslot')
  if (!slot) return
  drawRows?.(
    slot,
    { value: getCurLang(), open: langPickerOpen, toggle: toggleLangPicker, choose: (lang) => void setLang(lang) },
    {
      value: speechPin,
      open: speechPickerOpen,
      toggle: toggleSpeechPicker,
      choose: (code) => void setSpeechLang(code),
    },
  )
}

export function noteSpeechPin(code: string): void {
  if (code === speechPin) return
  speechPin = code
  renderMasterBrain()
}

/**
 * Makes up for a choice made without a connection. The greeting of a new connection cannot: it names the language as
 * automatic, and that never replaces an earlier choice.
 */
export function sendUnsentLang(): void {
  if (choiceUnsent) void reportChoice()
}

/** The device keeps its language, but one person's unsent choice must not become the next person's. */
export function resetLangForIdentity(): void {
  markUnsent(false)
  speechPin = ''
  langPickerOpen = speechPickerOpen = false
  renderMasterBrain()
}
onWipe('own-key fields and language list', resetLangForIdentity)

function toggleLangPicker(): void {
  langPickerOpen = !langPickerOpen
  renderMasterBrain()
}

function toggleSpeechPicker(): void {
  speechPickerOpen = !speechPickerOpen
  renderMasterBrain()
}

async function setLang(lang: Lang): Promise<void> {
  langPickerOpen = false
  applyLang(lang)
  local.set(LANG_KEY, lang)
  local.set(MANUAL_KEY, '1')
  const samePerson = watchIdentity()
  if (await reportChoice()) return toast(LANG_NAMES[lang])
  // It is said in the chosen language, whose texts may still be on their way.
  await within(PACK_WAIT_MS, loadLang(lang), undefined)
  if (samePerson()) setError(t('err.not_connected_send'), UNSENT_ERROR_MS)
}

async function reportChoice(): Promise<boolean> {
  const samePerson = watchIdentity()
  const lang = getCurLang()
  // While it is on its way it is not repeated, but a reload would not know of it.
  markUnsent(true)
  choiceUnsent = false
  const accepted = await wsSendForCurrentIdentity({ type: FRAME.SET_LANG, lang }, { quiet: true })
  const settle = (arrived: boolean) => samePerson() && lang === getCurLang() && markUnsent(!arrived)
  if (accepted) void hasArrived().then(settle)
  else settle(false)
  return accepted
}

function markUnsent(unsent: boolean): void {
  choiceUnsent = unsent
  if (unsent) local.set(UNSENT_KEY, '1')
  else local.remove(UNSENT_KEY)
}

/** The choice shows at once; should the cloud not take it, the next dashboard puts the old one back. */
async function setSpeechLang(code: string): Promise<void> {
  speechPin = code
  speechPickerOpen = false
  renderMasterBrain()
  if (await wsSendForCurrentIdentity({ type: FRAME.SET_SPEECH_LANG, lang: code || 'auto' })) void tellIfLost()
}
