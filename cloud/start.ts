/** `npm start`: the built app and the demo service on one port, until Ctrl-C. */

import { fileURLToPath } from 'node:url'
import { asRecord } from '@/util/read'
import { createDemo, SIGN_IN_HINT } from './demo'
import { listen } from './host'

/** Long enough for the sockets' last word to leave. */
const LAST_WORD_MS = 200

const port = Number(process.env.PORT ?? 3000)
const appDir = fileURLToPath(new URL(/* @vite-ignore */ '../dist', import.meta.url))

const host = await listen(createDemo(console.log, appDir), port).catch((error: unknown) => {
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
