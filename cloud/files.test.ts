import { expect } from 'vitest'
import { asRecord } from '@/util/read'
import { UPLOAD_MAX_BYTES } from '@/util/upload-rules'
import { test } from '../tests/support/plain-client'
import type { Cloud } from './server'

const bearer = (token: string) => ({ authorization: `Bearer ${token}` })

async function upload(cloud: Cloud, body: BodyInit, mime = 'text/plain', token = cloud.token()) {
  const query = new URLSearchParams({ name: '../a b.txt', mime })
  const response = await fetch(`${cloud.url}/upload?${query}`, { method: 'POST', headers: bearer(token), body })
  const { url, path } = asRecord(await response.json())
  return { status: response.status, path, url: `${cloud.url}${url}` }
}

test('an upload needs a token and has a limit', async ({ cloud }) => {
  expect(await upload(cloud, 'x', '', 'forged')).toMatchObject({ status: 401 })
  expect(await upload(cloud, new Uint8Array(UPLOAD_MAX_BYTES))).toMatchObject({ status: 200 })
  expect(await upload(cloud, new Uint8Array(UPLOAD_MAX_BYTES + 1))).toMatchObject({ status: 413 })
})

test('a file is read by its owner alone, whole or in part, and never as a page of ours', async ({ cloud }) => {
  const { url } = await upload(cloud, '0123456789', 'image/svg+xml')
  const read = async (headers: Record<string, string>) => {
    const response = await fetch(url, { headers })
    return response.ok ? `${response.status} ${await response.text()}` : response.status
  }
  const cookie = { cookie: `ew_media=${cloud.token()}` }
  const ranges = ['2-4', '7-', '-2', '10-'].map((range) => ({ ...cookie, range: `bytes=${range}` }))
  const answers = await Promise.all([cookie, {}, bearer(cloud.token(cloud.account())), ...ranges].map(read))
  expect(answers).toEqual(['200 0123456789', 401, 404, '206 234', '206 789', '206 89', 416])
  for (const mime of ['image/svg+xml', 'text/html', 'video/x+xml', 'multipart/x-mixed-replace']) {
    const { headers } = await fetch((await upload(cloud, 'x', mime)).url, { headers: cookie })
    expect(headers.get('content-security-policy')).toBe('sandbox')
  }

  cloud.faults.media({ cookie: false, empty: new URL(url).pathname })
  const mine = bearer(cloud.token())
  expect([await read(mine), await read(mine), await read(cookie)]).toEqual(['200 ', '200 0123456789', 401])
})

test('files become one entry each, the caption under the last; anything but an upload is refused', async ({
  cloud,
  client,
}) => {
  const [first, second] = [await upload(cloud, 'a', 'image/png'), await upload(cloud, 'b')]
  client.send({ type: 'user_file', files: [first, { path: second.url }].map(({ path }) => ({ path })) })
  expect(await client.take()).toMatchObject([{ type: 'error', where: 'user_file' }])

  const frame = { type: 'user_file', files: [{ path: first.path }, { path: second.path }], clientMessageId: 'm' }
  for (const _ of ['once', 'again']) client.send({ ...frame, caption: 'look' })
  await client.settle()
  await cloud.skip(1000)
  expect(await client.take('doing', 'history')).toMatchObject([
    { act: 'reading' },
    { entries: [{ kind: 'image', url: first.url }, { kind: 'file', url: second.url, text: 'look' }, { r: 'cc' }] },
  ])
})
