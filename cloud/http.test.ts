import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { get } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished } from 'vitest'
import { APPVER } from '@/app-version'
import { asRecord } from '@/util/read'
import { dial, request, test } from '../tests/support/plain-client'
import { createDemo } from './demo'
import { listen } from './host'
import { createCloud } from './server'

const ANN = { email: 'ann@uvra.test', password: 'long enough' }

/** Sends path and headers as they stand, which `fetch` would not. */
function statusOf(url: string, path: string, headers = {}): Promise<number | undefined> {
  return new Promise((done) => get(url, { path, headers }, (response) => done(response.resume().statusCode)))
}

test.for([
  ['/auth/signup', { ...ANN, email: 'ann' }, 400, 'bad_email'],
  ['/auth/signup', { ...ANN, password: 'short' }, 400, 'weak_password'],
  ['/auth/signup', { ...ANN, email: ' ME@uvra.test' }, 409, 'email_taken'],
  ['/auth/login', { ...ANN, email: 'me@uvra.test' }, 401, 'bad_credentials'],
  ['/auth/login', { email: '', password: '' }, 401, 'bad_credentials'],
  ['/auth/reset', { password: ANN.password }, 400, 'bad_token'],
  ['/auth/me', {}, 401, 'unauthorized'],
] as const)('%s refuses %j', async ([path, body, status, error], { cloud }) => {
  await request(cloud, '/auth/anon', {})
  expect(await request(cloud, path, body)).toEqual({ ok: false, status, error })
})

test('a code runs out by time and by wrong tries, and a new one is sent', async ({ cloud }) => {
  const { token } = await request(cloud, '/auth/signup', ANN)
  const tryCode = (code: unknown) => request(cloud, '/auth/verify', { code }, token)
  expect(await request(cloud, '/auth/resend-code', {}, token)).toMatchObject({ status: 429 })

  for (let i = 0; i < 4; i++) expect(await tryCode('0')).toMatchObject({ error: 'bad_code' })
  expect(await tryCode('0')).toMatchObject({ error: 'code_too_many', emailSent: true })
  await cloud.skip(16 * 60_000)
  expect(await tryCode(cloud.mail[1]?.code)).toMatchObject({ error: 'code_expired', emailSent: true })
  expect(await tryCode(cloud.mail[2]?.code)).toEqual({ ok: true, status: 200, verified: true })
  expect(await request(cloud, '/auth/me', {}, token)).toMatchObject({
    email: ANN.email,
    verified: true,
    anonymous: false,
  })
})

test('a verify-only token opens nothing but the way to a full one', async ({ cloud }) => {
  cloud.account({ ...ANN, verified: false })
  cloud.faults.token({ verifyOnly: true })
  expect(await request(cloud, '/auth/login', ANN)).toMatchObject({ status: 403, error: 'verify_required' })
  const { token, verifyOnly } = await request(cloud, '/auth/login', { ...ANN, clientCaps: ['verify_only'] })
  expect(verifyOnly).toBe(true)
  expect(await (await dial(cloud, { t: String(token) })).closed).toBe('1008 verify_required')
  expect(await request(cloud, '/me/history', undefined, token)).toMatchObject({ status: 401 })

  const full = await request(cloud, '/auth/verify', { code: cloud.mail.at(-1)?.code }, token)
  expect(await request(cloud, '/me/history', undefined, full.token)).toMatchObject({ status: 200 })
  expect(await request(cloud, '/auth/verify', { code: '000000' }, token)).toMatchObject({ error: 'bad_code' })
})

test('a reset link works once, and signs everybody else out', async ({ cloud, client }) => {
  const old = cloud.token()
  for (const email of ['nobody@uvra.test', cloud.me.email]) {
    expect(await request(cloud, '/auth/request-reset', { email })).toEqual({ ok: true, status: 200 })
  }
  const reset = { token: new URL(cloud.mail[0]?.link ?? '').searchParams.get('t'), password: 'a new one!' }
  const { token } = await request(cloud, '/auth/reset', reset)

  expect(await client.closed).toBe('1008 auth')
  expect(await request(cloud, '/auth/me', {}, old)).toMatchObject({ status: 401 })
  expect(await request(cloud, '/auth/me', {}, token)).toMatchObject({ status: 200 })
  expect(await request(cloud, '/auth/reset', reset)).toMatchObject({ error: 'bad_token' })
  expect(await request(cloud, '/auth/login', { email: cloud.me.email, password: reset.password })).toMatchObject({
    ok: true,
  })
})

test('removing a computer, and then the account', async ({ cloud, client }) => {
  const token = cloud.token()
  const revoke = () => request(cloud, '/auth/revoke-computer', { computerId: 'office' }, token)
  expect(await revoke()).toMatchObject({ kicked: 1 })
  expect(await client.take('dashboard')).toMatchObject([{ computers: [{ name: 'Studio' }] }])
  expect(await revoke()).toMatchObject({ status: 404 })

  expect(await request(cloud, '/auth/delete', {}, token)).toMatchObject({ status: 400 })
  expect(await request(cloud, '/auth/delete', { confirm: true }, token)).toEqual({ ok: true, status: 200 })
  await cloud.skip(100)
  expect(await client.closed).toBe('1008 account_deleted')
  expect(await request(cloud, '/auth/delete', { confirm: true }, token)).toMatchObject({ alreadyDeleted: true })
})

test('the Google return stays on this origin', async ({ cloud }) => {
  const go = (path: string) =>
    fetch(`${cloud.url}/auth/google?redirect=${encodeURIComponent(path)}`, { redirect: 'manual' })
  expect((await go('/login.html?next=%2F')).headers.get('location')).toMatch(/^\/login\.html\?next=%2F#auth_token=\S+$/)
  for (const path of ['', 'login.html', '//x.test', '/\\x.test', '/\t/x.test', '/.//x.test', 'https://x.test']) {
    expect((await go(path)).status, path).toBe(400)
  }
})

test('history is paged, searched and deleted, thread by thread', async ({ cloud, client }) => {
  const entries = ['a', 'b', 'İ😀 **Tea** (hot)', 'd', 'tea (hot) again'].map((text) => cloud.say('assistant', text))
  cloud.say('agent:nova', 'tea (hot)')
  const ask = (query: string) => request(cloud, `/me/history${query}&brain=assistant`, undefined, cloud.token())
  const seqs = (...list: number[]) => list.map((seq) => ({ seq }))

  const first = asRecord((await ask('?limit=2&floor=5')).result)
  expect(first).toMatchObject({ entries: seqs(3, 4), hasMore: true, resetEpoch: 0 })
  expect((await ask(`?limit=2&floor=5&cursor=${first.olderCursor}`)).result).toMatchObject({
    entries: seqs(1, 2),
    hasMore: false,
  })
  const around = asRecord((await ask('?limit=3&around=3')).result)
  expect(around).toMatchObject({ entries: seqs(2, 3, 4), hasNewer: true })
  expect((await ask(`?limit=3&after=${around.newerCursor}`)).result).toMatchObject({
    entries: seqs(5),
    hasNewer: false,
  })
  expect(await ask('?cursor=x')).toMatchObject({ status: 400 })

  expect((await ask('/search?q=tea (&limit=1')).result).toMatchObject({ hits: seqs(5), hasMore: true })
  expect((await ask('/search?q=tea (&beforeSeq=5')).result).toMatchObject({ hits: [{ seq: 3, at: 4, len: 5 }] })

  const mark = { brain: 'assistant', seq: 1, ts: entries[0]?.ts }
  expect(await request(cloud, '/me/history/delete', { ...mark, ts: 1 }, cloud.token())).toMatchObject({ status: 404 })
  await request(cloud, '/me/history/delete', mark, cloud.token())
  expect(await client.take('history_removed')).toMatchObject([{ removed: [mark], resetEpoch: 0 }])
  expect(await (await dial(cloud)).take('history_removed')).toEqual([{ type: 'history_removed', removed: [mark] }])
})

test('the app is served packed and cached, to this machine only', async () => {
  const home = await mkdtemp(join(tmpdir(), 'uvra-files-'))
  await mkdir(join(home, 'dist/assets'), { recursive: true })
  await writeFile(join(home, 'dist/index.html'), 'token: __WS_TOKEN__')
  await writeFile(join(home, 'dist/assets/app-1234.js'), 'script')
  await writeFile(join(home, 'secret.txt'), 'secret')
  const { url, faults, close } = await createCloud({ appDir: join(home, 'dist') })
  onTestFinished(() => rm(home, { recursive: true }).then(close))

  for (const [accepted, used] of [
    ['gzip, br', 'br'],
    ['gzip, br;q=0', 'gzip'],
    ['identity', null],
  ] as const) {
    const script = await fetch(`${url}/assets/app-1234.js`, { headers: { 'accept-encoding': accepted } })
    expect([await script.text(), script.headers.get('content-encoding')]).toEqual(['script', used])
    expect(script.headers.get('cache-control')).toContain('immutable')
  }
  const page = await fetch(url)
  expect([await page.text(), page.headers.get('cache-control')]).toEqual(['token: __WS_TOKEN__', 'no-cache'])
  expect(await statusOf(url, '/', { 'if-none-match': page.headers.get('etag') })).toBe(304)
  faults.token({ inject: 'T' })
  expect(await (await fetch(url)).text()).toBe('token: T')

  for (const path of ['/../secret.txt', '/%2e%2e/secret.txt', '/..%2fsecret.txt', '//', '/assets']) {
    expect(await statusOf(url, path), path).toBe(404)
  }
  expect(await statusOf(url, '/', { host: 'localhost.x.test' })).toBe(403)
  const socket = { connection: 'upgrade', upgrade: 'websocket' }
  expect(await statusOf(url, '/ws', { ...socket, host: 'x.test' })).toBe(403)
  for (const origin of ['https://x.test', 'https://localhost.x.test', 'null'])
    expect(await statusOf(url, '/ws', { ...socket, origin }), origin).toBe(403)
})

test('a crash report is recorded, also from another port of this machine', async ({ cloud }) => {
  const from = (origin: string, method: string) =>
    fetch(`${cloud.url}/api/crash`, { method, headers: { origin }, body: '{"reason":"r"}' })
  const allowed = async (origin: string) => (await from(origin, 'OPTIONS')).headers.get('access-control-allow-origin')
  expect([await allowed('http://localhost:9'), await allowed('https://x.test')]).toEqual(['http://localhost:9', null])
  expect((await from('http://localhost:9', 'POST')).status).toBe(204)
  expect(cloud.journal.of('crash')).toMatchObject([{ report: { reason: 'r' } }])
})

test('the release in force is the version that is served, and is never cached', async ({ cloud }) => {
  for (const path of ['/version.json', '/ota/latest.json']) {
    const answer = await fetch(cloud.url + path)
    expect([answer.headers.get('cache-control'), await answer.json()]).toMatchObject(['no-store', { app: APPVER }])
  }
})

test("the demo account's token outlives the process", async () => {
  const first = await listen(
    createDemo(() => {}),
    0,
  )
  const { token } = await request(first, '/auth/login', { email: 'demo@uvra.test', password: 'demodemo' })
  first.close()
  const second = await listen(
    createDemo(() => {}),
    0,
  )
  onTestFinished(second.close)

  const [history] = await (await dial({ url: second.url, token: () => String(token) })).take('history')
  expect(asRecord(history?.resetEpochs).assistant).toBeCloseTo(Date.now() / 1000, -2)
})
