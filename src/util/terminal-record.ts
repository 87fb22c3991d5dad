/** How an agent's last turn ended, as far as its `agent_done` says. A figure that it leaves out is null, never 0. */

import { asList, asNumber, asRecord, asText } from './read'

export type TerminalRecord = ReturnType<typeof terminalRecord>

const METRICS = ['tokensIn', 'tokensOut', 'cacheRead', 'cacheCreate', 'costUsd', 'turns', 'durationMs']
const ARTIFACTS_MAX = 20
const MAX_CHARS = { reason: 120, summary: 280, name: 80, kind: 24 }

export function terminalRecord(frame: unknown, at: number) {
  const done = asRecord(frame)
  const cancelled = Boolean(done.cancelled)
  // A stop that the user asked for is no failure.
  const ok = cancelled || done.ok !== false
  return {
    at,
    ok,
    cancelled,
    reason: ok ? '' : asText(done.reason).slice(0, MAX_CHARS.reason),
    metrics: Object.fromEntries(METRICS.map((name) => [name, asNumber(done[name]) ?? null])),
    resultSummary: asText(done.resultSummary).trim().slice(0, MAX_CHARS.summary),
    artifacts: asList(done.artifacts)
      .slice(0, ARTIFACTS_MAX)
      .map(artifactOf)
      .filter(({ name }) => name),
  }
}

function artifactOf(value: unknown) {
  const { name, url, kind } = asRecord(value)
  return {
    name: asText(name).slice(0, MAX_CHARS.name),
    url: /^https?:\/\//i.test(asText(url)) ? asText(url) : '',
    kind: asText(kind).slice(0, MAX_CHARS.kind),
  }
}
