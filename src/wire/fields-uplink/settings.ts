/** What a client sends to change a thread, the account, a device, or a member of the user's own fleet server. */

import { frozen } from '../frozen'

export const SET_BRAIN_FIELDS = frozen(['type', 'brain'])
export const SET_LANG_FIELDS = frozen(['type', 'lang', 'auto?', 'tz?'])
export const SET_SPEECH_LANG_FIELDS = frozen(['type', 'lang'])
export const SET_VOICE_FIELDS = frozen(['type', 'voice', 'brain?'])
export const SET_SPEAK_FIELDS = frozen(['type', 'brain', 'on'])
export const SET_STATUS_VOICE_FIELDS = frozen(['type', 'on'])
/** `level` holds; `mode` is the older key, read only without a known level. */
export const SET_MODE_FIELDS = frozen(['type', 'level?', 'mode?', 'brain?', 'reqId?'])
export const SET_FILE_MIRROR_FIELDS = frozen(['type', 'on'])

export const SET_AGENT_NAME_FIELDS = frozen(['type', 'agentId', 'name'])
export const SET_MASTER_BRAIN_FIELDS = frozen(['type', 'slot', 'key'])
/** An empty `key` means something only together with `intent`. */
export const BYO_KEY_FIELDS = frozen(['type', 'key', 'provider?', 'model?', 'intent?'])
export const SET_MCP_ENDPOINTS_FIELDS = frozen(['type', 'endpoints'])

export const APNS_REGISTER_FIELDS = frozen(['type', 'token', 'device?'])
export const APNS_UNREGISTER_FIELDS = frozen(['type', 'token'])
export const CONNECTOR_UPDATE_FIELDS = frozen(['type', 'computerId'])

// The fleet server's frames; the cloud ignores them. `brain` is a member id, on `add_brain` the member itself.
export const ADD_BRAIN_FIELDS = frozen(['type', 'brain'])
export const BRAIN_SPEC_FIELDS = frozen([
  'id',
  'name',
  'self?',
  'model?',
  'blurb?',
  'voice?',
  'endpoint?',
  'token?',
  'cwd?',
])
export const UPDATE_BRAIN_FIELDS = frozen(['type', 'brain', 'patch'])
export const BRAIN_PATCH_FIELDS = frozen(['name?', 'self?', 'blurb?', 'model?', 'cwd?', 'endpoint?', 'token?'])
export const REMOVE_BRAIN_FIELDS = frozen(['type', 'brain'])
export const GET_BRAIN_CONFIG_FIELDS = frozen(['type', 'brain'])
export const DISCOVER_AGENTS_FIELDS = frozen(['type'])
export const SET_BACKEND_FIELDS = frozen([
  'type',
  'brain',
  'backendType',
  'secret?',
  'baseUrl?',
  'model?',
  'configDir?',
])
