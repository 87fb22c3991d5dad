/** Nothing hides, squeezes or moves what the person is looking at. */

import type { Locator } from 'playwright-core'
import { openSettings } from './support/account'
import { caller } from './support/call'
import { expect, test } from './support/journey'

/**
 * Measured from the top left corner of the viewport, so scrolling changes it. `toJSON` makes a
 * plain object of the rectangle, which can pass from the page to the test.
 */
const box = (el: Locator) => el.evaluate((it) => it.getBoundingClientRect().toJSON())

test("the header's thinking line comes and goes without moving a reader", async ({ cloud, phone }) => {
  for (let n = 0; n < 40; n++) cloud.say('assistant', `line ${n}.`)
  await phone.open('assistant')
  const read = phone.bubble('line 20.')
  await read.waitFor()
  // The wheel scrolls whatever is under the pointer, so the pointer goes over the chat first. The
  // jump button shows that the reader has left the bottom, where new content would rightly move
  // the view.
  await phone.page.mouse.move(200, 400)
  await phone.page.mouse.wheel(0, -600)
  await phone.page.locator('#jumpbtm:visible').waitFor()
  // Waits for running transitions and then one frame, so that positions are not measured halfway.
  // Other animations are left out, since an endless one would never finish. `allSettled` is needed
  // because `finished` rejects when a transition is cancelled.
  const atRest = () =>
    phone.page.evaluate(() =>
      Promise.allSettled(
        document
          .getAnimations()
          .filter((one) => one instanceof CSSTransition)
          .map(({ finished }) => finished),
      ).then(() => new Promise(requestAnimationFrame)),
    )
  const { top } = await box(read)

  // The order matters: the first frame brings the line up for turn 7, the second ends that same
  // turn and takes it away. After both the bubble must be within a pixel of where it was.
  for (const [frame, shown] of [
    [{ type: 'task_log', agentId: 'assistant', kind: 'thinking', text: 'Hm.', turn: 7 }, '#thinkline.show'],
    [{ type: 'reply_end', brain: 'assistant', turn: 7 }, '#thinkline:not(.show)'],
  ] as const) {
    cloud.faults.send(frame)
    await phone.page.locator(shown).waitFor({ state: 'attached' })
    await atRest()
    await expect.poll(async () => Math.abs((await box(read)).top - top)).toBeLessThan(1)
  }
})

test('a long model leaves the name its room, and a tall composer the list its last row', async ({ cloud, phone }) => {
  const { page } = phone
  await phone.composer.fill('a\nb\nc\nd\ne')
  // Taken after the five lines are in the field, so this is the edge of the grown footer. The list
  // has to end at or above it, or its last row would lie behind.
  const footerTop = (await box(page.locator('body > footer'))).top
  await expect.poll(async () => (await box(page.locator('#chatlist'))).bottom).toBeLessThanOrEqual(footerTop)

  await phone.open('assistant')
  // Ninety characters without a space, far wider than the header. The name beside it must still
  // keep 44 pixels.
  cloud.faults.send({ type: 'usage', brain: 'assistant', model: 'a-model-with-a-very-long-name-'.repeat(3) })
  await page.locator('#brainmodel', { hasText: 'a-model' }).waitFor({ state: 'attached' })
  expect((await box(page.locator('#brainname'))).width).toBeGreaterThanOrEqual(44)
})

test('large Russian keys stay on a narrow screen', async ({ device }) => {
  const { page } = await device({ locale: 'ru' })
  await page.setViewportSize({ width: 320, height: 640 })
  await page.addStyleTag({ content: 'html { font-size: 140% }' })
  await page.click('[data-ren="atlas"]')
  // The right edge is measured against the width of the screen, 320: a key that large letters push
  // further would be partly out of reach.
  expect((await box(page.locator('.uicfm .cfmok'))).right).toBeLessThanOrEqual(320)
})

test('with letters twice as large the way out of a call is not cut, and notices grow along', async ({ device }) => {
  const phone = await caller(device)
  await phone.page.addStyleTag({ content: 'html { font-size: 200% }' })
  await phone.startCall()
  // The height of the text that does not fit into its box; 0 would mean that nothing is cut.
  const hidden = phone.page.locator('#talklabel').evaluate((label) => label.scrollHeight - label.clientHeight)
  // Its lines stand so close that their letters reach out a little.
  expect(await hidden).toBeLessThan(4)
  const sizeOf = (el: Element) => getComputedStyle(el).fontSize
  const sizes = ['#toast', '#status-error'].map((notice) => phone.page.locator(notice).evaluate(sizeOf))
  // 26 and 22 pixels are twice 13 and 11. A notice with a size fixed in pixels would not follow
  // the root.
  expect(await Promise.all(sizes)).toEqual(['26px', '22px'])
})

test('on the smallest phone the list says whole why a call did not start, and beside its keys', async ({ device }) => {
  const { page, mic, button, backToList } = await caller(device)
  await page.setViewportSize({ width: 320, height: 640 })
  await backToList()
  await mic.failWith('NotAllowedError')
  await button.click()
  const error = page.locator('#status-error.show')
  const cut = error.evaluate((line) => line.scrollHeight - line.clientHeight)
  // The message has to end where the first key beside it begins, or before. Both results go into
  // one comparison, so that a failure shows the two together.
  const [{ right }, { left }] = await Promise.all([error, page.locator('#cosmos-projects')].map(box))
  expect([await cut, right <= left]).toEqual([0, true])
})

test('forced colours show which command Enter takes, and which key has the focus', async ({ desktop }) => {
  const { page } = desktop
  await page.emulateMedia({ forcedColors: 'active' })
  // Picks style and width out of the computed outline, such as "solid 1px", and leaves out the
  // colour, which the forced palette decides. No solid outline gives `undefined`.
  const ring = (el: Locator) => el.evaluate((it) => getComputedStyle(it).outline.match(/solid \dpx/)?.[0])
  await desktop.open('agent:atlas')
  await desktop.composer.fill('/')
  const marked = page.getByRole('option', { selected: true })
  expect([await marked.count(), await ring(marked)]).toEqual([1, 'solid 1px'])
  await desktop.composer.fill('Hi')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  // The locator matches only while the send key has the focus, so this also checks that two tabs
  // lead there from the field.
  expect(await ring(page.locator('#send:focus'))).toBe('solid 2px')
})

test('the language list moves no group to the other column, and Escape closes it', async ({ desktop }) => {
  const { page } = desktop
  await openSettings(desktop)
  // The left edge of each group tells its column. An open list makes its group taller, and columns
  // that were balanced anew would send a group across and change one of these numbers.
  const sides = () =>
    page.locator('.setpg-grp').evaluateAll((all) => all.map((one) => one.getBoundingClientRect().left))
  const before = await sides()
  await page.click('#langDisplay .slot')
  await page.click('#langSpeech .slot')
  expect(await sides()).toEqual(before)
  await page.keyboard.press('Escape')
  // The selector asks for the focus as well: after Escape it must be back on the key that opened
  // the list.
  expect(await page.getAttribute('#langSpeech .slot:focus', 'aria-expanded')).toBe('false')
})

test('a page that is shown four times as large leads into every chat, and to its text field', async ({ desktop }) => {
  // A window of 1280 by 800 shown four times as large has 320 by 200 left. The clicks are the
  // checks here: Playwright fails one whose target stays covered or cannot be scrolled into view.
  await desktop.page.setViewportSize({ width: 320, height: 200 })
  await desktop.open('agent:juno')
  await desktop.composer.click()
  await desktop.say('Hello')
  await desktop.bubble('Hello').first().click()
  await desktop.page.click('#backtolist')
})

test.for(['resizes', 'covers'])(
  'a keyboard that %s a phone on its side leaves the field and the last words',
  async (how, { cloud, phone }) => {
    const { page, composer } = phone
    // Its engine must sign in again, and a line says so.
    cloud.say('agent:otto', 'The last words.')
    await page.setViewportSize({ width: 740, height: 360 })
    await phone.open('agent:otto')
    await composer.fill('a\nb\nc\nd')
    await composer.focus()
    if (how === 'resizes') await page.setViewportSize({ width: 740, height: 170 })
    else
      await page.evaluate(() => {
        // A keyboard that covers leaves the page at 360 and shrinks only the visual viewport. An
        // own property hides the browser's value, and the event is sent by hand because nothing
        // really changed size.
        Object.defineProperty(visualViewport, 'height', { value: 170 })
        visualViewport?.dispatchEvent(new Event('resize'))
      })
    // How much text lies below the visible part of the field. Near 0 means that it is scrolled to
    // its last line, where the person is typing, although it is kept under 80 pixels high.
    const below = () => composer.evaluate((it) => it.scrollHeight - it.clientHeight - it.scrollTop)
    await expect.poll(async () => [(await box(composer)).height < 80, (await below()) < 2]).toEqual([true, true])
    await composer.fill('d')
    const words = phone.bubble('The last words.')
    const places = async () => {
      const [above, field] = await Promise.all([words, composer].map(box))
      const room = await box(page.locator('#log'))
      // In order: the message is not cut off at the top of the log, it ends above the field, and
      // the field ends within the 170 pixels that the keyboard leaves.
      return [above.top >= room.top, above.bottom <= field.top, field.bottom <= 170]
    }
    await expect.poll(places).toEqual([true, true, true])
    await page.locator('#compose-plus').tap()
    expect(await page.getAttribute('#compose-plus', 'aria-expanded')).toBe('true')
    await page.keyboard.press('Escape')
    // The focus goes back to the field first, so that the switch to voice is tapped in the same
    // cramped state as the menu before it.
    await composer.focus()
    await page.locator('#vtoggle').tap()
    await composer.waitFor({ state: 'hidden' })
  },
)
