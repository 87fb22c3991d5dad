/**
 * The stand-in for a phone shell: the native half below the real bridge runtime, as a script that runs before the
 * page's own. Its rooms travel as text, so each is one function that uses nothing from outside itself.
 */

import { installBridge, type ShellOptions } from './shell/bridge'
import { callRuntime } from './shell/call-runtime'
import { smallPlugins } from './shell/plugins'

export type { ShellOptions }

export function shellScript(options: ShellOptions): string {
  return `(${installBridge})(${JSON.stringify(options)}, [${smallPlugins}, ${callRuntime}])`
}
