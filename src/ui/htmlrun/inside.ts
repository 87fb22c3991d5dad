/**
 * What a page finds in its sandbox. An engine refuses it any memory, any address and any dialog, mostly by an error
 * that ends the page's script. Here it gets its own of each, which end with it and which nobody else can reach.
 */

/** Runs in the frame, before the page's own scripts, and travels there as text: it can use nothing from outside. */
export function furnishSandbox(): void {
  /** Within one step of its script. An endless loop of them ends here. */
  const DIALOGS_MAX = 100
  document.currentScript?.remove()
  const define = (target: object, key: string, property: PropertyDescriptor) =>
    Object.defineProperty(target, key, { configurable: true, ...property })
  const later = (step: () => void) => void setTimeout(step)

  // The frame's name is all that outlasts a reload of the page.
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

  /** In the browser's own history, the page's steps back would be the app's. */
  const steps: { state: unknown; hash: string }[] = [{ state: history.state, hash: location.hash }]
  let at = 0
  const replaceState = history.replaceState.bind(history)
  const enter = ({ state, hash }: (typeof steps)[number]) => {
    try {
      replaceState(state, '', `about:srcdoc${hash}`)
    } catch {
      // Some engines allow only so many of them in half a minute.
    }
  }
  const stepTo = (state: unknown, address?: unknown) => {
    const hash = address == null ? location.hash : (/#.*/s.exec(String(address))?.[0] ?? '')
    return { state, hash }
  }
  const go = (delta = 0) => {
    if (!delta) return location.reload()
    later(() => {
      const step = steps[at + delta]
      if (!step) return
      const oldURL = location.href
      at += delta
      enter(step)
      dispatchEvent(new PopStateEvent('popstate', { state: history.state }))
      if (oldURL !== location.href) dispatchEvent(new HashChangeEvent('hashchange', { oldURL, newURL: location.href }))
    })
  }
  const own = {
    pushState(state: unknown, _: string, address?: unknown) {
      const step = stepTo(state, address)
      enter(step)
      steps.splice(++at, Number.POSITIVE_INFINITY, step)
    },
    replaceState(state: unknown, _: string, address?: unknown) {
      const step = stepTo(state, address)
      enter(step)
      steps[at] = step
    },
    go,
    back: () => go(-1),
    forward: () => go(1),
  }
  for (const [key, value] of Object.entries(own)) define(history, key, { value })

  /** What only fails while the page goes on does not end its script. */
  const refuse = () => Promise.reject(new DOMException('Not available here', 'NotSupportedError'))
  const nothing = (value?: unknown) => () => Promise.resolve(value)
  define(window, 'caches', {
    value: { open: refuse, match: nothing(), has: nothing(false), keys: nothing([]), delete: nothing(false) },
  })
  define(navigator, 'serviceWorker', {
    value: Object.assign(new EventTarget(), {
      controller: null,
      ready: new Promise(() => {}),
      register: refuse,
      getRegistration: nothing(),
      getRegistrations: nothing([]),
    }),
  })
  /** Pages read the reason from the event's target, and go on without a database. */
  const openNothing = () => {
    const error = new DOMException('Not available here', 'InvalidStateError')
    const request = Object.assign(new EventTarget(), { onerror: (_: Event) => {}, error })
    request.addEventListener('error', (failure) => request.onerror?.(failure))
    later(() => request.dispatchEvent(new Event('error')))
    return request
  }
  define(window, 'indexedDB', { value: { open: openNothing, deleteDatabase: openNothing, databases: nothing([]) } })

  /**
   * No script can wait for an answer. A question counts as declined, and stands in the page. Once it is answered, what
   * led to it happens once more. Where nobody has tapped anything, it is taken as answered.
   */
  let answers: unknown[] = []
  let asked = 0
  let dialogs = 0
  const count = () => {
    if (++dialogs > DIALOGS_MAX) throw new Error('Too many dialogs')
    later(() => {
      dialogs = 0
    })
  }
  const ask = (words: unknown, declined: unknown, granted: unknown, preset?: string) => {
    count()
    if (asked < answers.length) return answers[asked++]
    const cause = window.event
    const target = cause?.target
    if (!cause || !(target instanceof Element) || !(cause.isTrusted || answers.length > 0)) return granted
    const before = answers
    const place = placeOf(target)
    show(words, preset, (answer) => {
      answers = [...before, preset === undefined ? true : answer]
      asked = 0
      // Many a page draws itself anew after every tap.
      const again = target.isConnected
        ? target
        : place.reduce<Element | undefined>((el, at) => el?.children[at], document.documentElement)
      again?.dispatchEvent(Reflect.construct(cause.constructor, [cause.type, cause]))
      answers = []
      asked = 0
    })
    return declined
  }
  /** Which child of which child it is. */
  const placeOf = (el: Element): number[] =>
    el.parentElement ? [...placeOf(el.parentElement), [...el.parentElement.children].indexOf(el)] : []
  define(window, 'alert', {
    value(words: unknown = '') {
      count()
      show(words)
    },
  })
  define(window, 'confirm', { value: (words: unknown = '') => ask(words, false, true) })
  define(window, 'prompt', {
    value: (words: unknown = '', preset: unknown = '') =>
      ask(words, null, preset ? String(preset) : null, String(preset)),
  })
  define(window, 'print', { value: () => {} })

  let box: HTMLElement | undefined
  let lines: string[] = []
  function show(words: unknown, preset?: string, answer?: (given: string) => void): void {
    const make = <Tag extends keyof HTMLElementTagNameMap>(tag: Tag, style: string, text = '') => {
      const el = document.createElement(tag)
      el.style.cssText = `all: revert; font: 16px/1.4 system-ui; ${style}`
      el.textContent = text
      return el
    }
    const line = String(words)
    lines = [...lines.filter((earlier) => earlier !== line), line].slice(-5)
    const card = make(
      'form',
      `display: inline-block; box-sizing: border-box; width: min(360px, 100%); padding: 16px; border-radius: 14px;
       background: #fff; color: #0f141d; box-shadow: 0 4px 32px rgb(0 0 0 / .4); text-align: start`,
    )
    const text = make('div', 'max-height: 50vh; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere')
    text.textContent = lines.join('\n')
    const field = make('input', 'box-sizing: border-box; width: 100%; margin-top: 12px; padding: 8px')
    field.value = preset ?? ''
    const keys = make('div', 'display: flex; justify-content: end; gap: 8px; margin-top: 12px')
    const key = 'min-width: 64px; min-height: 44px; border: 0; border-radius: 14px; background: #e6eaf1; color: inherit'
    const decline = make('button', key, '✕')
    decline.type = 'button'
    keys.append(...(answer ? [decline] : []), make('button', key, 'OK'))
    card.append(text, ...(preset === undefined ? [] : [field]), keys)

    box?.remove()
    box = make('div', 'position: fixed; z-index: 2147483647; inset: 12px 12px auto; text-align: center')
    box.attachShadow({ mode: 'open' }).append(card)
    document.documentElement.append(box)
    const close = () => {
      box?.remove()
      lines = []
    }
    decline.onclick = close
    card.onsubmit = (event) => {
      event.preventDefault()
      close()
      answer?.(field.value)
    }
    // A game has its own use for these keys.
    for (const type of ['keydown', 'keyup', 'keypress']) box.addEventListener(type, (press) => press.stopPropagation())
    if (answer) field.focus()
  }

  /** Links and forms open a window of their own. These two would only open the app's address, or nothing. */
  addEventListener('click', (click) => {
    const link = click.target instanceof Element && click.target.closest('a[href^="#"]')
    if (!link || click.defaultPrevented) return
    click.preventDefault()
    location.replace(`about:srcdoc${link.getAttribute('href')}`)
  })
  addEventListener('submit', (submit) => {
    const { target, submitter } = submit
    const address =
      submitter?.getAttribute('formaction') ?? (target instanceof Element && target.getAttribute('action'))
    const isDialog = target instanceof Element && target.getAttribute('method')?.toLowerCase() === 'dialog'
    if (!isDialog && !/^\s*[a-z][a-z\d+.-]*:/i.test(address || '')) submit.preventDefault()
  })
}
