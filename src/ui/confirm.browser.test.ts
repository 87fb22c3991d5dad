/*
 * Opens confirm and prompt sheets in a real browser, leaves them by click, key or mask, and checks
 * which callback ran, how many sheets stand and where the focus went. The tests share one page and
 * the one slot of the sheets, so each begins with none open and the hook after it clears up. Focus
 * is part of the setup: what an opener or a sheet holds decides where the next key lands.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '../app.css'
import { uiConfirm, uiPrompt } from './confirm'
import { standAboveDialogs } from './dialog'
import { h } from './dom'
import { closeAllSheets } from './sheet'

document.documentElement.dir = 'ltr'
const key = (name: string) => page.getByRole('button', { name })
const sheets = () => document.querySelectorAll('.cdpick')

afterEach(() => {
  closeAllSheets()
  document.body.replaceChildren()
})

// accept() only marks the answer and closes; onOk runs from the sheet's onClose. A single heading
// proves that the first sheet went and the second stayed. Its tags come back as letters, so a
// title is set as text: parsed as HTML, it would read "Really & truly?".
test('OK runs when the sheet is gone, so it can open the next one', async () => {
  const onDismiss = vi.fn()
  const onOk = () => uiConfirm({ title: '<b>Really</b> & truly?', okLabel: 'Yes' })
  uiConfirm({ title: 'Delete?', okLabel: 'Delete', onOk, onDismiss })
  await key('Delete').click()
  expect([...sheets()].map((sheet) => sheet.querySelector('.cdphead')?.textContent)).toEqual(['<b>Really</b> & truly?'])
  expect(onDismiss).not.toHaveBeenCalled()
})

// Each way out closes the sheet while `accepted` is still false, which picks onDismiss over onOk.
test.each([
  ['Cancel', () => key('Cancel').click()],
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['the mask', () => document.querySelector<HTMLElement>('.cdpmask')?.click()],
])('%s closes without OK and gives the focus back', async (_, leave) => {
  const opener = document.body.appendChild(h('button', null, 'open'))
  opener.focus()
  const onOk = vi.fn()
  uiConfirm({ title: 'Delete?', okLabel: 'Delete', onOk })
  await leave()
  expect(sheets()).toHaveLength(0)
  expect(onOk).not.toHaveBeenCalled()
  expect(document.activeElement).toBe(opener)
})

test('Enter answers a question only on one of its keys', async () => {
  const onOk = vi.fn()
  const opener = h('button', { onclick: () => uiConfirm({ title: 'Delete?', okLabel: 'Delete', onOk }) }, 'open')
  document.body.append(opener)
  opener.focus()
  // The first Enter presses the opener. The other two meet a sheet on which no key has the focus
  // yet, so it stays, unanswered.
  await userEvent.keyboard('{Enter}{Enter}{Enter}')
  expect([sheets().length, onOk.mock.calls.length]).toEqual([1, 0])
  // One Tab reaches Cancel, which closes without OK and returns the focus to the opener. The next
  // Enter therefore opens the sheet again, and two Tabs reach Delete.
  await userEvent.keyboard('{Tab}{Enter}')
  expect([sheets().length, onOk.mock.calls.length]).toEqual([0, 0])
  await userEvent.keyboard('{Enter}{Tab}{Tab}{Enter}')
  expect([sheets().length, onOk.mock.calls.length]).toEqual([0, 1])
})

test('Tab goes round inside the sheet', async () => {
  document.body.append(h('button', null, 'behind'))
  uiConfirm({ title: 'Delete?', okLabel: 'Delete' })
  const stops = []
  // `true` is Shift+Tab: from Cancel, the first stop, it wraps back to Delete.
  for (const shift of [false, false, false, true]) {
    await userEvent.tab({ shift })
    stops.push(document.activeElement?.textContent)
  }
  expect(stops).toEqual(['Cancel', 'Delete', 'Cancel', 'Delete'])
})

// A bar in front joins the round after the sheet's own keys, so Shift+Tab from Cancel lands on
// Allow. With z-index -1 the bar is skipped and the round is Cancel and Delete alone.
test.each([
  ['in front of the sheet', 61, ['Cancel', 'Delete', 'Deny', 'Allow', 'Cancel', 'Allow']],
  ['behind the sheet', -1, ['Cancel', 'Delete', 'Cancel', 'Delete', 'Cancel', 'Delete']],
])('Tab from a sheet, with a question %s', async (_, zIndex, expected) => {
  const bar = h('div', null, h('button', null, 'Deny'), h('button', null, 'Allow'))
  Object.assign(bar.style, { position: 'fixed', inset: '0 0 auto', zIndex })
  document.body.append(bar)
  standAboveDialogs(bar)
  uiConfirm({ title: 'Delete?', okLabel: 'Delete' })
  const stops = []
  for (const shift of [false, false, false, false, false, true]) {
    await userEvent.tab({ shift })
    stops.push(document.activeElement?.textContent)
  }
  expect(stops).toEqual(expected)
})

// The prompt selects its old value, so the first key replaces all of "Old" and one Backspace
// leaves the empty text. That is an answer, unlike the null of Escape, and spaces are not trimmed.
test.each([
  [' Ada {Enter}', ' Ada '],
  ['{Backspace}{Enter}', ''],
  ['{Escape}', null],
])('typing "%s" over the old name answers %j', async (keys, answer) => {
  const asked = uiPrompt({ title: 'Name', okLabel: 'Save', value: 'Old' })
  await userEvent.keyboard(keys)
  expect(await asked).toBe(answer)
})

test.each([{ isComposing: true }, { keyCode: 229 }])('Enter of an input method (%o) confirms nothing', (composing) => {
  void uiPrompt({ title: 'Name', okLabel: 'Save' })
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...composing }))
  expect(sheets()).toHaveLength(1)
})

// ask() closes the holder of the slot before it opens the new sheet, so the prompt's onDismiss
// resolves with null. Its closing must not take the focus from the confirm.
test('a prompt that loses the slot answers null and leaves its successor alone', async () => {
  const asked = uiPrompt({ title: 'Name', okLabel: 'Save' })
  uiConfirm({ title: 'Delete?', okLabel: 'Delete' })
  expect(await asked).toBeNull()
  await expect.element(page.getByRole('alertdialog', { name: 'Delete?' })).toHaveFocus()
  expect(sheets()).toHaveLength(1)
})
