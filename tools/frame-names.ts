/** Writes `FRAME.PONG` as "pong" into the built app, which then need not load the names of all frames it never uses. */

import type { Plugin } from 'vite'
import { FRAME } from '../src/wire/frames.ts'

const NAMES = new Map<string, string>(Object.entries(FRAME))
const USE = /(?<![\w.$])FRAME\.(\w+)/g

export function frameNames(): Plugin {
  return {
    name: 'frame-names',
    apply: 'build',
    // After the types are stripped: `typeof FRAME.PONG` is no expression.
    enforce: 'post',
    applyToEnvironment: ({ name }) => name === 'client',
    transform(code, id) {
      if (!id.endsWith('.ts')) return
      return code.replace(USE, (use, key: string) => JSON.stringify(NAMES.get(key)) ?? use)
    },
  }
}
