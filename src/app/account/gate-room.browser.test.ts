/*
 * Drives the sign-in gate through its own controls: a bare gate element is put into the document,
 * wireAuth runs once on it, and the tests submit, click and press keys. They then read back the
 * current view and the text on the page. View, form and pending verification live in modules
 * shared by the tests, so each test starts by dropping the pending verification and closing the
 * gate.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { rememberAccount } from '@/net/account-store'
import { authView, closeAuthGate, openAuthGate } from '@/ui/auth-gate'
import { authViews } from '@/ui/auth-views'
import { byId, h } from '@/ui/dom'
import { wireAuth } from './gate-room'
import { enforceLoginGate } from './login-gate'
import { doAuthSubmit } from './sign-in'
import { deps, renderAccount, setAccountDeps, setPendingVerify } from './state'
import { gateBack, nativeFillEmail, nativeFillId } from './switcher'
import { openVerify } from './verify'

beforeAll(() => {
  // fetchGate hides authReload when the room has loaded, and messages are read from authMsg, so
  // both must exist beforehand.
  document.body.append(h('div', { id: 'authgate' }, h('button', { id: 'authReload' }), h('p', { id: 'authMsg' })))
  setAccountDeps({ ...deps, NCI: { formFills: () => false } })
  wireAuth()
})

beforeEach(() => {
  setPendingVerify(null)
  closeAuthGate()
})

test('only the reply to the latest submission is used', async () => {
  const answers: ((reply: Response) => void)[] = []
  // Each request stays open until its resolver is called, which lets the test choose when each
  // submission is answered.
  vi.stubGlobal('fetch', () => new Promise((answer) => answers.push(answer)))
  const { main } = authViews()
  openAuthGate()
  main.email.value = 'ann@x.org'
  const [first, second] = [doAuthSubmit(), doAuthSubmit()]
  answers[0]?.(Response.json({ ok: true, verifyOnly: true, token: 'first' }))
  await first
  // The first reply carries a token, yet view, message and button still belong to the second
  // submission, which is under way.
  expect([authView, byId('authMsg').textContent, main.submit.disabled]).toEqual(['authMain', 'Working…', true])
  answers[1]?.(Response.json({ ok: false, error: 'verify_required', token: 'second' }, { status: 403 }))
  await second
  expect([authView, main.submit.disabled]).toEqual(['authVerify', false])
})

test('a screen that waits for its code is left only by the user, and takes its address with it', () => {
  openVerify('ann@x.org', false, { token: 'verify-only', email: 'ann@x.org' })
  enforceLoginGate()
  expect(authView).toBe('authVerify')
  byId('authVerifyOtherEmail').click()
  expect([authView, byId('authSubmit').textContent]).toEqual(['authMain', 'Sign up'])
  expect(byId('authgate').textContent).not.toContain('ann@x.org')
})

test('the shell’s own form is told of a new form, not of a redraw', async () => {
  openAuthGate()
  const first = nativeFillId()
  expect(gateBack()).toBe(false)
  // An exp of 1 is one second into 1970, so this session has long expired and picking its row
  // leads to the form.
  rememberAccount({ email: 'ann@x.org', token: `${btoa('{"uid":"ann","exp":1}')}.expired` })
  renderAccount()
  // Evaluated from left to right: the id is read before gateBack leaves the form, the view after
  // it.
  expect([nativeFillId(), gateBack(), authView]).toEqual([first, true, 'authPick'])
  const row = byId('authPickList').querySelector('button')
  await expect.poll(() => row?.ariaDisabled).toBeNull()
  row?.click()
  expect(nativeFillId()).not.toBe(first)
  expect(nativeFillEmail()).toBe('ann@x.org')
  expect(byId('authMsg').textContent).toBe('Enter the email ann@x.org and its password')
})

test('Escape leaves the form a step at a time', () => {
  rememberAccount({ email: 'ann@x.org', token: `${btoa('{"uid":"ann"}')}.signed` })
  openAuthGate('authReset')
  const views = Array.from({ length: 3 }, () => {
    document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))
    return authView
  })
  // From the reset form to the main one, then to the list of remembered accounts, where a further
  // Escape changes nothing.
  expect(views).toEqual(['authMain', 'authPick', 'authPick'])
})
