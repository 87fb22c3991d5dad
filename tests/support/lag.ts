/**
 * A line that takes its time, for finding races: `LAG=150 npx vitest --project journeys`. A journey that looks before
 * it has waited passes on loopback nearly always, and fails here nearly always.
 */

import { once } from 'node:events'
import { connect, createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/** Gives another address for the server at `url`, where everything arrives in order, but up to `mostMs` late. */
export async function lagging(url: string, mostMs: number): Promise<string> {
  const address = new URL(url)
  const port = Number(address.port)
  const relay = createServer({ noDelay: true }, (near) => {
    const far = connect({ host: address.hostname, port, noDelay: true })
    carry(near, far, mostMs)
    carry(far, near, mostMs)
  })
  await once(relay.listen(0, address.hostname).unref(), 'listening')
  const listening = relay.address()
  if (listening && typeof listening === 'object') address.port = String(listening.port)
  return address.origin
}

function carry(from: Socket, to: Socket, mostMs: number): void {
  let earlier: Promise<unknown> = Promise.resolve()
  const later = (step: () => void) => {
    earlier = Promise.all([earlier, sleep(Math.random() * mostMs)]).then(step)
  }
  from.on('data', (bytes) => later(() => to.write(bytes)))
  from.on('close', () => later(() => to.end()))
  // A cut line is one of the things that journeys do on purpose; the close follows.
  from.on('error', () => {})
}
