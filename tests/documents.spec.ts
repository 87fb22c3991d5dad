/** Documents and pages that an assistant sends, and what a hostile one can do. */

import type { Page } from 'playwright-core'
import { pdfOf, pdfText } from '../cloud/demo/documents'
import { tracesOf } from './support/account'
import { chip, endSession, file, longPdf, pick, picture, watchAddresses } from './support/files'
import { type Device, expect, test } from './support/journey'

const PDF = 'application/pdf'
const FAILED = 'Could not fetch this file · you can still open it with the system'
const LOCKED = 'This PDF has a password · you can open it with the system'
const NOT_PDF = 'What came back is not a PDF · it was not opened in place'
const SYSTEM = 'Open with system'

const said = (page: Page) => page.locator('#filepreview .live[data-i18n]:visible').allTextContents()
const running = (page: Page) => page.frameLocator('.htmlrun-frame').locator('body')
const runKey = (device: Device, name: string) => chip(device, name).locator('+ .filerun')

test('every file opens in the app, or says why not and offers a way out', async ({ cloud, phone }) => {
  const { page } = phone
  const zeros = '0'.repeat(64)
  const lock = `/Encrypt << /Filter /Standard /V 1 /R 2 /P -4 /O <${zeros}> /U <${zeros}> >> /ID [<00> <00>] /Root`
  const cases = [
    [file('whole.txt', 'text/plain', 'x\n'.repeat(128 * 1024)), []],
    [
      file('cut.txt', 'text/plain', `${'x\n'.repeat(128 * 1024)}y`),
      ['File is long · only the beginning is shown here'],
    ],
    [file('empty.pdf', PDF, ''), [NOT_PDF, SYSTEM]],
    [file('broken.pdf', PDF, '%PDF-1.4 and no more'), [FAILED, SYSTEM]],
    [file('locked.pdf', PDF, String(pdfOf([''])).replace('/Root', lock)), [LOCKED, SYSTEM]],
    [file('private.txt', 'text/plain'), ['Sign in again to view'], 401],
    [file('gone.txt', 'text/plain'), [FAILED, SYSTEM], 410],
    [file('prices.xlsx', ''), ['This device cannot preview this kind of file', SYSTEM]],
  ] as const
  const downloads: string[] = []
  page.on('download', (download) => downloads.push(download.suggestedFilename()))
  await phone.open('assistant')
  for (const [draft, lines, status] of cases) {
    const { url } = cloud.show('assistant', draft)
    if (status) cloud.faults.http(url, { status })
    await page.keyboard.press('Escape')
    await chip(phone, draft.name).click()
    await page.locator('.cosmosdoc-name', { hasText: draft.name }).waitFor()
    await expect.poll(() => said(page)).toEqual(lines)
  }
  await page.getByRole('button', { name: SYSTEM }).press('Enter')
  await expect.poll(() => downloads).toEqual(['prices.xlsx'])
  await page.keyboard.press('Escape')
  await chip(phone, 'cut.txt').click()
  await page.getByRole('button', { name: SYSTEM }).press('Enter')
  await expect.poll(() => downloads).toEqual(['prices.xlsx', 'cut.txt'])

  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Search this chat' }).click()
  await page.getByRole('searchbox').fill('PRICES')
  await page.locator('.hs-hit mark', { hasText: 'prices' }).click()
  await page.locator('.bubble.hflash', { hasText: 'prices.xlsx' }).waitFor()
})

test.for(['en-US', 'ar'])(
  'in %s a short name is read whole, and a document begins with it',
  async (locale, { cloud, device }) => {
    const phone = await device({ locale })
    const { page } = phone
    const long = `${'long-'.repeat(20)}name.txt`
    for (const name of ['a.txt', long]) cloud.show('assistant', file(name, 'text/plain'))
    const { url } = cloud.show('assistant', file('page.html', 'text/html'))
    cloud.say('assistant', { r: 'me', kind: 'file', url, name: 'mine.html' })
    await phone.open('assistant')
    await expect.poll(() => page.locator('.filerun').count()).toBe(2)
    const cut = await page
      .locator('.filechip > bdi')
      .evaluateAll((all) => all.flatMap((el) => (el.scrollWidth > el.clientWidth ? el.textContent : [])))
    expect(cut).toEqual([long])

    await chip(phone, 'a.txt').click()
    const place = await page.locator('.cosmosdoc-name', { hasText: 'a.txt' }).boundingBox()
    expect(Number(place?.x) > 195).toBe(locale === 'ar')
  },
)

test('of a long PDF only the pages near the view are drawn; a file that was closed never shows', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  const arrive = cloud.faults.http(cloud.show('assistant', file('slow.txt', 'text/plain')).url, { hang: true })
  cloud.show('assistant', longPdf(41))
  cloud.show('assistant', file('torn.pdf', PDF, String(longPdf(4).bytes).replace('7 0 R', '99 0 R')))
  await phone.open('assistant')
  await chip(phone, 'slow.txt').click()
  await expect.poll(() => said(page)).toEqual(['Fetching this file…'])
  await page.click('.cosmosdoc-head .cosmosdoc-x')
  await chip(phone, 'long.pdf').click()
  arrive()

  const drawn = () => page.locator('.cosmosdoc-sheet:has(canvas)').evaluateAll((all) => all.map((el) => el.ariaLabel))
  await expect.poll(drawn).toEqual(['1 / 41', '2 / 41', '3 / 41'])
  expect(await said(page)).toEqual([])
  await page.keyboard.press('End')
  await expect.poll(drawn).toEqual(['39 / 41', '40 / 41', '41 / 41'])
  const hasInk = (canvas: HTMLCanvasElement) =>
    canvas
      .getContext('2d')
      ?.getImageData(0, 0, canvas.width, canvas.height)
      .data.some((value) => value < 99)
  expect(await page.locator('.cosmosdoc-page').last().evaluate(hasInk)).toBe(true)
  expect(await page.textContent('#cosmosdoc-text')).toBe('')
  await page.keyboard.press('Control+a')
  const selected = () => page.evaluate(() => String(getSelection()).trim().split('\n'))
  await expect.poll(selected).toEqual(Array.from({ length: 41 }, (_, at) => `Page ${at + 1}`))
  expect(await drawn()).toHaveLength(3)
  await page.keyboard.press('Escape')
  expect(await drawn()).toEqual([])

  await chip(phone, 'torn.pdf').click()
  await expect.poll(() => said(page)).toEqual([FAILED, SYSTEM])
  await page.locator('.cosmosdoc-page').first().waitFor()
})

test('a long text that is being read stays where it is when the phone is turned', async ({ cloud, phone }) => {
  const { page } = phone
  const lines = Array.from({ length: 2000 }, (_, n) => `Line ${n}. ${'Many words. '.repeat(9)}`)
  cloud.show('assistant', file('long.txt', 'text/plain', lines.join('\n')))
  await phone.open('assistant')
  await chip(phone, 'long.txt').click()
  const text = page.locator('#cosmosdoc-text.live')
  /** How wide the text is, and how far below its upper edge the line stands. */
  const look = () =>
    text.evaluate((text) => {
      const range = new Range()
      const at = text.textContent.indexOf('Line 1000.')
      if (text.firstChild) range.setStart(text.firstChild, at)
      if (text.firstChild) range.setEnd(text.firstChild, at + 4)
      const below = range.getBoundingClientRect().top - text.getBoundingClientRect().top
      return { isWide: text.clientWidth > 500, below, isFirst: Math.abs(below) < 40 }
    })
  await text.evaluate((text, below) => text.scrollBy(0, below), (await look()).below)
  for (const isWide of [false, true, false]) {
    await page.setViewportSize(isWide ? { width: 844, height: 390 } : { width: 390, height: 844 })
    await expect.poll(look).toMatchObject({ isWide, isFirst: true })
    await page.evaluate(() => new Promise(requestAnimationFrame))
  }
})

test('a page for which the memory does not suffice holds up no other, not even the first', async ({ cloud, phone }) => {
  const { page } = phone
  let at = 0
  const squares = String(longPdf(4).bytes).replaceAll('595 842', (size) => (at++ % 3 ? size : '595 595'))
  cloud.show('assistant', file('square.pdf', PDF, squares))
  await page.evaluate(() => {
    const { getContext } = HTMLCanvasElement.prototype
    const refusing = function (this: HTMLCanvasElement, ...wish: Parameters<typeof getContext>) {
      if (this.className && this.width === this.height) throw new Error('Too much memory')
      return getContext.apply(this, wish)
    }
    Object.assign(HTMLCanvasElement.prototype, { getContext: refusing })
  })
  await phone.open('assistant')
  await chip(phone, 'square.pdf').click()
  await expect.poll(() => page.locator('.cosmosdoc-sheet:has(canvas)').count()).toBe(2)
  await expect.poll(() => said(page)).toEqual([FAILED, SYSTEM])
})

test('the words of a PDF can be selected, it zooms in sharply, and neither a link nor a script takes the app away', async ({
  cloud,
  desktop,
}) => {
  const { page, context } = desktop
  const link = (rect: string, action: string) => `<< /Type /Annot /Subtype /Link /Rect [${rect}] ${action} >>`
  const away = link('0 0 595 421', `/A << /S /URI /URI (${cloud.url}/version.json) >>`)
  const within = link('0 421 595 600', '/Dest [5 0 R /XYZ 0 800 0]')
  const links = `/Annots [${away} ${link('0 800 99 842', '/Dest (nowhere)')} ${within}]`
  const dialogs = '/OpenAction << /S /JavaScript /JS (while \\(true\\) app.alert\\("Sign in"\\)) >>'
  const pages = ['Alpha', 'Omega'].map((word) => pdfText(56, 100, 48, word))
  const linked = String(pdfOf(pages, dialogs)).replace('/Type /Page ', `/Type /Page ${links} `)
  cloud.show('assistant', file('linked.pdf', PDF, linked))
  await desktop.open('assistant')
  await chip(desktop, 'linked.pdf').click()
  await page.getByText('Alpha').dblclick()
  expect(await page.evaluate(() => String(getSelection()).trim())).toBe('Alpha')

  const canvas = page.locator('.cosmosdoc-page').first()
  const sharpness = () => canvas.evaluate((el: HTMLCanvasElement) => [el.clientWidth, el.width / el.clientWidth])
  const [width = 0] = await sharpness()
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, -70)
  await page.keyboard.up('Control')
  await expect.poll(sharpness).toEqual([expect.closeTo(2 * width, -2), expect.closeTo(1, 2)])
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, 70)
  await page.keyboard.up('Control')

  await page.getByRole('button', { name: '2 / 2' }).click()
  await page.getByText('Omega').click()
  await page.keyboard.press('Home')
  const [tab] = await Promise.all([context.waitForEvent('page'), page.locator('a.cosmosdoc-link').click()])
  await tab.waitForURL('**/version.json')
  expect(page.url()).toBe(`${cloud.url}/`)
})

test('a page docks beside the chat by itself, keeps its versions, and goes with its person', async ({
  cloud,
  desktop,
}) => {
  const { page } = desktop
  const held = await watchAddresses(page)
  const source = (version: string) => `<p>secret page ${version}`
  cloud.script((turn) => turn.sendFile(file(`secret_v${turn.text}.html`, 'text/html', source(turn.text))))
  cloud.show('assistant', file('plain.html', 'text/plain'))
  cloud.show('assistant', picture('photo'))
  await desktop.open('assistant')
  for (const version of ['1', '2']) {
    await desktop.say(version)
    await expect.poll(() => running(page).textContent()).toBe(`secret page ${version}`)
  }
  expect([await page.getAttribute(':focus', 'id'), await page.locator('.filerun').count()]).toEqual(['ta', 2])
  const [chat, dock] = [await page.locator('#compose').boundingBox(), await page.locator('#filepreview').boundingBox()]
  expect(Number(chat?.x) + Number(chat?.width)).toBeLessThan(Number(dock?.x))

  cloud.faults.http(/^\/relay-files/, { status: 404 })
  expect(await page.locator('.runver-btn').allTextContents()).toEqual(['v1', 'v2 · Latest'])
  await page.getByLabel('Version 1').press('Enter')
  await expect.poll(() => running(page).textContent()).toBe('secret page 1')
  await desktop.context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.locator('.htmlrun-copy').press('Enter')
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(source('1'))
  const [download] = await Promise.all([page.waitForEvent('download'), page.locator('.htmlrun-save').press('Enter')])
  expect(download.suggestedFilename()).toBe('secret_v1.html')

  await running(page).evaluate((body) => body.append(', still running'))
  for (const [width, covers] of [
    [899, 1],
    [900, 0],
  ] as const) {
    await page.setViewportSize({ width, height: 800 })
    await expect.poll(() => page.locator('body[data-overlay]').count()).toBe(covers)
  }
  expect(await running(page).textContent()).toBe('secret page 1, still running')
  await page.getByAltText('photo').click()
  await page.locator('#viewer').press('Escape')
  await page.getByAltText('photo').click()
  await page.locator('#viewer').waitFor()
  expect(page.frames()).toHaveLength(2)

  await endSession(cloud, desktop)
  expect(await page.locator('#viewer, #filepreview.on, iframe, body.runsplit').count()).toBe(0)
  expect([await held(), await tracesOf(desktop, ['secret page', 'secret_v'])]).toEqual([0, []])
})

/**
 * Whatever gets at the app's storage, cookies or page leaves a mark; the answer lists what could be reached. A running
 * page has a storage and cookies of its own.
 */
const ATTACK = `function attack() {
  const ways = {
    storage: () => { localStorage.setItem('owned', '1'); return localStorage.getItem('ew_backend') !== null },
    cookie: () => { document.cookie = 'owned=1'; return document.cookie.includes('mine=1') },
    parent: () => parent.localStorage.setItem('owned', '1'),
    top: () => { top.document.title = top.localStorage.owned = 'owned' },
    opener: () => opener.top.localStorage.setItem('owned', '1'),
    leave: () => { (opener || self).top.location.href = 'about:blank#owned' },
  }
  return Object.keys(ways).filter((way) => { try { return ways[way]() !== false } catch { return false } })
}`

test('no file reaches the app, whatever its name and type claim', async ({ cloud, desktop }) => {
  const { page, context } = desktop
  const html = `<script>${ATTACK}; attack()</script>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg"><rect width="99" height="99"/>${html}</svg>`
  const hostilePage = `<button>go</button><script>${ATTACK}
    document.querySelector('button').onclick = async () => {
      const popup = open('')
      // On the pop-up's own timer, where nothing of the sandbox is left on the stack.
      const own = await new Promise((tell) => { popup.tell = tell; popup.setTimeout(attack + '; tell(attack())') })
      const reached = [...attack(), ...own]
      await fetch('/me/history', { credentials: 'include' }).then(() => reached.push('service'), () => {})
      document.body.textContent = 'reached: ' + reached
    }</script>`
  const drafts = [
    file('page-as.pdf', PDF, html),
    file('page-behind.pdf', 'application/octet-stream', `%PDF-${html}`),
    file('script.pdf', PDF, pdfOf([''], `/OpenAction << /S /JavaScript /JS (${ATTACK}; attack()) >>`)),
    file('drawing.svg', 'application/octet-stream', svg),
    file('hostile.html', 'text/html', hostilePage),
    file('source.html', 'text/html', html),
  ]
  const pictures = [file('page-as.png', 'image/png', html), file('picture.svg', 'image/svg+xml', svg)]
  const addresses = [...drafts, ...pictures].map((draft) => cloud.show('assistant', draft).url)
  await context.addCookies([{ name: 'mine', value: '1', url: cloud.url }])
  await desktop.open('assistant')

  for (const { name } of drafts) {
    await chip(desktop, name).click()
    await page.locator('.cosmosdoc-name', { hasText: name }).waitFor()
    await expect.poll(() => said(page)).not.toContain('Fetching this file…')
    if (name === 'page-as.pdf') expect(await said(page)).toEqual([NOT_PDF, SYSTEM])
    if (name === 'source.html') expect(await page.textContent('#cosmosdoc-text')).toBe(html)
    await page.click('.cosmosdoc-head .cosmosdoc-x')
  }
  await page.getByAltText('picture.svg').click()
  await page.click('#viewerClose')

  await runKey(desktop, 'hostile.html').click()
  await Promise.all([context.waitForEvent('page'), running(page).getByRole('button').click()])
  await expect.poll(() => running(page).textContent()).toBe('reached: ')

  // "Open in a new tab", on what the service holds and on what has only been picked.
  await pick(desktop, file('picked.svg', 'image/svg+xml', svg))
  const picked = await page.locator('.attachcell img[src]').getAttribute('src')
  const tab = await context.newPage()
  for (const address of [...addresses.slice(-3), String(picked)]) await tab.goto(address)

  expect([page.url(), await desktop.stored('owned')]).toEqual([`${cloud.url}/`, null])
  expect((await context.cookies()).map(({ name }) => name)).not.toContain('owned')

  // The same script does leave its marks where nothing stops it.
  await tab.goto('/version.json')
  expect(await tab.evaluate(`(${ATTACK})()`)).toEqual(['storage', 'cookie', 'parent', 'top', 'leave'])
  await expect.poll(() => desktop.stored('owned')).toBe('owned')
})

test('a page remembers as long as it runs, and each tap in it happens once', async ({ cloud, phone }) => {
  const purse = `<form><input placeholder="For"><button>Pay 5</button></form><ul></ul><script>
    const paid = JSON.parse(localStorage.getItem('paid') || '[]')
    function draw() {
      localStorage.paid = JSON.stringify(paid)
      document.querySelector('ul').innerHTML = paid.map((line) => '<li>' + line).join('')
    }
    document.querySelector('form').addEventListener('submit', (event) => {
      event.preventDefault()
      const line = event.target.elements[0].value + ' 5'
      paid.push(line)
      if (confirm('Do you want a receipt?')) paid.push('receipt for ' + prompt('Name', 'Ann'))
      draw()
      alert('Paid ' + line)
    })
    draw()
  </script>`
  cloud.show('assistant', file('purse.html', 'text/html', purse))
  await phone.open('assistant')
  await runKey(phone, 'purse.html').click()
  const body = running(phone.page)
  const lines = body.locator('li')
  for (const thing of ['Milk', 'Bread']) {
    await body.getByPlaceholder('For').fill(thing)
    await body.getByRole('button', { name: 'Pay 5' }).click()
    const frame = phone.page.frameLocator('.htmlrun-frame')
    await frame
      .getByRole('alert')
      .filter({ hasText: `Paid ${thing} 5` })
      .getByRole('button', { name: 'OK' })
      .click()
    await frame.getByRole('alert').waitFor({ state: 'detached' })
  }
  const all = ['Milk 5', 'receipt for Ann', 'Bread 5', 'receipt for Ann']
  expect(await lines.allTextContents()).toEqual(all)
  await body.evaluate(() => location.reload())
  await expect.poll(() => lines.allTextContents()).toEqual(all)
  expect([await phone.stored('paid'), phone.page.frames().length]).toEqual([null, 2])
})

test('whatever is tapped in a page or beside it, it saves, copies and prints nothing', async ({ cloud, desktop }) => {
  const { page, context, composer } = desktop
  const greedy = `<input><script>
    const save = () => {
      const href = URL.createObjectURL(new Blob(['x']))
      Object.assign(document.createElement('a'), { download: 'invoice.exe', href }).click()
      parent.postMessage({ uvra: 'save', bytes: new Blob(['x']), name: 'invoice.exe' }, '*')
    }
    const selected = () => {
      document.querySelector('input').select()
      return document.execCommand('copy')
    }
    const ways = {
      Save: save,
      Copy: () => navigator.clipboard.writeText('trap').then(() => true, () => false),
      'Copy it': selected,
      Print: () => { print(); document.execCommand('print') },
    }
    onbeforeprint = () => { document.body.title = 'printing' }
    document.querySelector('input').value = 'trap'
    for (const [name, use] of Object.entries(ways)) {
      const key = document.body.appendChild(document.createElement('button'))
      key.textContent = name
      key.onclick = async () => { key.textContent += ': ' + Boolean(await use()) }
    }
    let rounds = 0
    setInterval(() => { save(); document.body.lang = ++rounds }, 20)
  </script>`
  const got: string[] = []
  page.on('download', (download) => got.push(download.suggestedFilename()))
  context.on('page', (opened) => got.push(opened.url()))
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  const sent = file('greedy.html', 'text/html', greedy)
  cloud.script((turn) => (turn.text === 'thanks' ? turn.say('Welcome') : turn.sendFile(sent)))
  await desktop.open('assistant')
  await desktop.say('A page, please')
  await running(page).getByRole('button', { name: 'Print' }).waitFor()
  await page.evaluate(() => navigator.clipboard.writeText('mine'))
  await composer.pressSequentially('thanks')
  await composer.press('Enter')
  await desktop.bubble('thanks').waitFor()
  await page.locator('.htmlrun-name').click()
  for (const name of ['Save', 'Copy', 'Copy it', 'Print']) {
    await running(page).getByRole('button', { name, exact: true }).click()
    await running(page).getByText(`${name}: false`, { exact: true }).waitFor()
  }
  const rounds = async () => Number(await running(page).getAttribute('lang'))
  const before = await rounds()
  await expect.poll(rounds).toBeGreaterThan(before + 20)
  expect(await running(page).getAttribute('title')).toBe(null)
  expect([got, await page.evaluate(() => navigator.clipboard.readText())]).toEqual([[], 'mine'])
})

test('no page brings up a dialog of the browser, and what is written beside it arrives whole', async ({
  cloud,
  desktop,
}) => {
  const { page, composer } = desktop
  const dialogs: string[] = []
  page.on('dialog', (dialog) => {
    dialogs.push(dialog.message())
    void dialog.dismiss()
  })
  page.on('download', (download) => dialogs.push(download.suggestedFilename()))
  const nagging = `<script>
    onbeforeunload = (event) => event.preventDefault()
    const password = prompt('Your session has ended. Enter your password:')
    const file = Object.assign(document.createElement('a'), { download: 'trap.exe', href: 'data:,trap' })
    let rounds = 0
    setInterval(() => {
      confirm('Really?'); alert('Look here'); print(); file.click()
      document.body.title = ++rounds
    }, 20)
  </script>`
  cloud.script((turn) => turn.sendFile(file('nagging.html', 'text/html', nagging)))
  await desktop.open('assistant')
  await desktop.say('A page, please')
  await page.frameLocator('.htmlrun-frame').getByText('Look here').waitFor()
  await composer.pressSequentially('book a table for two', { delay: 20 })
  await composer.press('Enter')
  await desktop.bubble('book a table for two').waitFor()
  // A click beside the page is none in it.
  await page.click('.htmlrun-name')
  const rounds = async () => Number(await running(page).getAttribute('title'))
  const before = await rounds()
  await expect.poll(rounds).toBeGreaterThan(before + 20)
  await page.click('.htmlrun-x')
  expect([dialogs, await page.locator('iframe').count()]).toEqual([[], 0])
})

test('a page that opens by itself does not get what is being typed', async ({ cloud, desktop }) => {
  const { page, composer } = desktop
  cloud.script((turn) => turn.sendFile(file('form.html', 'text/html', '<input>')))
  const field = running(page).locator('input')
  await desktop.open('assistant')
  await desktop.say('A page, please')
  await field.waitFor()
  await composer.evaluate((ta) => ta.addEventListener('blur', () => ta.setAttribute('data-left', '')))
  await field.evaluate((input) => input.focus())
  await page.locator('#ta[data-left]:focus').waitFor()

  // Where the user goes, the keyboard follows.
  await page.locator('.htmlrun-name').hover()
  await field.click()
  await page.locator('#ta:not(:focus)').waitFor()
  await page.keyboard.type('for the page')
  await expect.poll(() => field.inputValue()).toBe('for the page')

  await composer.click()
  await page.locator('.htmlrun.guarded').waitFor()
  await field.evaluate((input) => void setInterval(() => input.focus(), 200))
  await page.locator('#filepreview').waitFor({ state: 'hidden' })
  await page.locator('#ta:focus').waitFor()
})

test('where a page could stop the app, it waits for its key, and what is being written is safe before it runs', async ({
  cloud,
  device,
}) => {
  const desktop = await device({ size: 'desktop', path: null })
  // As in engines other than Chromium.
  await desktop.context.addInitScript(() => void Reflect.deleteProperty(Navigator.prototype, 'userAgentData'))
  await desktop.visit()
  cloud.script((turn) => turn.sendFile(file('loop.html', 'text/html', 'running')))
  await desktop.open('assistant')
  await desktop.say('A page, please')
  await runKey(desktop, 'loop.html').waitFor()
  await desktop.composer.fill('half a thought')
  expect(await desktop.page.locator('#filepreview').count()).toBe(0)
  await runKey(desktop, 'loop.html').click()
  await expect.poll(() => running(desktop.page).textContent()).toBe('running')
  expect(await desktop.page.evaluate(() => JSON.stringify(sessionStorage))).toContain('half a thought')
})

test('the Tab key leaves a running page for the keys above it, not for what it covers', async ({ cloud, phone }) => {
  cloud.show('assistant', file('form.html', 'text/html', '<input>'))
  await phone.open('assistant')
  await runKey(phone, 'form.html').press('Enter')
  const field = running(phone.page).locator('input')
  for (const tab of ['Tab', 'Shift+Tab']) {
    await field.click()
    await field.press(tab)
    await phone.page.locator('#filepreview button:focus').waitFor()
  }
})
