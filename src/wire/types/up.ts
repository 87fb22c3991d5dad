/** The record of every frame that the app sends, by name. */

import type { CaptureArtifact } from '../capture-artifact'
import type * as F from '../fields'
import type { STOP_ALL_DECISION_FIELDS } from '../fields-stop-all'
import type * as U from '../fields-uplink'
import type { UploadFailure } from './conversation'
import type { BackendType, MemberPatch, MemberSpec } from './dashboard'
import type { Bare, Listed, Opaque } from './listed'
import type { AgentRequest } from './tasks'

/**
 * Each frame name should stand in one group only: an interface cannot extend two bases that give
 * the same member different types, so a clash fails to compile. The last base gives the unsent
 * names an empty record, which keeps them in `keyof UpRecords` without promising any field.
 */
export interface UpRecords
  extends InputFrames,
    LineFrames,
    WorkFrames,
    SettingFrames,
    DeviceFrames,
    FleetFrames,
    OverviewFrames,
    Record<UnsentName, Bare> {}

/**
 * Several groups here share a name with one in `down.ts`. None is exported, so the two sets stay
 * separate and neither merges into the other.
 */
interface InputFrames {
  text: Listed<typeof U.TEXT_FIELDS, { kind?: 'text' }>
  user_file: Listed<typeof U.USER_FILE_FIELDS, { capture?: CaptureArtifact }>
  /**
   * Fields in the second argument bypass the list's own `?` marks: `kind` is required here and
   * optional in `text`, whatever either list says.
   */
  audio_start: Listed<typeof F.AUDIO_START_FIELDS, { kind: 'audio'; filesFailedWhy?: UploadFailure }>
  audio_end: Listed<typeof F.AUDIO_END_FIELDS>
  utterance_group_end: Listed<typeof U.UTTERANCE_GROUP_END_FIELDS>
  /** Without `why`: the stop key. */
  barge_in: Listed<typeof U.BARGE_IN_FIELDS, { why?: 'speech' }>
  call_end: Listed<typeof U.CALL_END_FIELDS>
  playback_dead: Listed<typeof U.PLAYBACK_DEAD_FIELDS>
  queue_recall: Listed<typeof F.QUEUE_RECALL_FIELDS>
  queue_edit: Listed<typeof F.QUEUE_EDIT_FIELDS>
  queue_now: Listed<typeof F.QUEUE_NOW_FIELDS>
  new_session: Listed<typeof F.NEW_SESSION_FIELDS>
  compact: Listed<typeof F.COMPACT_FIELDS>
}

interface LineFrames {
  ping: Listed<typeof U.PING_FIELDS>
  dash_pull: Bare
  client_presence: Listed<typeof U.CLIENT_PRESENCE_FIELDS>
  reply_ack: Listed<typeof F.REPLY_ACK_FIELDS>
  reconcile_state: Listed<typeof F.RECONCILE_STATE_FIELDS>
  /**
   * `step` needs its entry because the shared dictionary counts that name among the amounts and
   * would type it as a number. The third argument makes `mode` optional although the list does not
   * mark it so.
   */
  client_voice_error: Listed<typeof U.CLIENT_VOICE_ERROR_FIELDS, { step?: string }, 'mode'>
  /**
   * `missing` is in no group of the dictionary, so without its entry it would fall through to
   * string.
   */
  client_view_gap: Listed<
    typeof U.CLIENT_VIEW_GAP_FIELDS,
    { surface: 'phone' | 'desktop' | 'ios'; missing?: number; thread?: 'assistant' | 'agent' | 'other' }
  >
}

interface WorkFrames {
  dispatch_to_agent: Listed<typeof F.DISPATCH_TO_AGENT_FIELDS, { capability?: 'code' | 'ui' | 'reason' | 'general' }>
  dispatch_cancel: Listed<typeof F.DISPATCH_CANCEL_FIELDS>
  helper_stop: Listed<typeof F.HELPER_STOP_FIELDS>
  diff_fetch: Listed<typeof F.DIFF_FETCH_FIELDS>
  ultra_human_decision: Listed<typeof F.ULTRA_HUMAN_DECISION_FIELDS>
  stop_all_decision: Listed<typeof STOP_ALL_DECISION_FIELDS>
}

interface SettingFrames {
  set_brain: Listed<typeof U.SET_BRAIN_FIELDS>
  set_lang: Listed<typeof U.SET_LANG_FIELDS>
  set_speech_lang: Listed<typeof U.SET_SPEECH_LANG_FIELDS>
  set_voice: Listed<typeof U.SET_VOICE_FIELDS>
  set_speak: Listed<typeof U.SET_SPEAK_FIELDS>
  set_status_voice: Listed<typeof U.SET_STATUS_VOICE_FIELDS>
  set_mode: Listed<typeof U.SET_MODE_FIELDS, { mode?: 'chat' | 'ultra' }>
  set_file_mirror: Listed<typeof U.SET_FILE_MIRROR_FIELDS>
  set_model: Listed<typeof F.SET_MODEL_FIELDS>
  list_models: Listed<typeof F.LIST_MODELS_FIELDS>
  list_commands: Listed<typeof F.LIST_COMMANDS_FIELDS>
  list_slash_commands: Listed<typeof F.LIST_SLASH_COMMANDS_FIELDS>
  set_agent_name: Listed<typeof U.SET_AGENT_NAME_FIELDS>
  /** Null gives the cloud assistant its own model back. */
  set_assistant_brain: Listed<typeof F.SET_ASSISTANT_BRAIN_FIELDS, { agentId: string | null }>
  set_master_brain: Listed<typeof U.SET_MASTER_BRAIN_FIELDS, { slot: 'stt' | 'tts' | 'llm' }>
  byo_key: Listed<typeof U.BYO_KEY_FIELDS, { intent?: 'clear' | 'switch' | 'forget' }>
  /**
   * `Opaque` leaves the inside of each endpoint unchecked; the `McpEndpoint` record types only
   * what comes down.
   */
  set_mcp_endpoints: Listed<typeof U.SET_MCP_ENDPOINTS_FIELDS, { endpoints: Opaque[] }>
  user_feedback: Listed<typeof F.USER_FEEDBACK_FIELDS>
}

interface DeviceFrames {
  /**
   * A union with one member per action, so narrow on `action` before reading a field that only
   * some actions carry.
   */
  set_computer_agent: AgentRequest
  connector_update: Listed<typeof U.CONNECTOR_UPDATE_FIELDS>
  /**
   * `keys` is required twice, at the top level and inside `subscription`, so a sender must fill
   * both.
   */
  push_subscribe: Listed<
    typeof F.PUSH_SUBSCRIBE_FIELDS,
    { keys: PushKeys; subscription: { endpoint: string; keys: PushKeys } }
  >
  push_unsubscribe: Listed<typeof F.PUSH_UNSUBSCRIBE_FIELDS>
  apns_register: Listed<typeof U.APNS_REGISTER_FIELDS>
  apns_unregister: Listed<typeof U.APNS_UNREGISTER_FIELDS>
}

/**
 * The member names are those of the Web Push standard: the browser's public key and its
 * authentication secret, as a push subscription hands them out.
 */
interface PushKeys {
  p256dh: string
  auth: string
}

interface FleetFrames {
  /**
   * Here `brain` is a whole record; without the entry it would be typed as plain text, the default
   * for a name such as this.
   */
  add_brain: Listed<typeof U.ADD_BRAIN_FIELDS, { brain: MemberSpec }>
  update_brain: Listed<typeof U.UPDATE_BRAIN_FIELDS, { patch: MemberPatch }>
  remove_brain: Listed<typeof U.REMOVE_BRAIN_FIELDS>
  get_brain_config: Listed<typeof U.GET_BRAIN_CONFIG_FIELDS>
  discover_agents: Listed<typeof U.DISCOVER_AGENTS_FIELDS>
  set_backend: Listed<typeof U.SET_BACKEND_FIELDS, { backendType: BackendType }>
}

/** Sent by other front ends. */
interface OverviewFrames {
  list_file_graph: Listed<typeof F.LIST_FILE_GRAPH_FIELDS>
  list_execution_graph: Listed<typeof F.LIST_EXECUTION_GRAPH_FIELDS>
  truth_source_refresh: Listed<typeof F.TRUTH_SOURCE_REFRESH_FIELDS>
  wo_snapshot_get: Listed<typeof F.WO_SNAPSHOT_GET_FIELDS>
  /**
   * Written out by hand, so a change to the field lists does not reach it.
   */
  wo_redispatch: { orderId: string }
}

/** Names that the cloud still accepts and nobody sends. */
type UnsentName =
  'audio' | 'forget_memory' | 'set_assistant' | 'stop_connector' | 'pair_agent' | 'pair_computer' | 'subscribePush'
