import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { t } from '@/i18n'
import { setActiveBrain, uplinkBrain } from '@/net/active-brain'
import { UPLOAD_MAX_BYTES } from '@/util/upload-rules'
import { initAttach, openAttachmentPicker } from './attach-pickers'
import { initBubble } from './bubble'
import { h } from './dom'
import { endDoubleTaps } from './double-tap'
import { initNotify } from './notify'
import * as staged from './staged'

const [ta, attachPrev, compose, toast, error] = [h('textarea'), h('div'), h('div'), h('div'), h('div')] as const
const footer = document.body.appendChild(h('footer', null, attachPrev, compose))
const pickAttachments = vi.fn<() => Promise<unknown>>()
const nothing = () => {}

endDoubleTaps()
initBubble(document.body.appendChild(h('div')))
initNotify(toast, error)
staged.initStaged({
  ta,
  attachPrev,
  compose,
  onTrayChange: nothing,
  isGated: () => false,
  ensureSession: nothing,
  noteLive: nothing,
  pushHist: nothing,
})
initAttach({ ta, compose, attachBtn: h('button'), fileInput: h('input'), pickAttachments })

beforeEach(() => {
  staged.clearStaged()
  setActiveBrain('assistant')
  toast.textContent = error.textContent = ''
})

const names = () => Array.from(attachPrev.querySelectorAll('.attachcell'), ({ ariaLabel }) => ariaLabel).join('')

function stage(letters: string, type = 'video/none', size = 1): void {
  const fileOf = (name: string) => Object.defineProperty(new File(['x'], name, { type }), 'size', { value: size })
  for (const name of letters) staged.stageFor(uplinkBrain(), [fileOf(name)])
}

test('a spoken message takes what fits, and tells of a file that does not only once', () => {
  stage('B', '', UPLOAD_MAX_BYTES + 1)
  staged.markStagedRiding(true)
  expect(attachPrev.matches('.riding')).toBe(false)
  stage('a', '', UPLOAD_MAX_BYTES)
  staged.markStagedRiding(true)
  expect(attachPrev.matches('.riding')).toBe(true)

  expect(staged.takeStagedForVoice('agent:other')).toBeUndefined()
  expect(staged.takeStagedForVoice('assistant')).toMatchObject({ items: [{ file: { name: 'a' } }], big: 1 })
  expect([names(), attachPrev.matches('.riding')]).toEqual(['B', false])
  expect(staged.takeStagedForVoice('assistant')).toBeUndefined()
  expect([staged.markTrayStayedOnce(), staged.markTrayStayedOnce()]).toEqual([true, false])
})

test('what is put back goes to the front of its own tray, and never to the next person', () => {
  stage('ab', '')
  stage('V')
  const { items = [], identity = 0 } = staged.takeStagedForVoice('assistant') ?? {}
  stage('W')
  stage('1234', '')
  setActiveBrain('agent:other')
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  expect([staged.restoreStaged(items, 'assistant', identity), names(), staged.hasStaged()]).toEqual([3, '', false])
  expect(revoke).toHaveBeenCalledTimes(2)
  setActiveBrain('assistant')
  staged.renderStaged()
  expect(names()).toBe('abV123')

  staged.clearStaged()
  expect([staged.restoreStaged(items, 'assistant', identity), names(), compose.className]).toEqual([0, '', ''])
})

test('source code that comes as a film is none', () => {
  const file = (name: string) => new File(['x'], name, { type: 'video/mp2t' })
  staged.stageFor('assistant', [file('a.ts'), file('b.mts'), file('film.mpeg'), file('other.mpeg')])
  expect(staged.trayOf().map(({ file }) => [file.name, file.type])).toEqual([
    ['a.ts', 'text/plain'],
    ['b.mts', 'text/plain'],
    ['film.mpeg', 'video/mp2t'],
  ])
})

test('a photo has something to show while its small copy is made', () => {
  stage('a', 'image/jpeg', 2_000_000)
  expect(attachPrev.querySelector('img')?.src).toMatch(/^data:image/)
})

test('a redraw leaves the focus on the key that is about to be pressed', () => {
  stage('ab')
  const remove = attachPrev.querySelector('button')
  remove?.focus()
  staged.renderStaged()
  expect(document.activeElement).toBe(remove)
})

test('a double tap removes one file, not also the next, which has moved into its place', async () => {
  stage('aaab', '')
  const remove = () => attachPrev.querySelector('button') ?? document.body
  await userEvent.dblClick(remove())
  expect(names()).toBe('aab')
  await userEvent.click(remove())
  expect(names()).toBe('ab')
})

test("the strip floats over a shell's own bar, and returns when that does not come", () => {
  document.documentElement.dataset.nativeShell = '1'
  stage('a')
  expect(attachPrev.matches('body > .attachprev-native')).toBe(true)
  delete document.documentElement.dataset.nativeShell
  staged.renderStaged()
  expect([footer.firstChild === attachPrev, attachPrev.className]).toEqual([true, ''])
})

test('a pasted picture is staged, pasted words are left to the field', () => {
  const paste = (fill: (items: DataTransferItemList) => unknown) => {
    const clipboardData = new DataTransfer()
    fill(clipboardData.items)
    return ta.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  }
  const picture = new File(['x'], 'p', { type: 'image/png' })
  expect(paste((items) => items.add('words', 'text/plain'))).toBe(true)
  const cell = (items: DataTransferItemList) => {
    items.add('https://example.com', 'text/plain')
    items.add('<table><tr><td>https://example.com</td></tr></table>', 'text/html')
    items.add(picture)
  }
  expect(paste(cell)).toBe(true)
  expect(paste((items) => items.add(picture))).toBe(false)
  expect(names()).toBe('p')
  expect(paste((items) => items.add(`A contract.\n${'word '.repeat(2000)}`, 'text/plain'))).toBe(false)
  expect([names(), toast.textContent]).toEqual(['pA contract.txt', t('attach.long_text')])
})

const item = (name: string, dataBase64 = 'eA==') => ({ name, dataBase64 })

test.each([
  ['eight files', { attachments: [...'abcdefgh'].map((name) => item(name)) }, 'abcdef', 'attach.limit', ''],
  ['one without bytes', { attachments: [item('a', ''), null, item('')] }, 'attachment', 'attach.too_big', ''],
  ['one that the shell refused', { attachments: [item('a')], tooLarge: 1 }, 'a', 'attach.too_big', ''],
  [
    'one that does not decode',
    { attachments: [item('a', '*'), item('b')] },
    'b',
    'attach.staged',
    'attach.upload_fail',
  ],
  ['a refusal for size', new Error('Over 25 mb'), '', '', 'attach.too_big'],
  ['any other refusal', new Error('busy'), '', '', 'attach.upload_fail'],
] as const)("the shell's picker answers with %s", async (_, answer, left, toasted, inRed) => {
  pickAttachments.mockImplementation(() => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)))
  openAttachmentPicker()
  const texts = [toasted, inRed].map((key) => key && t(key, { mb: 25, n: 6 }))
  await expect.poll(() => [names(), toast.textContent, error.textContent]).toEqual([left, ...texts])
})
