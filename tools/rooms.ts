/**
 * Makes `import()` in the built app all that a room needs: it comes with its styles and its texts, and a load that
 * failed can be tried again.
 *
 * Many browsers remember a failed `import()` for the life of the page, so that asking again fails without a request.
 * Every new try therefore asks under an address of its own. That cannot reach the files which rooms share, so those
 * are fetched first, once for all rooms, and imported only when the cache has them.
 */

import type { Plugin, Rolldown } from 'vite'

const CHUNK_IMPORT = /\bimport\(["'`]\.\/([\w.-]+\.js)["'`]\)/g
const STYLE_IMPORT = /^import '([^']+\.css)'$/gm

/** All chunks share the one record, and the address changes only after a failure: no module is ever loaded twice. */
const HELPER =
  `const __fetch = (file) => fetch(new URL(file, import.meta.url)).then((answer) => answer.ok ? answer.arrayBuffer() : Promise.reject(new Error(file + ' did not come')));
const __share = (file) => (globalThis.__shared ??= {})[file] ??= __fetch(file).then(() => void (__shared[file].here = true), (error) => {
  __shared[file] = undefined;
  throw error;
});
const __import = (file, shared = []) => {
  const missing = shared.filter((name) => !globalThis.__shared?.[name]?.here);
  const room = (globalThis.__rooms ??= {})[file] ??= { fails: 0 };
  const address = room.fails ? file + '?try=' + room.fails : file;
  const load = () => import(address).catch((error) => {
    room.fails++;
    throw error;
  });
  return room.loading ??= (missing.length ? Promise.all([__fetch(address), ...missing.map(__share)]).then(load) : load()).catch((error) => {
    room.loading = undefined;
    throw error;
  });
};
const __room = (file, shared) => Promise.all([__import(file, shared), globalThis.__laterTexts?.()]).then(([room]) => room);
`.replace(/\n\s*/g, '')

export function rooms(): Plugin[] {
  const applyToEnvironment = ({ name }: { name: string }) => name === 'client'
  return [
    {
      name: 'room-styles',
      apply: 'build',
      enforce: 'pre',
      applyToEnvironment,
      transform: (code, id) => (/\/src\/.*\.ts$/.test(id) ? code.replace(STYLE_IMPORT, styleAsScript) : undefined),
    },
    {
      name: 'room-imports',
      applyToEnvironment,
      // Vite's own step must still find the imports.
      generateBundle: { order: 'post', handler: (_, bundle) => rewriteImports(bundle) },
    },
  ]
}

/** One file for a room, so that it cannot come without its styles. A sheet that two modules name is added once. */
function styleAsScript(_: string, path: string, at: number): string {
  return `import __css${at} from '${path}?inline'; import { addStyles as __add${at} } from '@/ui/lazy'; __add${at}(__css${at});`
}

function rewriteImports(bundle: Rolldown.OutputBundle): void {
  const chunks = Object.values(bundle).filter((file) => file.type === 'chunk')
  const byName = new Map(chunks.map((chunk) => [nameOf(chunk.fileName), chunk]))
  const withImports = (names: string[]) => {
    const all = new Set(names)
    for (const name of all) for (const file of byName.get(name)?.imports ?? []) all.add(nameOf(file))
    return all
  }
  const atStart = withImports(chunks.filter(({ isEntry }) => isEntry).map(({ fileName }) => nameOf(fileName)))

  for (const chunk of chunks) {
    const here = withImports([nameOf(chunk.fileName)])
    const code = chunk.code.replace(CHUNK_IMPORT, (_, name: string) => {
      if (byName.get(name)?.facadeModuleId?.includes('i18n/lang/')) return `__import("./${name}")`
      const shared = [...withImports([name])].filter((file) => file !== name && !atStart.has(file) && !here.has(file))
      return `__room("./${name}",${JSON.stringify(shared.map((file) => `./${file}`))})`
    })
    if (code !== chunk.code) chunk.code = HELPER + code
  }
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}
