/** Pictures in the log, and the viewer under real fingers. */

import { readFileSync } from 'node:fs'
import { chip, file, pick, picture } from './support/files'
import { handOn } from './support/hand'
import { expect, test } from './support/journey'

const [FILM, SOUND] = ['film', 'sound'].map((name) => readFileSync(new URL(`support/${name}.webm`, import.meta.url)))

test('the viewer follows the fingers: swipe, double tap, drag, pinch', async ({ cloud, phone }) => {
  const { page } = phone
  for (const name of ['one', 'two', 'three']) cloud.show('assistant', picture(name, 780, 520))
  await phone.open('assistant')
  await page.getByAltText('two').click()
  const hand = await handOn(page)
  const shown = page.locator('#viewerImg')
  const place = async () => {
    const { x = 0, width = 0 } = (await shown.boundingBox()) ?? {}
    return [await shown.getAttribute('alt'), Math.round(x), Math.round(width)]
  }
  await expect.poll(place).toEqual(['two', 0, 390])
  expect(await page.textContent('.vcount')).toBe('2 / 3')

  await hand.down([300, 420])
  await hand.move([240, 420])
  expect(await place()).toEqual(['two', -60, 390])
  expect((await page.locator('.vnext img').boundingBox())?.x).toBe(346)
  await hand.move([150, 420])
  await hand.lift()
  await expect.poll(place).toEqual(['three', 0, 390])
  await hand.down([350, 420])
  await hand.move([50, 420])
  expect(await place()).toEqual(['three', -89, 390])
  await hand.lift()
  await expect.poll(place).toEqual(['three', 0, 390])

  for (const _ of ['double', 'tap']) {
    await hand.down([100, 420])
    await hand.lift(40)
  }
  expect(await place()).toEqual(['three', -150, 975])
  await hand.down([300, 420])
  await hand.move([200, 420])
  expect(await place()).toEqual(['three', -250, 975])
  await hand.lift()

  await hand.down([150, 420], [250, 420])
  await hand.move([120, 420], [280, 420])
  expect(await place()).toEqual(['three', -520, 1560])
  await hand.move([190, 420], [210, 420])
  await hand.lift()
  expect(await place()).toEqual(['three', 0, 390])

  // The dark around the picture closes it, once the last gesture is over. Quicker tries would be double taps.
  const tapTheDark = () => page.touchscreen.tap(195, 120).then(() => page.locator('#viewer').count())
  await expect.poll(tapTheDark, { interval: 400 }).toBe(0)
  expect(await page.getAttribute('body', 'data-screen')).toBe('chat')
})

test('the viewer obeys keyboard and mouse, and gives the focus back', async ({ cloud, desktop }) => {
  const { page } = desktop
  for (const name of ['one', 'two']) cloud.show('assistant', picture(name))
  await desktop.open('assistant')
  await page.locator('#log').getByAltText('one').press('Enter')
  const width = async () => Math.round((await page.locator('#viewerImg').boundingBox())?.width ?? 0)
  await page.locator('#viewer').press('ArrowRight')
  await expect.poll(() => page.locator('#viewer [aria-live]').allTextContents()).toEqual(['2 / 2', 'two'])
  await page.locator('#viewerImg[alt="two"]').dblclick()
  expect(await width()).toBe(1500)
  await page.mouse.wheel(0, -300)
  await expect.poll(width).toBe(3000)
  await page.setViewportSize({ width: 1000, height: 700 })
  await expect.poll(width).toBe(600)

  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  expect([await page.locator('#viewer').count(), await page.getAttribute(':focus', 'alt')]).toEqual([0, 'one'])
})

test.for(['phone', 'desktop'] as const)(
  'on a %s a double tap opens a picture, and neither closes it again nor zooms in',
  async (size, { cloud, device }) => {
    const { page, open } = await device({ size })
    cloud.show('assistant', picture('wide', 600, 100))
    cloud.show('assistant', picture('large', 900, 700))
    await open('assistant')
    const hand = await handOn(page)
    for (const name of ['wide', 'large']) {
      // The viewer's code is here then: both taps would wait for it.
      await page.getByAltText(name).click()
      await page.locator('#viewer').press('Escape')
      await expect.poll(() => page.locator('#log [aria-busy]').count()).toBe(0)
      const { x = 0, y = 0 } = (await page.getByAltText(name).boundingBox()) ?? {}
      if (size === 'desktop') await page.mouse.dblclick(x + 20, y + 20)
      for (const _ of size === 'phone' ? ['double', 'tap'] : []) {
        await hand.down([x + 20, y + 20])
        await hand.lift(40)
      }
      expect(await page.locator('#viewer:not(.zoomed)').count()).toBe(1)
      await page.locator('#viewer').press('Escape')
    }
  },
)

test('a late picture moves no reader, and is acknowledged only once it shows', async ({ cloud, phone }) => {
  const { page } = phone
  const lines = (from: number) => Array.from({ length: 14 }, (_, n) => cloud.say('assistant', `Line ${from + n}.`))
  const arrive = cloud.faults.http(/^\/relay-files/, { hang: true })
  const above = cloud.show('assistant', picture('above'))
  lines(0)
  const below = cloud.show('assistant', picture('below'))
  const last = lines(20).at(-1)
  await expect.poll(() => last?.delivered).toBe(true)
  await phone.open('assistant')
  await phone.bubble('Line 2.').evaluate((bubble) => bubble.scrollIntoView())
  await page.locator('.jumpbtm').waitFor()
  const top = async () => (await phone.bubble('Line 4.').boundingBox())?.y
  const room = async () => (await page.getByAltText('below').boundingBox())?.height
  const onItsWay = Number(await room())
  const before = await top()
  expect([above.delivered, below.delivered]).toEqual([undefined, undefined])

  arrive()
  await expect.poll(() => [above.delivered, below.delivered]).toEqual([true, true])
  await page.evaluate(() => new Promise((painted) => requestAnimationFrame(() => requestAnimationFrame(painted))))
  expect(Math.abs(Number(await top()) - Number(before))).toBeLessThan(1)
  expect(Math.abs(Number(await room()) - onItsWay)).toBeLessThan(2)
})

test('a film plays in its bubble; one that the browser cannot play goes by its name, and can be saved', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  const away = cloud.show('assistant', file('away.webm', 'video/webm', FILM)).url
  const comeBack = cloud.faults.http(away, { status: 503 })
  cloud.show('assistant', file('holiday.mov', 'video/quicktime'))
  cloud.show('assistant', file('unseen.webm', 'video/webm', SOUND))
  const source = cloud.show('agent:iris', file('vite.config.mts', 'video/mp2t', 'export default {}'))
  const code = cloud.say('assistant', { kind: 'video', url: source.url, name: source.name, mime: source.mime })
  cloud.show('assistant', file('film.webm', 'video/webm', FILM))
  await phone.open('assistant')
  const player = (name: string) => page.locator(`.bubble video[controls][playsinline][aria-label="${name}"]`)
  await player('film.webm').press('Space')
  const state = ({ error, ended, videoWidth }: HTMLVideoElement) => [!error, ended, videoWidth]
  await expect.poll(() => player('film.webm').evaluate(state)).toEqual([true, true, 64])
  await player('unseen.webm').locator('+ .filechip', { hasText: 'unseen.webm' }).waitFor()

  await phone.bubble('away.webm · Cannot fetch it right now.').waitFor()
  comeBack()
  cloud.faults.drop()
  await player('away.webm').waitFor()

  await chip(phone, 'holiday.mov').click()
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('.cosmosdoc-open.live')])
  expect(download.suggestedFilename()).toBe('holiday.mov')
  await page.keyboard.press('Escape')
  await chip(phone, 'vite.config.mts').click()
  await expect.poll(() => page.textContent('#cosmosdoc-text')).toBe('export default {}')
  await expect.poll(() => code.delivered).toBe(true)
})

test('a few lines that draw a million shapes go by their name, and every other drawing shows', async ({
  cloud,
  phone,
}) => {
  const svg = (name: string, content: string) =>
    file(`${name}.svg`, 'image/svg+xml', `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${content}</svg>`)
  const groups = (count: number) =>
    Array.from({ length: count }, (_, at) => `<g id="g${at + 1}">${`<use href="#g${at}"/>`.repeat(10)}</g>`).join('')
  cloud.show('assistant', svg('endless', `<path id="g0" d="M1 1h1v1z"/>${groups(6)}`))
  const moving = '<circle id="g0" r="1"><animate attributeName="r" to="9" dur="2s" repeatCount="indefinite"/></circle>'
  cloud.show('assistant', svg('restless', moving + groups(4)))
  cloud.show('assistant', svg('chart', '<path d="M1 1h1v1z"/>'.repeat(9000)))
  for (const line of ['First', 'After a reload']) {
    await phone.open('assistant')
    await expect
      .poll(() => phone.page.getByAltText('chart.svg').evaluate((img: HTMLImageElement) => img.naturalWidth))
      .toBeGreaterThan(0)
    // Its lines are black, and so is the chat.
    await phone.page.locator('.paper[alt="chart.svg"]').waitFor()
    await chip(phone, 'endless.svg').waitFor()
    await chip(phone, 'restless.svg').waitFor()
    await phone.say(line)
    await phone.bubble(`I got “${line}”`).waitFor()
    await phone.reload()
  }
})

test('a drawing that stopped the app goes by its name from the next start on, until it is tapped', async ({
  cloud,
  device,
}) => {
  const show = (name: string, color: string) => {
    const square = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="${color}" d="M0 0h9v9H0z"/></svg>`
    cloud.show('assistant', file(name, 'image/svg+xml', square))
  }
  show('heavy.svg', 'red')
  const stuck = await device({ path: null })
  await stuck.page.addInitScript(() => {
    OffscreenCanvasRenderingContext2D.prototype.getImageData = () => {
      console.debug('Painting')
      for (;;);
    }
  })
  await stuck.visit()
  const stopped = stuck.page.waitForEvent('console', (line) => line.text() === 'Painting')
  stuck
    .row('assistant')
    .click()
    .catch(() => {})
  await stopped
  await stuck.page.close()
  show('light.svg', 'blue')

  const phone = await stuck.newTab()
  const picture = (name: string) => phone.page.locator(`#log img[alt="${name}"][src]`)
  for (const _ of ['next start', 'one after it']) {
    await phone.open('assistant')
    await picture('light.svg').waitFor()
    await chip(phone, 'heavy.svg').waitFor()
    await phone.reload()
  }
  await phone.open('assistant')
  await chip(phone, 'heavy.svg').click()
  await picture('heavy.svg').waitFor()
  await phone.reload()
  await phone.open('assistant')
  await picture('heavy.svg').waitFor()
})

test('a drawing that arrives in several tabs at once shows in each', async ({ cloud, desktop }) => {
  const tabs = [desktop, await desktop.newTab('/'), await desktop.newTab('/')]
  for (const tab of tabs) await tab.open('assistant')
  const square = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M0 0h9v9H0z"/></svg>'
  cloud.show('assistant', file('square.svg', 'image/svg+xml', square))
  for (const { page } of tabs) await page.locator('#log img[alt="square.svg"][src]').waitFor()
})

test('a picture that does not show says why, and one that is there can be had; a receipt stands above its reply', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  cloud.show('assistant', file('photo.heic', 'image/heic'))
  const [gone, locked, away] = ['gone', 'locked', 'away'].map(
    (name) => cloud.show('assistant', picture(name, 1, 1)).url,
  )
  cloud.faults.media({ missing: gone, gone: true })
  cloud.faults.http(String(locked), { status: 401 })
  const comeBack = cloud.faults.http(String(away), { status: 503 })
  cloud.say('assistant', { text: '', receipts: [{ k: 'constructor', t: 'unknown' }] })
  cloud.say('assistant', {
    text: '',
    receipts: [
      { k: 'memory', t: ' tea ' },
      { k: 'memory', t: ' ' },
    ],
  })
  await phone.open('assistant')
  await expect
    .poll(() => page.locator('#log > :is(.bubble, .rcpt)').allTextContents())
    .toEqual([
      '🖼️ photo.heic',
      '📄 gone · This one is no longer available.',
      '📄 locked · Sign in again to view',
      '📄 away · Cannot fetch it right now.',
      '✓Remembered: tea',
    ])

  comeBack()
  cloud.faults.drop()
  await page.getByAltText('away').waitFor()

  cloud.script((turn) => turn.sendFile(file('fresh.png', 'image/png')))
  await pick(phone, file('mine.heic', 'image/heic'))
  await phone.say('Another')
  await chip(phone, 'mine.heic').waitFor()
  await chip(phone, 'fresh.png').click()
  await page.locator('.cosmosdoc-card', { hasText: 'This device cannot preview this kind of file' }).waitFor()
  const [download] = await Promise.all([page.waitForEvent('download'), page.click('.cosmosdoc-open.live')])
  expect(download.suggestedFilename()).toBe('fresh.png')
})

test('a tall picture at the end of a chat is seen whole, also one of your own that comes late', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  const { page } = phone
  for (let n = 0; n < 20; n++) cloud.say('assistant', `Line ${n}.`)
  await phone.open('assistant')
  const pxBelow = (log: Element) => Math.round(log.scrollHeight - log.clientHeight - log.scrollTop)
  const expectWhole = async (name: string, height: number) => {
    const shown = page.locator('#log').getByAltText(name)
    await expect.poll(async () => (await shown.boundingBox())?.height).toBe(height)
    await expect.poll(() => page.locator('#log').evaluate(pxBelow)).toBe(0)
  }
  cloud.show('assistant', picture('theirs', 300, 600))
  await expectWhole('theirs', 360)
  await pick(phone, picture('mine.png', 300, 600))
  await phone.composer.press('Enter')
  await expectWhole('mine.png', 240)

  const arrive = cloud.faults.http(/^\/relay-files/, { hang: true })
  await phone.reload()
  await phone.open('assistant')
  await page.locator('#log [aria-busy]').last().waitFor()
  // By now an opened chat no longer goes to its end by itself.
  await page.clock.fastForward(2000)
  arrive()
  await expectWhole('mine.png', 240)
})
