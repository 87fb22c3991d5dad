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
  const areaOf = (name: string) => (memory[name] ??= {})
  /** At once: a page may be on its way already when its script ends. */
  const save = () => {
    window.name = JSON.stringify(memory)
  }

  for (const name of ['localStorage', 'sessionStorage']) {
    const items = areaOf(name)
    const methods = {
      getItem: (key: string) => (Object.hasOwn(items, key) ? items[key] : null),
      setItem(key: string, value: unknown) {
        items[key] = String(value)
        save()
      },
      removeItem(key: string) {
        delete items[key]
        save()
      },
      clear: () => Object.keys(items).forEach(methods.removeItem),
      key: (at: number) => Object.keys(items)[at] ?? null,
      get length() {
        return Object.keys(items).length
      },
    }
    // Pages add methods to all storages.
    Object.setPrototypeOf(methods, Storage.prototype)
    const value = new Proxy(items, {
      get: (_, key) => Reflect.get(key in methods ? methods : items, key),
      set(_, key: string, value) {
        methods.setItem(key, value)
        return true
      },
      deleteProperty(_, key: string) {
        methods.removeItem(key)
        return true
      },
    })
    define(window, name, { value })
  }

  const cookies = areaOf('cookies')
  define(document, 'cookie', {
    get: () => Object.values(cookies).join('; '),
    set(line: string) {
      const [pair = ''] = String(line).split(';')
      const [name = ''] = pair.split('=')
      cookies[name.trim()] = pair.trim()
      // As pages forget one.
      if (/;\s*(?:max-age=(?:0|-)|expires=.*\b1970\b)/i.test(line)) delete cookies[name.trim()]
      save()
    },
  })
}
