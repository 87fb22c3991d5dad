import { beforeEach, expect, test, vi } from 'vitest'
import { asRecord, parseJson } from '@/util/read'
import { showError } from './error-bar'
import { scrub } from './scrub'
import { watchPage } from './watch'

let beacons: Blob[] = []
const sent = () => Promise.all(beacons.map(async (body) => asRecord(parseJson(await body.text()))))
const reasons = async () => (await sent()).map(({ reason }) => String(reason).replace(/ \| ua=.*/, ''))

beforeEach(() => {
  vi.useFakeTimers()
  beacons = []
  vi.spyOn(navigator, 'sendBeacon').mockImplementation((_, body) => body instanceof Blob && beacons.push(body) > 0)
})

test.each([
  ['failed at HTTPS://host.test/a?b=c now', 'failed at [url] now'],
  ['GET /ws?t=secret&work=1', 'GET /wst=[x]&work=1'],
  ['at /#auth_token=secret', 'at /auth_token=[x]'],
  ['bad eyJ1aWQiOiJ1MSJ9.c2ln token', 'bad [jwt] token'],
])('"%s" is scrubbed', (text, clean) => {
  expect(scrub(text)).toBe(clean)
})

// The limits count per page, so the tests below share one budget of eight reports.

test('a start that never happens is reported, also when the last stall lies in the future', async () => {
  localStorage.setItem('ew_crash_bootat', String(Date.now() + 3_600_000))
  localStorage.setItem('ew_last_appver', 'v7')
  watchPage()
  vi.advanceTimersByTime(40_000)
  expect(await sent()).toEqual([
    {
      version: 'v7~last',
      platform: 'mobile-web',
      deviceId: localStorage.getItem('ew_ota_devid'),
      reason: expect.stringMatching(/^boot_stall \| app shell not booted \| rs=\w+ cap=0 ota=0 swc=0 errs=0 \| ua=/),
    },
  ])
})

test('a rollback is reported once', async () => {
  localStorage.setItem('ew_rollback_event', JSON.stringify({ from: 'v8', to: 'v7', at: 5, reason: 'stall' }))
  watchPage()
  vi.advanceTimersByTime(4000)
  expect(await reasons()).toEqual(['web_rollback | rolled back v8 -> v7 (stall) | prevApp=?'])
  expect(localStorage.getItem('ew_rollback_reported_at')).toBe('5')
})

test('an error is shown and sent without its secrets, and only once', async () => {
  watchPage()
  const error = { message: 'no /ws?t=secret', filename: 'https://host.test/a/b.js?token=secret', lineno: 1, colno: 2 }
  for (const _ of [1, 2]) dispatchEvent(new ErrorEvent('error', error))
  expect(await reasons()).toEqual(['window_error | no /wst=[x] @ b.js:1:2'])
  expect(document.getElementById('errbar')?.textContent).toMatch(/no \/wst=\[x\]\n@ b.js:1:2$/)
})

test('an error from before there is a body moves into it, for that says whether errors are shown', () => {
  const { body } = document
  body.replaceChildren()
  body.remove()
  showError('Too early')
  document.documentElement.append(body)
  document.dispatchEvent(new Event('DOMContentLoaded'))
  expect(body.querySelector('#errbar')?.textContent).toContain('Too early')
})

test('past the hourly limit a report is kept but not sent; past eight it is not even kept', async () => {
  watchPage()
  localStorage.setItem('ew_crash_rl', JSON.stringify({ h: Math.floor(Date.now() / 3_600_000), n: 39 }))
  for (let n = 0; n < 10; n++) window.ewCrashReport?.('flood', { message: n })
  expect(await reasons()).toEqual(['flood | 0'])
  expect(window.__clientErrs).toHaveLength(8)
})
