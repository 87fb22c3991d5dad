/**
 * Makes `import()` in the built app all that a room needs: it comes with its styles and its texts, and a load that
 * failed can be tried again.
 *
 * Browsers without HTML's pull request 10327 of 2026 remember a failed `import()` for the life of the page, so that
 * asking again fails without a request. Every new try therefore asks under an address of its own. That cannot reach the
 * files which rooms share, so those are fetched first, once for all rooms, and imported only when the cache has them.
 *
 * Some hosts answer with a page what they cannot give just now, and have the browser keep that for good; and of several,
 * not each may have the file. So whatever is fetched first is asked for anew when it is no script.
 */

import type { Plugin, Rolldown } from 'vite'

const CHUNK_IMPORT = /\bimport\(["'`]\.\/([\w.-]+\.js)["'`]\)/g
const STYLE_IMPORT = /^import '([^']+\.css)'$/gm

/** The wrapper that Vite writes around every `import()`. Its own preloads styles and scripts, which here come along. */
const WRAPPER = '\0vite/preload-helper.js'

/** There is one loader for all chunks, and the address changes only after a failure: no module is ever loaded twice. */
const LOADER = `
const here = new Set();
const shared = {};
const rooms = globalThis.__rooms = {};

const fetchFile = async (file) => {
  for (const cache of ['default', 'reload']) {
    const answer = await fetch(new URL(file, import.meta.url), { cache });
    if (answer.status >= 500) break;
    if (answer.ok && !answer.headers.get('Content-Type')?.includes('html')) return answer.arrayBuffer();
  }
  throw new Error(file + ' did not come');
};
const share = (file) => shared[file] ??= fetchFile(file).then(() => void here.add(file), (error) => {
  shared[file] = undefined;
  throw error;
});

globalThis.__import = (file, needs = []) => {
  const missing = needs.filter((name) => !here.has(name));
  const room = rooms[file] ??= { fails: 0 };
  const address = room.fails ? file + '?try=' + room.fails : file;
  const load = () => import(address).catch((error) => {
    room.fails++;
    throw error;
  });
  return room.loading ??= (missing.length || room.fails ? Promise.all([fetchFile(address), ...missing.map(share)]).then(load) : load()).catch((error) => {
    room.loading = undefined;
    throw error;
  });
};
globalThis.__room = (file, needs) => Promise.all([__import(file, needs), globalThis.__laterTexts?.()]).then(([room]) => room);

export const __vitePreload = (load) => load().catch((error) => {
  dispatchEvent(new Event('vite:preloadError'));
  throw error;
});
export const __vitePreloadThunk = (load) => __vitePreload(load).then((use) => use?.());
`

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
      name: 'room-loader',
      apply: 'build',
      enforce: 'pre',
      applyToEnvironment,
      load: (id) => (id === WRAPPER ? LOADER : undefined),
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
    const left = new Set(chunk.dynamicImports.map(nameOf))
    chunk.code = chunk.code.replace(CHUNK_IMPORT, (_, name: string) => {
      left.delete(name)
      if (byName.get(name)?.facadeModuleId?.includes('i18n/lang/')) return `__import("./${name}")`
      const shared = [...withImports([name])].filter((file) => file !== name && !atStart.has(file) && !here.has(file))
      return `__room("./${name}",${JSON.stringify(shared.map((file) => `./${file}`))})`
    })
    // Such a room would come without its texts.
    if (left.size > 0) throw new Error(`${chunk.fileName} imports ${[...left]} in a form that is not known here`)
  }
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1)
}
