/** Thread ids and names, and the lines of the chat header. */

import { nativeCallRunning } from '@/app/call-state'
import { activityAt, activityText, connLine, initHeadStatus, renderHead, setStatus } from '@/app/head-status'
import { onLangChange } from '@/app/on-lang'
import { activeBrain } from '@/app/thread'
import { byId, setText } from '@/ui/dom'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { getOrbState, initOrb } from '@/ui/orb'
import { initThinkLine, isThinking } from '@/ui/thinkline'
import { agentIdOf, initBrainId } from '@/util/brain-id'
import { initBrainName } from '@/util/brain-name'
import { shouldClearStaleStatus } from '@/util/status-selfheal'
import { aiIsSpeaking } from '../audio'
import { call, nativeCall, playback, voiceSettings } from '../blocks'
import { getAgentName } from '../roster'
import { agentStatusMap, replyBooks, root } from '../state'

const STALE_CHECK_MS = 2000

let staleCheck = 0

export function wireHeader(): void {
  const getDash = () => root.dash
  initBrainId(getDash)
  initBrainName({ getDash, getDashAgents: () => root.dashAgents, getAgentName })
  initOrb(byId('orb'), byId('avatar'))
  initHeadStatus({
    condotEl: byId('condot'),
    statusEl: byId('status'),
    brainnameEl: byId('brainname'),
    books: replyBooks,
    agentStatusOf: (thread) => agentStatusMap[agentIdOf(thread)],
    userTalks: () => call.now?.userTalks() ?? false,
    voiceGoesOn: (since) => playback.now?.voiceGoesOn(since) ?? true,
    replySounds: () => playback.now?.replySounds() ?? false,
    callStatusText: () => call.now?.callStatusText() ?? '',
    onActivity: watchStatus,
    onConnChange: showLineElsewhere,
  })
  initThinkLine({ el: byId('thinkline'), onChange: renderHead })
  byId('speaktoggle').onclick = () => {
    const thread = activeBrain
    voiceSettings.use(
      (block) => void block.toggleSpeak(thread),
      () => true,
    )
  }
  onLangChange(showLineElsewhere)
  document.addEventListener('visibilitychange', watchStatus)
}

/** The home list and the settings page hide the header, and say for themselves how the line stands. */
function showLineElsewhere(): void {
  renderMyComputersEntry()
  setText(byId('setpg-line'), connLine().text)
}

/** The check rests while the header says nothing, or nobody can read it. */
function watchStatus(): void {
  const needed = !document.hidden && (isThinking() || activityText() !== '')
  if (needed) staleCheck ||= window.setInterval(clearStaleStatus, STALE_CHECK_MS)
  else {
    clearInterval(staleCheck)
    staleCheck = 0
  }
}

function clearStaleStatus(): void {
  const stale = shouldClearStaleStatus({
    thinking: isThinking(),
    activity: activityText(),
    sinceMs: Date.now() - activityAt,
    speaking: aiIsSpeaking() || (nativeCallRunning && nativeCall.now?.nativeSpeaking === true),
    replying: activeBrain in replyBooks.replyingByBrain,
    agentBusy: agentStatusMap[agentIdOf(activeBrain)]?.busy === true,
  })
  if (stale) setStatus(call.now?.lastingStatus() ?? '', getOrbState() === 'listening' ? 'listening' : '')
  watchStatus()
}
