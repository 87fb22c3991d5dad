/**
 * In the Android shell a call runs in the page, and the system would take microphone and network from it in the
 * background. A foreground service prevents that; it counts only once the shell has confirmed it.
 */

import { askShell, hasShellPlugin } from '@/util/native-shell'
import { asRecord, asText, messageOf } from '@/util/read'
import { androidShell } from './url'
import { reportVoiceError } from './voice-report'

const PLUGIN = 'NativeCallKeepAlive'
const DETAIL_MAX = 40

export function createCallKeepAlive() {
  let held = false
  /** The service may be running, so a stop must be sent. */
  let wanted = false
  let generation = 0

  const available = () => androidShell() && hasShellPlugin(PLUGIN)

  async function start({ lang }: { lang: string }): Promise<boolean> {
    if (!available()) return false
    const mine = ++generation
    wanted = true
    const { active, cancelled, failure } = await askShell(PLUGIN, 'start', { lang }).then(
      (answer) => ({ active: false, cancelled: false, ...asRecord(answer), failure: 'bad_reply' }),
      (error) => ({ active: false, cancelled: false, failure: error }),
    )
    if (mine !== generation) return false
    wanted = held = active === true
    if (!held && !cancelled) report('start', failure)
    return held
  }

  async function stop(): Promise<void> {
    const mayRun = wanted
    generation++
    wanted = held = false
    if (mayRun) await askShell(PLUGIN, 'stop').catch((error) => report('stop', error))
  }

  /** The page before this one may have left the service running. */
  function reset(): Promise<void> {
    wanted = available()
    return stop()
  }

  return { available, start, stop, reset, held: () => held }
}

function report(step: 'start' | 'stop', failure: unknown): void {
  const detail = asText(asRecord(failure).code) || messageOf(failure) || 'unknown'
  reportVoiceError('call_keepalive_fail', { step, detail: detail.slice(0, DETAIL_MAX) })
}
