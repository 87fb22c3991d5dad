/** Starts Firefox and speaks Marionette to it: the commands of a WebDriver, over a socket of the browser's own. */

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { connect, type Socket } from 'node:net'
import { join } from 'node:path'
import { asList, asRecord, parseJson } from '@/util/read'
import { findFirefox } from '../../tools/other-engines.js'
import { expect } from './journey'
import type { Command } from './other-engines'

const SETTINGS = {
  'marionette.port': 0,
  // Without a sound card an audio context would stay suspended.
  'media.cubeb.force_mock_context': true,
}

export async function startFirefox(home: string, started: ChildProcess[]): Promise<Command> {
  const settings = Object.entries(SETTINGS).map(([name, value]) => `user_pref("${name}", ${value});`)
  await writeFile(join(home, 'user.js'), settings.join('\n'))
  const env = { PATH: process.env.PATH, HOME: home, LANG: 'en_US.UTF-8' }
  const args = ['--headless', '--marionette', '--no-remote', '--profile', home]
  started.push(spawn(findFirefox() ?? '', args, { detached: true, stdio: 'ignore', env }))

  const port = () => readFile(join(home, 'MarionetteActivePort'), 'utf8').then(Number, () => 0)
  await expect.poll(port).toBeGreaterThan(0)
  const socket = connect(await port(), '127.0.0.1')
  await once(socket, 'data')
  const ask = speakTo(socket)
  await ask('WebDriver:NewSession', { timeouts: { script: 120_000 } })
  return async (name, body) => asRecord(await ask(`WebDriver:${name}`, body)).value
}

/** One command at a time. Each message is a list in JSON, behind its length and a colon. */
function speakTo(socket: Socket): (name: string, body: object) => Promise<unknown> {
  return async (name, body) => {
    const request = JSON.stringify([0, 1, `${name}`, body])
    socket.write(`${Buffer.byteLength(request)}:${request}`)
    let reply = Buffer.alloc(0)
    const isWhole = () => reply.includes(':') && reply.length > reply.indexOf(':') + Number.parseInt(String(reply), 10)
    while (!isWhole()) reply = Buffer.concat([reply, ...(await once(socket, 'data'))])
    const [, , error, result] = asList(parseJson(reply.subarray(reply.indexOf(':') + 1).toString()))
    if (error) throw new Error(`${name}: ${JSON.stringify(error)}`)
    return result
  }
}
