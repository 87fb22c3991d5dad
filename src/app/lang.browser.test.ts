/*
 * Plays choices of the display and the spoken language through the real rows on a real page, with
 * sending and the news of arrival mocked. A test clicks a row and an option, then reads the rows,
 * the document's attributes, local storage, the frames and the notices. One page and one module
 * state serve all tests, so `beforeEach` must bring back English, no spoken language and a line
 * that accepts everything. Texts load while the test runs, which is why many checks poll.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { loadLang, onLangLoaded } from '@/i18n'
import { hasArrived } from '@/net/arrival'
import { h } from '@/ui/dom'
import { renderLangSlot } from '@/ui/lang-slot'
import { initNotify } from '@/ui/notify'
import { bumpIdentityGeneration } from '@/util/identity'
import { wsSendForCurrentIdentity } from './account'
import {
  applyLang,
  initLang,
  noteSpeechPin,
  pickInitialLang,
  renderMasterBrain,
  resetLangForIdentity,
  sendUnsentLang,
  showLangRows,
} from './lang'

vi.mock('./account', () => ({ wsSendForCurrentIdentity: vi.fn() }))
vi.mock('@/net/arrival', () => ({ hasArrived: vi.fn() }))

const send = vi.mocked(wsSendForCurrentIdentity)
const arrival = vi.mocked(hasArrived)
const slot = h('div', { id: 'langslot' })
const staticText = h('p', { 'data-i18n': 'set.title' })
const toastBox = h('div')
/** A toast passes by itself, and a busy machine may look only after that. */
const toasts: unknown[] = []
/**
 * Gathers over all tests, as `toasts` does, so an exact comparison also counts what earlier tests
 * raised.
 */
const errors: string[] = []

const sentFrames = () => send.mock.calls.map(([frame]) => frame)
const rows = () => [...slot.querySelectorAll('.slot')].map((row) => row.textContent)
/**
 * A row's button has its current value in its name as well, so rows are found by how the name
 * begins and options by the exact name.
 */
const tap = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()

async function chooseDisplay(name: string): Promise<void> {
  await tap(/^Display language/)
  await tap(name)
}

beforeAll(() => {
  document.body.append(slot, staticText, toastBox)
  initNotify(toastBox, null, (error) => errors.push(error))
  const watch = new MutationObserver((changes) => {
    for (const { addedNodes } of changes) for (const { textContent } of addedNodes) toasts.push(textContent)
  })
  watch.observe(toastBox, { childList: true })
  initLang()
  showLangRows(renderLangSlot)
  onLangLoaded(applyLang)
})

beforeEach(() => {
  // The reset also drops `Once` answers that an earlier test left unused.
  send.mockReset().mockResolvedValue(true)
  arrival.mockReset().mockResolvedValue(true)
  toastBox.textContent = ''
  resetLangForIdentity()
  noteSpeechPin('')
  applyLang('en')
})

// The stored language comes first, then the host's, then the device's list in its order, then
// English. A language without texts is passed over: 'fr' gives way to 'ru-RU', which counts as
// 'ru', and 'pt-BR' to 'es-MX', which counts as 'es'.
test.each([
  { stored: 'ko', host: 'ru', list: ['es'], lang: 'ko' },
  { stored: 'fr', host: 'ru-RU', list: ['es'], lang: 'ru' },
  { stored: '', host: undefined, list: ['pt-BR', 'es-MX', 'en'], lang: 'es' },
  { stored: '', host: undefined, list: ['pt-BR'], lang: 'en' },
])('stored $stored, host $host, device $list: starts in $lang', ({ stored, host, list, lang }) => {
  localStorage.setItem('ew_lang', stored)
  vi.stubGlobal('__osLocale', host)
  vi.spyOn(navigator, 'languages', 'get').mockReturnValue(list)
  vi.spyOn(navigator, 'language', 'get').mockReturnValue('pt-BR')
  expect(pickInitialLang()).toBe(lang)
})

test('a choice turns the whole page, rows included once its texts arrive, and is stored, sent and confirmed', async () => {
  await chooseDisplay('العربية')
  await expect.poll(() => toasts).toEqual(['العربية'])
  // The rows turn only when the Arabic texts are there; after that the static text can be checked
  // without polling.
  await expect.poll(rows).toEqual(['لغة العرضالعربية', 'لغة التحدثتلقائي'])
  expect(staticText.textContent).toBe('الإعدادات')
  expect(document.documentElement).toMatchObject({ lang: 'ar', dir: 'rtl' })
  expect({ ...localStorage }).toEqual({ ew_lang: 'ar', ew_lang_manual: '1' })
  expect(sentFrames()).toEqual([{ type: 'set_lang', lang: 'ar' }])
  expect(slot.querySelector('.langlist')).toBeNull()

  // A language that is not offered changes nothing, so Arabic and its direction stay.
  applyLang('fr')
  expect(document.documentElement).toMatchObject({ lang: 'ar', dir: 'rtl' })
  applyLang('en')
  expect(document.documentElement).toMatchObject({ lang: 'en', dir: 'ltr' })
})

test('a choice made offline holds, and goes out quietly until it has arrived once', async () => {
  // The choice and the first dashboard are refused, the second dashboard's frame is sent but does
  // not arrive, and the third's does. That makes four sends, and the last two dashboards add none.
  send.mockResolvedValueOnce(false).mockResolvedValueOnce(false)
  arrival.mockResolvedValueOnce(false)
  // On a busy machine its texts may take longer than the app waits for them.
  await loadLang('es')
  await chooseDisplay('Español')
  expect(document.documentElement.lang).toBe('es')
  await expect.poll(() => errors).toEqual([expect.stringMatching(/^Aún sin conexión/)])

  for (let dashboards = 0; dashboards < 5; dashboards++) {
    sendUnsentLang()
    // Lets the promises of one attempt settle before the next dashboard comes.
    await new Promise((done) => setTimeout(done))
  }
  const frame = { type: 'set_lang', lang: 'es' }
  expect(send.mock.calls).toEqual([
    [frame, { quiet: true }],
    [frame, { quiet: true }],
    [frame, { quiet: true }],
    [frame, { quiet: true }],
  ])
  expect(toastBox.textContent).toBe('')
})

test.each(['before', 'after'])('a choice refused %s a change of person is not sent for the next one', async (when) => {
  let refuse = () => {}
  const answer = new Promise<boolean>((settle) => {
    refuse = () => settle(false)
  })
  send.mockReturnValueOnce(answer)
  await chooseDisplay('Español')
  if (when === 'before') {
    refuse()
    await answer
  }
  bumpIdentityGeneration()
  resetLangForIdentity()
  // Where the refusal came before the change, this does nothing, as a promise settles only once.
  refuse()
  await answer

  sendUnsentLang()
  expect(send).toHaveBeenCalledOnce()
  // What is owed to the cloud goes with the person, but the language stays stored on the device.
  expect(localStorage.getItem('ew_lang')).toBe('es')
})

test('the spoken language shows at once, and the dashboard has the last word', async () => {
  await tap(/^Spoken language/)
  await tap('Русский')
  expect(rows()[1]).toBe('Spoken languageРусский')
  noteSpeechPin('')
  expect(rows()[1]).toBe('Spoken languageAuto-detect')

  // 'ja' is not among the options, so the row shows the bare code and the open list marks none.
  // Automatic detection is '' when the dashboard reports it and 'auto' when it is sent.
  noteSpeechPin('ja')
  expect(rows()[1]).toBe('Spoken languageja')
  await tap(/^Spoken language/)
  expect(slot.querySelector('.langopt.on')).toBeNull()
  await tap('Auto-detect')
  expect(sentFrames()).toEqual([
    { type: 'set_speech_lang', lang: 'ru' },
    { type: 'set_speech_lang', lang: 'auto' },
  ])
})

test('a dashboard leaves the rows alone, and a choice by keyboard leaves the focus on its row', async () => {
  await tap(/^Display language/)
  await userEvent.keyboard('{Tab}{Tab}{Tab}{Tab}')
  const option = document.activeElement
  expect(option?.textContent).toBe('한국어')
  noteSpeechPin('')
  renderMasterBrain()
  // Compares the element itself: rows built anew would show the same text but lose the focus.
  expect(document.activeElement).toBe(option)

  await userEvent.keyboard('{Enter}')
  // The choice does rebuild the rows, in Korean, and the focus has to be on the new display row.
  await expect.poll(() => document.activeElement?.textContent).toBe('표시 언어한국어')
})
