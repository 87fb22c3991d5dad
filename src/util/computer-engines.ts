/** The engines of one computer, from what its connector found installed and what its agents report. */

import type { EngineRow, RosterComputer } from './agent-normalize'

export interface InstalledEngine extends EngineRow {
  agentVersion: string
  loggedIn?: boolean
}

const KINDS = ['claude-code', 'codex']

export function computerEngines(computer: RosterComputer): InstalledEngine[] {
  const { cloudId: computerId, name: computerName, connectorVersion, online } = computer
  return KINDS.flatMap((agentKind) => {
    const detected = computer.detected.find((engine) => engine.agentKind === agentKind)
    const running = computer.agents.filter((agent) => agent.agentKind === agentKind && agent.online)
    if (detected ? detected.installed !== true : running.length === 0) return []

    const sources = [detected, ...running]
    const age = ({ ageMs = Number.MAX_VALUE }) => ageMs
    const [quota] = sources.flatMap((source) => source?.quota ?? []).sort((a, b) => age(a) - age(b))
    // One account's address never stands over another's limits.
    const email = quota?.account?.email?.trim() || detected?.account?.email?.trim()
    return {
      computerId,
      computerName,
      connectorVersion,
      online,
      agentKind,
      agentVersion: sources.map((source) => source?.agentVersion?.trim()).find(Boolean) ?? '',
      loggedIn: detected?.loggedIn,
      loginTrouble: running.find((agent) => agent.loginTrouble)?.loginTrouble,
      account: email ? { email } : undefined,
      quota,
    }
  })
}
