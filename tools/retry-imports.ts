/**
 * Many browsers remember a failed `import()` for the life of the page, so that asking again fails without a request.
 * In the built app every new try therefore asks under an address of its own. That does not reach the files which
 * the wanted one imports in turn: a room should import nothing but the app and its own parts.
 */

import type { Plugin } from 'vite'

const CHUNK_IMPORT = /\bimport\((?=["'`]\.\/[\w.-]+\.js["'`]\))/g

/** All chunks share the one record, and the address changes only after a failure: no module is ever loaded twice. */
const HELPER = `const __import = (file) => {
  const room = (globalThis.__rooms ??= {})[file] ??= { fails: 0 };
  return room.loading ??= import(room.fails ? file + '?try=' + room.fails : file).catch((error) => {
    room.loading = undefined;
    room.fails++;
    throw error;
  });
};
`

export function retryImports(): Plugin {
  return {
    name: 'retry-imports',
    applyToEnvironment: ({ name }) => name === 'client',
    generateBundle: {
      // Vite's own step must still find the imports.
      order: 'post',
      handler(_, bundle) {
        for (const file of Object.values(bundle)) {
          if (file.type !== 'chunk' || file.dynamicImports.length === 0) continue
          file.code = HELPER + file.code.replace(CHUNK_IMPORT, '__import(')
        }
      },
    },
  }
}
