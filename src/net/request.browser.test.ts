import { beforeEach, expect, test, vi } from 'vitest'
import { t } from '@/i18n'
import { SITE_HOST } from '@/i18n/src/deployment'
import { authPost, authPostAs } from './auth-api'
import { authErr } from './auth-err'
import { saveBackend } from './backend'
import { makeGmailApi } from './gmail-api'
import { histPage, histSearch } from './hist-api'
import { projectDetail } from './projects-api'

let requests: Request[] = []

beforeEach(() => {
  requests = []
  saveBackend({ mode: 'cloud', token: 'mine' })
})

function serve(answer: (request: Request) => Response | Promise<Response>): void {
  vi.stubGlobal('fetch', async (url: string, options: RequestInit) => {
    const request = new Request(url, options)
    requests.push(request)
    return answer(request)
  })
}

test('account calls resolve with any reply, and carry only the token they were asked to', async () => {
  serve(() => new Response('<h1>Oops</h1>', { status: 500 }))
  expect(await authPost('/auth/me', {}, true)).toEqual({ status: 500, j: {} })
  await authPost('/auth/login')
  await authPostAs('/auth/me', {}, '')
  await authPostAs('/auth/me', {}, 'other')
  expect(requests.map(({ headers }) => headers.get('authorization'))).toEqual([
    'Bearer mine',
    null,
    null,
    'Bearer other',
  ])
})

test('a request that hangs is given up', async () => {
  vi.useFakeTimers()
  serve(({ signal }) => new Promise((_, reject) => signal.addEventListener('abort', reject)))
  const outcomes = Promise.allSettled([authPost('/auth/me'), histPage({ brain: 'assistant' })])
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await outcomes).toMatchObject([{ status: 'rejected' }, { value: { ok: false, status: -2, reason: 'net' } }])
})

test.each([
  ['code_expired', {}, 'auth.err.code_expired'],
  ['code_expired', { emailSent: false }, 'auth.err.code_expired_resend'],
  ['bad_code', { emailSent: false }, 'auth.err.bad_code'],
  ['constructor', {}, 'auth.err.generic'],
] as const)('the error %s with %j', (code, body, key) => {
  expect(authErr(code, body)).toBe(t(key))
})

test.each([
  [200, { ok: true, result: { a: 1 } }, { ok: true, result: { a: 1 } }],
  [200, { ok: true }, { ok: false, reason: 'http_200' }],
  [503, { reason: 'draining' }, { ok: false, reason: 'draining' }],
  [400, { error: 'x'.repeat(99), reason: 'y' }, { ok: false, reason: 'x'.repeat(60) }],
])('a history reply of %i with %j', async (status, body, result) => {
  serve(() => Response.json(body, { status }))
  expect(await histPage({ brain: 'assistant' })).toEqual({ status, ...result })
})

test("one account's page never reaches the next, and nobody's is not asked for", async () => {
  serve(() => {
    saveBackend({ mode: 'cloud', token: '' })
    return Response.json({ ok: true, result: {} })
  })
  expect(await histPage({ brain: 'assistant' })).toEqual({ ok: false, status: 0, reason: 'account_changed' })
  expect(await histPage({ brain: 'assistant' })).toEqual({ ok: false, status: 401, reason: 'signed_out' })
  expect(requests).toHaveLength(1)
})

test('addresses are encoded, and empty values left out', async () => {
  serve(() => Response.json({}))
  await histSearch({ brain: 'agent:a', q: 'c++ & \ud83d', beforeSeq: 0, beforeTs: null, limit: '' })
  await projectDetail('/code/site')
  expect(requests.map(({ url }) => url.replace(location.origin, ''))).toEqual([
    '/me/history/search?brain=agent%3Aa&q=c%2B%2B%20%26%20%EF%BF%BD&beforeSeq=0',
    '/me/projects/%2Fcode%2Fsite',
  ])
})

test.each([
  [`https://${SITE_HOST}/gmail/connect/start?s=1`, true],
  [`https://${SITE_HOST}.evil.test/gmail/connect/start?s=1`, false],
])('connecting the mail link opens %s: %s', async (openUrl, ok) => {
  serve(() => Response.json({ ok: true, openUrl }))
  const openOAuthUrl = vi.fn()
  expect(await makeGmailApi({ openOAuthUrl }).gmailConnect()).toMatchObject({ ok })
  expect(openOAuthUrl.mock.calls).toEqual(ok ? [[openUrl]] : [])
})
