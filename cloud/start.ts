/** `npm start`: the built app and the demo service on one port, until Ctrl-C. It takes `--tls` and `--shell=`. */

import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { asRecord } from '@/util/read'
import { createDemo, SIGN_IN_HINT } from './demo'
import { listen } from './host'
import { shellScript } from './shell'

/** Long enough for the sockets' last word to leave. */
const LAST_WORD_MS = 200

/** Nothing here would draw the one or play the other. */
const NOT_SHOWN = ['NativeChatInteraction', 'AudioSession']

const options = { tls: { type: 'boolean' }, shell: { type: 'string' } } as const
const { tls, shell: platform } = parseArgs({ options, allowPositionals: true }).values
if (platform !== undefined && platform !== 'ios' && platform !== 'android') {
  console.error('There are two shells: --shell=ios and --shell=android')
  process.exit(2)
}

const port = Number(process.env.PORT ?? 3000)
const appDir = fileURLToPath(new URL(/* @vite-ignore */ '../dist', import.meta.url))

const service = createDemo(console.log, appDir)
if (platform) service.pageScript = shellScript({ platform, without: NOT_SHOWN })

const host = await listen(service, port, tls || Boolean(platform)).catch((error: unknown) => {
  if (asRecord(error).code !== 'EADDRINUSE') throw error
  console.error(`Port ${port} is taken. Choose another: PORT=${port + 1} npm start`)
  process.exit(1)
})

console.log(`\n  UVRA is running at ${host.url}\n\n  ${SIGN_IN_HINT}\n  Ctrl-C ends it.\n`)

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.once(signal, () => {
    host.close()
    setTimeout(() => process.exit(), LAST_WORD_MS)
  })
}
