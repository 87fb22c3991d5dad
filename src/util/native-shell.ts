/** The one module that knows the phone shells' bridge. In a browser every question here is answered with no. */

/** A plugin's operations. Any of them may be missing, or reject as not implemented: presence proves nothing. */
export type PluginHandle = Partial<Record<string, (...args: unknown[]) => Promise<unknown>>>

interface ShellBridge {
  isNativePlatform?(): boolean
  getPlatform?(): string
  isPluginAvailable?(name: string): boolean
  registerPlugin?(name: string): PluginHandle
  Plugins?: Partial<Record<string, PluginHandle>>
}

declare global {
  interface Window {
    Capacitor?: ShellBridge
  }
}

/** Whether the bridge is there at all. A browser never loads it. */
export function shellRuntimeLoaded(): boolean {
  return Boolean(window.Capacitor)
}

export function inNativeShell(): boolean {
  try {
    return window.Capacitor?.isNativePlatform?.() === true
  } catch {
    return false
  }
}

/** "ios", "android", or "web" outside the shells. */
export function shellPlatform(): string {
  return inNativeShell() ? (window.Capacitor?.getPlatform?.() ?? '') : 'web'
}

/** A handle answers `then`: never await one or return one from an async function, that would never settle. */
export function shellPlugin(name: string): PluginHandle | undefined {
  if (!inNativeShell()) return undefined
  return window.Capacitor?.Plugins?.[name] ?? window.Capacitor?.registerPlugin?.(name)
}

/** Whether this shell was built with the plugin. */
export function hasShellPlugin(name: string): boolean {
  return inNativeShell() && (window.Capacitor?.isPluginAvailable?.(name) ?? Boolean(window.Capacitor?.Plugins?.[name]))
}

/** Runs an operation of a plugin. One that is missing is refused in the same way as one that the shell lacks. */
export async function askShell(plugin: string, operation: string, ...args: unknown[]): Promise<unknown> {
  const handle = shellPlugin(plugin)
  if (!handle?.[operation]) throw new Error(`${plugin}.${operation} is not implemented`)
  return handle[operation](...args)
}
