/** What a client sends to change a thread, the account, a device, or a member of the user's own fleet server. */

export const SET_BRAIN_FIELDS = Object.freeze(['type', 'brain'] as const)
export const SET_LANG_FIELDS = Object.freeze(['type', 'lang', 'auto?', 'tz?'] as const)
export const SET_SPEECH_LANG_FIELDS = Object.freeze(['type', 'lang'] as const)
export const SET_VOICE_FIELDS = Object.freeze(['type', 'voice', 'brain?'] as const)
export const SET_SPEAK_FIELDS = Object.freeze(['type', 'brain', 'on'] as const)
export const SET_STATUS_VOICE_FIELDS = Object.freeze(['type', 'on'] as const)
/** `level` holds; `mode` is the older key, read only without a known level. */
export const SET_MODE_FIELDS = Object.freeze(['type', 'level?', 'mode?', 'brain?', 'reqId?'] as const)
export const SET_FILE_MIRROR_FIELDS = Object.freeze(['type', 'on'] as const)

export const SET_AGENT_NAME_FIELDS = Object.freeze(['type', 'agentId', 'name'] as const)
export const SET_MASTER_BRAIN_FIELDS = Object.freeze(['type', 'slot', 'key'] as const)
/** An empty `key` means something only together with `intent`. */
export const BYO_KEY_FIELDS = Object.freeze(['type', 'key', 'provider?', 'model?', 'intent?'] as const)
export const SET_MCP_ENDPOINTS_FIELDS = Object.freeze(['type', 'endpoints'] as const)

export const APNS_REGISTER_FIELDS = Object.freeze(['type', 'token', 'device?'] as const)
export const APNS_UNREGISTER_FIELDS = Object.freeze(['type', 'token'] as const)
export const CONNECTOR_UPDATE_FIELDS = Object.freeze(['type', 'computerId'] as const)

// The fleet server's frames; the cloud ignores them. `brain` is a member id, on `add_brain` the member itself.
export const ADD_BRAIN_FIELDS = Object.freeze(['type', 'brain'] as const)
export const BRAIN_SPEC_FIELDS = Object.freeze([
  'id',
  'name',
  'self?',
  'model?',
  'blurb?',
  'voice?',
  'endpoint?',
  'token?',
  'cwd?',
] as const)
export const UPDATE_BRAIN_FIELDS = Object.freeze(['type', 'brain', 'patch'] as const)
export const BRAIN_PATCH_FIELDS = Object.freeze([
  'name?',
  'self?',
  'blurb?',
  'model?',
  'cwd?',
  'endpoint?',
  'token?',
] as const)
export const REMOVE_BRAIN_FIELDS = Object.freeze(['type', 'brain'] as const)
export const GET_BRAIN_CONFIG_FIELDS = Object.freeze(['type', 'brain'] as const)
export const DISCOVER_AGENTS_FIELDS = Object.freeze(['type'] as const)
export const SET_BACKEND_FIELDS = Object.freeze([
  'type',
  'brain',
  'backendType',
  'secret?',
  'baseUrl?',
  'model?',
  'configDir?',
] as const)
