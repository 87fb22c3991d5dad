/** The app in six languages, and the two language choices on their way to the cloud. */

import type { Page } from 'playwright-core'
import catalogue from '@/i18n/src'
import { type Device, expect, hold, test } from './support/journey'

async function openSettings(device: Device): Promise<void> {
  await device.backToList()
  // Either button leads to the settings; the filter picks the one that the present layout shows,
  // since a click needs exactly one match.
  await device.page.locator('#cosmos-settings:visible, .tabnav-btn[data-tab="me"]:visible').click()
  await device.page.locator('#langslot').waitFor()
}

async function choose({ page }: Device, picker: '#langDisplay' | '#langSpeech', lang: string): Promise<void> {
  await page.locator(`${picker} .slot`).click()
  // Found by its lang attribute and not by its label, so it works whatever language the page is
  // in.
  await page.locator(`${picker} .langopt:has([lang="${lang}"])`).click()
}

/** All that the page says, to the eye or to a screen reader, on the screens out of sight too. */
function everythingSaid(page: Page): Promise<string[]> {
  return page
    .locator('title, body *:not(script, style)')
    .evaluateAll((elements) =>
      elements.flatMap((el) => [
        ...[...el.childNodes].map((node) => (node instanceof Text ? node.data : '')),
        ...['aria-label', 'title', 'placeholder'].map((name) => el.getAttribute(name) ?? ''),
      ]),
    )
}

test.for(['zh', 'ar'] as const)('a switch to %s leaves no English on any screen', async (lang, { phone }) => {
  await phone.open('agent:atlas')
  await openSettings(phone)
  await choose(phone, '#langDisplay', lang)

  const entries = Object.values(catalogue)
  // A text that is the same in English and in the new language can't count as left over, so the
  // English set leaves out whatever is also a translation.
  const translated = new Set(entries.map((entry) => entry[lang]))
  const english = new Set(entries.map(({ en }) => en).filter((text) => !translated.has(text)))
  const leftover = async () => (await everythingSaid(phone.page)).filter((text) => english.has(text))
  // Polled, because the texts of a language may arrive some time after the choice.
  await expect.poll(leftover).toEqual([])
  expect(await phone.page.locator('html').getAttribute('dir')).toBe(lang === 'ar' ? 'rtl' : 'ltr')
  // Redrawing the page in another language must not cost the picker its focus.
  expect(await phone.page.locator('#langDisplay .slot:focus').count()).toBe(1)
})

test('what was drawn before the texts of a new language came is worded in it afterwards', async ({ phone, cloud }) => {
  cloud.say('assistant', { text: '', work: { steps: [{ t: 'Read', a: 'cart.ts' }] } })
  const texts = hold()
  // In place before the choice is made, or the request for the Arabic texts could slip past. It
  // waits there until texts.end().
  await phone.page.route(/\/assets\/later_ar-/, (route) => texts.over.then(() => route.continue()))
  await openSettings(phone)
  await choose(phone, '#langDisplay', 'ar')
  await phone.page.click('#metab-back-chat')
  await phone.open('assistant')
  const fold = phone.page.locator('.wk-ht')
  // Proves that the line was drawn in English while the texts were still held back; otherwise the
  // check after their arrival would show nothing.
  expect(await fold.textContent()).toMatch(/^Read/)
  texts.end()
  await expect.poll(() => fold.textContent()).toMatch(/^\p{Script=Arabic}/u)
})

test('what the header says of a running turn changes its language with the rest', async ({ phone, cloud }) => {
  // A pause of a minute keeps the turn running while the language is changed.
  cloud.script((turn) => turn.pause(60_000))
  await phone.open('assistant')
  await phone.say('wait')
  await expect.poll(phone.status).toBe('Thinking…')
  await openSettings(phone)
  await choose(phone, '#langDisplay', 'es')
  await expect.poll(phone.status).toBe(catalogue['voicecall.thinking'].es)
})

test('an agent keeps its title when the language in use is chosen again', async ({ phone, cloud }) => {
  await phone.open('agent:atlas')
  await openSettings(phone)
  await choose(phone, '#langDisplay', 'en')
  // Once this frame is in the cloud, the choice has gone through the page, and the title is read
  // after the fact.
  await cloud.until('set_lang')
  expect(await phone.page.textContent('#brainname')).toBe('Atlas · site')
  expect(await phone.page.getAttribute('#brainname', 'aria-label')).toContain('Atlas · site')
})

test('in Arabic, an address that begins with digits still reads from the left', async ({ cloud, device }) => {
  cloud.me.email = '123@mail.example'
  const phone = await device({ locale: 'ar' })
  await openSettings(phone)
  // Measures the first character alone: it must begin within a pixel of the element's left edge.
  // Digits have no strong direction of their own, so in a right-to-left line they could end up on
  // the right of the name that follows.
  const digitsLead = await phone.page.getByText(cloud.me.email).evaluate((address) => {
    const firstDigit = new Range()
    firstDigit.setStart(address.firstChild ?? address, 0)
    firstDigit.setEnd(address.firstChild ?? address, 1)
    return firstDigit.getBoundingClientRect().left - address.getBoundingClientRect().left < 1
  })
  expect(digitsLead).toBe(true)
})

test('in Arabic, English lines of the header are cut at their own end, and begin at one edge', async ({
  cloud,
  device,
}) => {
  const phone = await device({ locale: 'ar' })
  await phone.open('agent:atlas')
  const long = 'Words that are far too many for one line of a header on a phone.'
  cloud.changeAgent('atlas', { name: long, busy: true, activity: long })
  const lines = phone.page.locator('#brainname, #status').filter({ hasText: 'Words that' })
  // Both lines must have their long text before they are measured.
  await expect.poll(() => lines.count()).toBe(2)
  const [name, status] = await lines.evaluateAll((all) =>
    all.map((el) => ({ direction: getComputedStyle(el).direction, edge: el.getBoundingClientRect().right })),
  )
  // The name stands on the expected side too, so one comparison checks that it runs left to right
  // and that the status has the same direction and the same right edge.
  expect([name?.direction, status]).toEqual(['ltr', name])
})

test('a language chosen offline replaces an earlier choice in the cloud, even after a restart', async ({
  phone,
  cloud,
}) => {
  await openSettings(phone)
  await choose(phone, '#langDisplay', 'ru')
  // The earlier choice has to be in the cloud first, or there would be nothing for the offline one
  // to replace.
  await expect.poll(() => cloud.me.lang).toBe('ru')

  await phone.setOffline(true)
  await choose(phone, '#langDisplay', 'es')
  // Closed while still offline, so this page can't send the choice itself; it has to survive in
  // storage, which the new tab shares.
  await phone.page.close()
  await phone.context.setOffline(false)

  const later = await phone.newTab()
  await expect.poll(() => cloud.me.lang).toBe('es')
  await expect.poll(() => later.page.title()).toBe(catalogue['app.title'].es)
  // The note of an unsent choice must go once the cloud has it, so that a later start doesn't send
  // it again.
  await expect.poll(() => later.stored('ew_lang_unsent')).toBeNull()
})

test('a language chosen offline leaves nothing of the old one, and its texts come with the connection', async ({
  device,
}) => {
  const phone = await device({ locale: 'zh' })
  await openSettings(phone)
  // Waits for a count worded in Chinese, so that there is old text on the screen to be replaced.
  await phone.page.locator('#mycompCount', { hasText: '台' }).waitFor()
  await phone.setOffline(true)
  // Listening starts before the choice, since the request can fail at once when offline.
  const packFailed = phone.page.waitForEvent('requestfailed', (request) => /ko-[^/]*\.js$/.test(request.url()))
  await choose(phone, '#langDisplay', 'ko')
  await packFailed
  // Looks for Han characters, which Hangul is not. The match gives null when there are none, and
  // otherwise the lines that hold them.
  const chinese = async () => (await phone.page.innerText('#setpg')).match(/.*\p{Script=Han}.*/gu)
  await expect.poll(chinese).toBeNull()
  await phone.setOffline(false)
  await phone.connected()
  // Nobody chooses again: the connection alone has to bring the missing texts.
  await expect.poll(() => phone.page.title()).toBe(catalogue['app.title'].ko)
})

test('the spoken language follows the account to another device; the display language does not', async ({
  phone,
  desktop,
}) => {
  // A second tab of the same browser, against the desktop as another device: the display language
  // must reach the first and not the second.
  const tab = await phone.newTab()
  await tab.connected()
  await Promise.all([phone, desktop].map(openSettings))
  await choose(phone, '#langDisplay', 'es')
  await choose(phone, '#langSpeech', 'ko')
  const values = () => desktop.page.locator('#langslot .setpg-val').allTextContents()
  // Display language first, then speech: only the second has followed the account.
  await expect.poll(values).toEqual(['English', '한국어'])
  await expect.poll(() => tab.page.title()).toBe(catalogue['app.title'].es)
  // Two tabs that choose at once hear of each other's choice after their own.
  await tab.page.evaluate(() => dispatchEvent(new StorageEvent('storage', { key: 'ew_lang', newValue: 'ru' })))
  // The event says "ru" while the choice made last is "es", so a tab that simply took the event's
  // value would change its title here.
  expect(await tab.page.title()).toBe(catalogue['app.title'].es)
})
