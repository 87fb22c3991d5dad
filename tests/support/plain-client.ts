/** For the tests of the service itself: a bare socket and bare requests, with no app in between. */

import { once } from 'node:events'
import { test as base } from 'vitest'
import { WebSocket } from 'ws'
import { asRecord, parseJson } from '@/util/read'
import { DEVICE_COOKIE } from '../../cloud/faults/tap'
import { type Cloud, createCloud } from '../../cloud/server'
import type { Fields } from '../../cloud/service'

export type Client = Awaited<ReturnType<typeof dial>>

export const test = base.extend<{ cloud: Cloud; client: Client }>({
  async cloud({}, use) {
    const cloud = await createCloud()
    cloud.freeze()
    await use(cloud)
    cloud.close()
  },
  client: async ({ cloud }, use) => use(await connect(cloud, { rsid: 'one', work: '1' })),
})

/** Connected, with the frames of the greeting already taken. */
export async function connect(cloud: Cloud, query: Record<string, string> = {}): Promise<Client> {
  const client = await dial(cloud, query)
  await client.take()
  return client
}

/** Its name, for the faults, is its `rsid`. */
export async function dial(cloud: Pick<Cloud, 'url' | 'token'>, query: Record<string, string> = {}) {
  const name = query.rsid ?? ''
  const address = `${cloud.url}/ws?${new URLSearchParams({ t: query.t ?? cloud.token(), ...query })}`
  const socket = new WebSocket(address, { headers: { cookie: `${DEVICE_COOKIE}=${name}` } })
  const inbox: Fields[] = []
  socket.on('message', (data) => inbox.push(asRecord(parseJson(String(data)))))
  const closed = once(socket, 'close').then(([code, reason]) => `${code} ${reason}`.trim())
  await once(socket, 'open')

  const send = (frame: Fields) => socket.send(JSON.stringify(frame))

  /** Waits until both sides have read all that the other has sent. The protocol's own ping passes no fault. */
  async function settle(): Promise<void> {
    socket.ping()
    await once(socket, 'pong')
  }

  return {
    name,
    socket,
    /** Code and reason. */
    closed,
    send,
    settle,
    /** A typed line whose id is its text. */
    async type(text: string, brain = 'assistant'): Promise<void> {
      send({ type: 'text', text, brain, clientMessageId: text })
      await settle()
    },
    /** Empties the inbox, and gives the frames with one of these names; without names, all. */
    async take(...types: string[]): Promise<Fields[]> {
      await settle()
      return inbox.splice(0).filter(({ type }) => types.length === 0 || types.includes(String(type)))
    },
  }
}

export function typesOf(frames: Fields[]): unknown[] {
  return frames.map(({ type }) => type)
}

/** A POST when there is a body. Gives the answer's fields, and its `status`. */
export async function request({ url }: Pick<Cloud, 'url'>, path: string, body?: Fields, token: unknown = '') {
  const headers = { authorization: `Bearer ${token}` }
  const response = await fetch(url + path, { headers, ...(body && { method: 'POST', body: JSON.stringify(body) }) })
  const answer: Fields = { ...asRecord(parseJson(await response.text())), status: response.status }
  return answer
}
