/** Starts WebKit behind its driver, on a screen of its own. */

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { asRecord, asText } from '@/util/read'
import { expect } from './journey'
import type { Command } from './other-engines'

/**
 * What follows the session's own address for each command. `{id}` is replaced by the element the
 * command names.
 */
const PATHS = {
  Navigate: '/url',
  Back: '/back',
  ExecuteScript: '/execute/sync',
  FindElement: '/element',
  ElementClick: '/element/{id}/click',
  ElementSendKeys: '/element/{id}/value',
  SetWindowRect: '/window/rect',
}

/**
 * The script limit is in milliseconds, so a script run in the page has two minutes before the
 * driver gives it up.
 */
const BROWSER = {
  'webkitgtk:browserOptions': { args: ['--automation'] },
  timeouts: { script: 120_000 },
}

export async function startWebKit(home: string, started: ChildProcess[]): Promise<Command> {
  // With `-displayfd 1` the server picks a free display itself and writes its number to its
  // standard output, so runs side by side don't compete for one.
  const screenArgs = '-displayfd 1 -screen 0 1400x1100x24 -nolisten tcp'.split(' ')
  const screen = spawn('Xvfb', screenArgs, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  // Handed over before anything is awaited, so that the caller's list holds the process even if a
  // later step throws.
  started.push(screen)
  const [display] = await once(screen.stdout, 'data')

  const port = await freePort()
  // The number comes with a line break, which `Number` ignores: "99\n" becomes ":99".
  const env = { PATH: process.env.PATH, HOME: home, DISPLAY: `:${Number(String(display))}`, LANG: 'en_US.UTF-8' }
  started.push(spawn('WebKitWebDriver', [`--port=${port}`], { detached: true, stdio: 'ignore', env }))

  async function ask(path: string, body?: object): Promise<unknown> {
    // Without a body `fetch` gets no options and sends a GET, as for the status.
    const request = body && { method: 'POST', body: JSON.stringify(body) }
    const response = await fetch(`http://127.0.0.1:${port}${path}`, request)
    const { value } = asRecord(await response.json())
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(value)}`)
    return value
  }

  // The driver needs a moment until it listens; a session can't be asked for before.
  await expect.poll(() => ask('/status')).toBeTruthy()
  const { sessionId } = asRecord(await ask('/session', { capabilities: { alwaysMatch: BROWSER } }))
  // The rest of the arguments is an object even when empty, so a command without any, such as
  // `Back`, still goes out as a POST with `{}`.
  return (name, { id = '', ...body }) => ask(`/session/${asText(sessionId)}${PATHS[name].replace('{id}', id)}`, body)
}

/** Below the ports that the system hands out by itself, or somebody else could get it before the driver does. */
async function freePort(): Promise<number> {
  // Gives 20000 to 29999.
  const port = 20_000 + Math.floor(Math.random() * 10_000)
  const server = createServer().listen(port, '127.0.0.1')
  // If the port is taken, the server emits an error, `once` rejects, and another number is drawn.
  const isFree = await once(server, 'listening').then(Boolean, () => false)
  // The port has to be released before the driver can take it. A server that never listened calls
  // back too, with an error, so this ends in either case.
  await new Promise((closed) => server.close(closed))
  return isFree ? port : freePort()
}
