/** Storage and cookies, which outlast a reload of the page. */

import type { Define } from '../inside'

export function giveMemory(define: Define): void {
  // The frame's name is all that stays.
  let memory: Record<string, Record<string, string>> = {}
  try {
    memory = JSON.parse(window.name)
  } catch {
    // Its first run.
  }
  /** At once: a page may be on its way already when its script ends. */
  const save = () => {
    const kept = Object.entries(areas).map(([name, area]) => [name, Object.fromEntries(area)])
    window.name = JSON.stringify(Object.fromEntries(kept))
  }
  const areaOf = (name: string) => new Map(Object.entries(memory[name] ?? {}))
  const areas = {
    localStorage: areaOf('localStorage'),
    sessionStorage: areaOf('sessionStorage'),
    cookies: areaOf('cookies'),
  }

  for (const name of ['localStorage', 'sessionStorage'] as const) {
    const area = areas[name]
    const methods = {
      getItem: (key: unknown) => area.get(String(key)) ?? null,
      setItem(key: unknown, value: unknown) {
        area.set(String(key), String(value))
        save()
      },
      removeItem(key: unknown) {
        area.delete(String(key))
        save()
      },
      clear() {
        area.clear()
        save()
      },
      key: (at: number) => [...area.keys()][at] ?? null,
      get length() {
        return area.size
      },
    }
    // Pages add methods to all storages.
    Object.setPrototypeOf(methods, Storage.prototype)
    const value = new Proxy(Object.create(methods), {
      get: (target, key) => (key in methods ? Reflect.get(target, key) : area.get(String(key))),
      set(_, key, value) {
        methods.setItem(key, value)
        return true
      },
      has: (_, key) => key in methods || area.has(String(key)),
      deleteProperty(_, key) {
        methods.removeItem(key)
        return true
      },
      ownKeys: () => [...area.keys()],
      getOwnPropertyDescriptor: (_, key) =>
        area.has(String(key))
          ? { value: area.get(String(key)), writable: true, enumerable: true, configurable: true }
          : undefined,
    })
    define(window, name, { value })
  }

  const { cookies } = areas
  define(document, 'cookie', {
    get: () => Array.from(cookies, ([name, value]) => (name ? `${name}=${value}` : value)).join('; '),
    set: (line: unknown) => {
      const [pair = '', ...rules] = String(line).split(';')
      const [, name = '', value = ''] = /^(?:([^=]*)=)?(.*)$/s.exec(pair) ?? []
      const rule = (key: string) =>
        rules.map((text) => text.split('=')).find(([k = '']) => k.trim().toLowerCase() === key)
      const age = rule('max-age')?.[1]
      const isOver = age ? Number(age) <= 0 : Date.parse(rule('expires')?.[1] ?? '') < Date.now()
      if (isOver) cookies.delete(name.trim())
      else cookies.set(name.trim(), value.trim())
      save()
    },
  })
}
