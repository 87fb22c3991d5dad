/** What a source file brings with it. Types and `import()` bring nothing. */

import { existsSync, readFileSync } from 'node:fs'
import { join, posix } from 'node:path'
import { fileURLToPath } from 'node:url'

export const SRC = fileURLToPath(new URL('../src/', import.meta.url))

const VALUE_IMPORT = /^(?:import|export) (?!type )(?:[^'=]*? from )?'((?:\.|@\/)[^']*)'/gm

/** Both are paths below `src`; those of the result have no ending. */
export function importsOf(file: string): string[] {
  return Array.from(readFileSync(join(SRC, file), 'utf8').matchAll(VALUE_IMPORT), ([, source = '']) =>
    source.startsWith('@/') ? source.slice(2) : posix.join(file, '..', source),
  )
}

/** The app's page, and all that its script loads before it starts. */
export function firstScreenFiles(): string[] {
  const files = new Set(['app.ts'])
  for (const file of files) {
    for (const path of importsOf(file)) if (existsSync(join(SRC, `${path}.ts`))) files.add(`${path}.ts`)
  }
  return ['index.html', ...files]
}
