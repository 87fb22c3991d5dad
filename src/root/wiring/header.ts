/** Thread ids and names, and the lines of the chat header. */

import { nativeCallRunning } from '@/app/call-state'
import { activityAt, activityText, connLine, initHeadStatus, replaceStatus, setStatus } from '@/app/head-status'
import { onLangChange } from '@/app/on-lang'
import { activeBrain } from '@/app/thread'
import { byId, setText } from '@/ui/dom'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { initOrb } from '@/ui/orb'
import { initThinkLine, isThinking } from '@/ui/thinkline'
import { agentIdOf, initBrainId } from '@/util/brain-id'
import { initBrainName } from '@/util/brain-name'
import { shouldClearStaleStatus } from '@/util/status-selfheal'
import { aiIsSpeaking } from '../audio'
import { call, nativeCall, voiceSettings } from '../blocks'
import { getAgentName } from '../roster'
import { agentStatusMap, replyBooks, root } from '../state'

const STALE_CHECK_MS = 2000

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
    callStatusText: () => call.now?.callStatusText() ?? '',
    getDashReceived: () => root.dashReceived,
    onConnChange: showLineElsewhere,
  })
  initThinkLine({ el: byId('thinkline'), setStatus, replaceStatus })
  byId('speaktoggle').onclick = () => voiceSettings.use((block) => void block.toggleSpeak())
  onLangChange(showLineElsewhere)
  setInterval(clearStaleStatus, STALE_CHECK_MS)
}

/** The home list and the settings page hide the header, and say for themselves how the line stands. */
function showLineElsewhere(): void {
  renderMyComputersEntry()
  setText(byId('setpg-line'), connLine().text)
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
  if (stale) setStatus('')
}
