/** The landing, support and licences pages, and the stars behind them. */

import type { Page } from 'playwright-core'
import { findings } from './support/axe'
import { expect, test, withoutStars } from './support/journey'

const LANGS = ['ar', 'en', 'es', 'ko', 'ru', 'zh']

/**
 * An init script runs before a document's own scripts, so call this before the goto; set later,
 * the values would miss code that reads navigator while loading.
 */
function poseAs(page: Page, facts: object): Promise<unknown> {
  return page.addInitScript((given) => {
    for (const [name, value] of Object.entries(given)) Object.defineProperty(navigator, name, { value })
  }, facts)
}

test('every page speaks each of the six languages, and axe finds nothing on it', async ({ cloud, device }) => {
  withoutStars(cloud)
  const texts = new Set<string>()
  const paths = ['/app.html', '/support.html', '/licenses.html', '/login.html']
  for (const lang of LANGS) {
    const { page } = await device({ locale: lang, colorScheme: 'light', account: null, path: null })
    // Without a phone's user agent /app.html would leave for /#downloads, as the next test shows,
    // and its text would not be read.
    await poseAs(page, { userAgent: 'Android' })
    for (const path of paths) {
      await page.goto(path)
      // Unfolds one entry, so that axe and the collected text take in an open licence too.
      if (path === '/licenses.html') await page.locator('summary').first().click()
      await page.locator(`html[lang="${lang}"][dir="${lang === 'ar' ? 'rtl' : 'ltr'}"]`).waitFor()
      expect(await findings(page), `${path} in ${lang}`).toEqual([])
      texts.add(await page.locator('main').innerText())
    }
    await page.close()
  }
  // The set drops duplicates, so a page that shows the same text in two languages brings the count
  // below 6 × 4 = 24.
  expect(texts.size).toBe(LANGS.length * paths.length)
})

test('the landing page tells a phone what there is for it, and sends a computer on', async ({ cloud, device }) => {
  withoutStars(cloud)
  const land = async (facts: object) => {
    const { page } = await device({ size: 'desktop', account: null, path: null })
    await poseAs(page, facts)
    await page.goto('/app.html', { waitUntil: 'commit' })
    return page
  }
  // An iPad can give its platform as MacIntel, just as a Mac does; the touch points are what tells
  // them apart.
  const iPad = await land({ platform: 'MacIntel', maxTouchPoints: 5 })
  await iPad.getByText('The iPhone app is coming soon.').waitFor()
  expect(await iPad.locator('a').count()).toBe(0)
  await (await land({})).waitForURL('**/#downloads')

  // Has to be set before the page opens, as the download link is expected to start with this
  // origin.
  cloud.faults.origin('https://service.test')
  const android = await land({ userAgent: 'ANDROID' })
  expect(await android.locator('#dlAndroid').getAttribute('href')).toBe('https://service.test/android/UVRA.apk')
})

test('the licences open inside the app, list what is shipped, and can be searched', async ({
  cloud,
  phone: { page },
}) => {
  await page.locator('#cosmos-settings').click()
  await page.locator('#setpg-oss').click()
  const list = page.frameLocator('#privacydoc iframe')
  const names = () => list.locator('summary strong:visible').allInnerTexts()
  await expect.poll(names).toEqual(expect.arrayContaining(['@capacitor/core', 'lucide-static', 'silero-vad', 'three']))
  // Has to follow the poll: on a list that is still empty this would pass without proving
  // anything.
  expect(await names()).not.toContain('vite')
  expect(await list.locator('details:not(:has(pre)) strong').allTextContents(), 'without a licence text').toEqual([])

  // Capitals and outer spaces must not matter: " THREE " has to find "three".
  await list.locator('#q').fill(' THREE ')
  await list.getByText('three', { exact: true }).click()
  expect(await list.locator('details:visible').innerText()).toMatch(/Used in: Web \/ app interface\s+The MIT License/)
  await list.locator('#q').fill('no such thing')
  await list.getByText('No matching entries.').waitFor()

  cloud.faults.http('/oss-notices.json', { status: 500 })
  await page.goto('/licenses.html')
  await page.locator('[data-ready="fail"]', { hasText: "Couldn't load the list." }).waitFor()
})

test('the stars turn, stand still for reduced motion, and give way to a picture', async ({ device }) => {
  const { page } = await device({ account: null, path: '/support.html' })
  const state = () => page.evaluate('window.__uvraCosmosSurfaceDebug')
  await expect.poll(state).toMatchObject({ renderer: 'webgl', running: true })
  // A trial click waits until the link could be clicked but does not press it, so it fails if
  // something, such as the canvas, lies on top.
  await page.locator('#mail').click({ trial: true })
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await expect.poll(state).toMatchObject({ running: false })
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  await expect.poll(state).toMatchObject({ running: true })

  // The wait starts before the context is lost, or a quick response could slip by unseen.
  const picture = page.waitForResponse(/\.webp$/)
  await page.evaluate(() =>
    document.querySelector('canvas')?.getContext('webgl2')?.getExtension('WEBGL_lose_context')?.loseContext(),
  )
  await expect.poll(state).toMatchObject({ renderer: 'fallback', reason: 'context lost', running: false })
  expect((await picture).ok()).toBe(true)
})
