/** Each thread's settings as the cloud last sent them. They may come long before the thread is opened, so they are kept. */

import { agentThread } from '@/util/brain-id'
import { conversationTable } from '@/util/person-table'
import type { Table } from '@/util/table'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, MemberBackend, SlashItem } from '@/wire/types'
import { activeBrain } from './thread'

type Settings = Down<'brain_settings'>

export interface SlashCommands {
  items: SlashItem[]
  source: string
  /** The connector has commands but has not read them yet. */
  loading: boolean
}

export interface BrainSettingsDeps {
  slashByBrain: Table<SlashCommands>
  modelSelByBrain: Table<string>
  applyServerEffort(frame: Settings): void
  applyServerVoice(voice: string): void
  applySpeakSettings(frame: Settings, live: boolean): void
  renderEngine(backend: MemberBackend): void
  /** The open thread's stored model was just written. */
  onModelEcho(): void
  slashRefresh(): void
}

export const MODEL_ID_MAX_CHARS = 80

export const brainSettingsCache = conversationTable<Settings>()
let deps: BrainSettingsDeps

export function initBrainSettings(record: BrainSettingsDeps): void {
  deps = record
}

export const frames: FrameHandlers = {
  [FRAME.BRAIN_SETTINGS]: applyBrainSettings,
  [FRAME.SLASH_COMMANDS]: applySlashCommands,
}

/**
 * Shows the kept settings of the open thread. They are older than anything that the user or another device has done
 * since, so they confirm no pending change and choose no model.
 */
export function replayBrainSettings(): void {
  const kept = brainSettingsCache[activeBrain]
  if (kept) showSettings(kept, false)
}

function applyBrainSettings(frame: Settings): void {
  const thread = frame.brain || activeBrain
  // A depth, or the receipt of one, counts whichever thread is open.
  deps.applyServerEffort(frame)
  if (frame.brain) brainSettingsCache[thread] = frame
  if (thread !== activeBrain) return
  showSettings(frame, true)
  if (typeof frame.model !== 'string') return
  deps.modelSelByBrain[thread] = frame.model.slice(0, MODEL_ID_MAX_CHARS)
  deps.onModelEcho()
}

function showSettings(frame: Settings, live: boolean): void {
  if (frame.voice) deps.applyServerVoice(frame.voice)
  deps.applySpeakSettings(frame, live)
  if (frame.backend) deps.renderEngine(frame.backend)
}

function applySlashCommands(frame: Down<'slash_commands'>): void {
  const thread = frame.agentId ? agentThread(frame.agentId) : frame.brain || activeBrain
  deps.slashByBrain[thread] = {
    items: frame.items ?? [],
    source: frame.source ?? '',
    loading: Boolean(frame.loading),
  }
  deps.slashRefresh()
}
