/** Runs in the page: what a shell puts there, and `window.__shell`, by which a test steers it. */

import type { Fields } from '../service'

export interface ShellOptions {
  platform: 'ios' | 'android'
  /** What the chat surface says that it is. */
  surface?: string
  /** Plugins ("Browser") and operations ("AudioSession.drainEvents") that this shell was built without. */
  without?: string[]
}

export interface Shell {
  /** Everything that the page asked for, oldest first. */
  calls: { plugin: string; op: string; args: Fields }[]
  emit(plugin: string, event: string, data?: Fields): void
  /** Takes an operation over, or with "*" all of a plugin. `usual` does what it would have done. */
  on(plugin: string, op: string, instead?: (args: Fields, usual: () => unknown) => unknown): void
  /** In a native call: the user says something. The service decides which words it hears. */
  say(): Promise<void>
  /** In a native call: the runtime ends it by itself. */
  endCall(reason: string): void
}

export type Plugins = Record<string, Record<string, (args: Fields) => unknown>>

declare global {
  interface Window {
    __shell: Shell
  }
}

export function installBridge(options: ShellOptions, makers: ((shell: Shell, options: ShellOptions) => Plugins)[]) {
  if (window !== top || location.origin === 'null') return
  const { platform, without = [] } = options
  const listeners = new EventTarget()
  const takenOver = new Map<string, Parameters<Shell['on']>[2]>()
  const shell: Shell = {
    calls: [],
    emit: (plugin, event, detail = {}) =>
      void listeners.dispatchEvent(new CustomEvent(`${plugin}.${event}`, { detail })),
    on: (plugin, op, instead) => void takenOver.set(`${plugin}.${op}`, instead),
    say: () => Promise.reject(new Error('This shell carries no calls')),
    endCall() {},
  }
  const plugins: Plugins = Object.assign({}, ...makers.map((make) => make(shell, options)))
  for (const name of without) delete plugins[name]

  async function carryOut(plugin: string, op: string, args: Fields, usual: () => unknown): Promise<unknown> {
    shell.calls.push({ plugin, op, args })
    const instead = takenOver.get(`${plugin}.${op}`) ?? takenOver.get(`${plugin}.*`)
    return structuredClone(await (instead ? instead(args, usual) : usual()))
  }

  const Capacitor = {
    getPlatform: () => platform,
    isNativePlatform: () => true,
    isPluginAvailable: (name: string) => name in plugins,
    Plugins: {},
    PluginHeaders: Object.entries(plugins).map(([plugin, operations]) => {
      const names = Object.keys(operations).filter((op) => !without.includes(`${plugin}.${op}`))
      return { name: plugin, methods: [{ name: 'addListener' }, ...names.map((name) => ({ name, rtype: 'promise' }))] }
    }),
    nativePromise: (plugin: string, op: string, args: Fields = {}) =>
      carryOut(plugin, op, args, () => plugins[plugin]?.[op]?.(args) ?? {}),
    nativeCallback: (plugin: string, op: string, args: Fields, listener: (data: unknown) => void) =>
      carryOut(plugin, op, args, () =>
        listeners.addEventListener(`${plugin}.${args.eventName}`, (event) => listener(Reflect.get(event, 'detail'))),
      ),
  }
  const channel = platform === 'ios' ? { webkit: { messageHandlers: { bridge: {} } } } : { androidBridge: {} }
  Object.assign(window, channel, { Capacitor, __shell: shell })
}
