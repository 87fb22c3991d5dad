/** Every key that the app stores under, and whose it is. No other compiles. All are fixed: devices have stored them. */

import type { WipeStep } from '@/util/wipe'

/** The person's: the named step of the wipe removes each, also when the code that stored it is not loaded. */
export const PERSON_KEYS = [
  ['ew_acct', 'sign-in gate and account'],
  ['ew_verified', 'sign-in gate and account'],
  ['ew_outbox_v1', 'typed sends and outbox'],
  ['ew_outbox_back', 'typed sends and outbox'],
  ['ew_draft', 'unsent text'],
  ['ew_quotes', 'history sync, quote, search and menu'],
  ['tamsel_hist', 'local history'],
  ['tamsel_reset_epochs', 'local history'],
  ['ew_stopped_lines', 'local history'],
  ['ew_consent_v1', 'consent'],
  ['tamsel_feed', 'notification feed'],
  ['ew_unseen', 'unseen replies'],
  ['ew_stopped', 'unseen replies'],
  ['tamsel_vmeta', 'voice marks'],
  ['tamsel_vsince', 'voice marks'],
  ['tamsel_voice', 'chosen voice'],
  ['ew_agent_notify_prefs', 'notice choices by agent'],
  ['ew_roster', 'roster'],
  ['ew_list_kind', 'roster'],
  ['ew_place', 'open thread'],
  ['ew_google_started', 'sign-in gate and account'],
  ['ew_key_under_way', 'quota, depth, own key and push'],
] as const satisfies readonly (readonly [string, WipeStep])[]

/** The device's: they outlast the wipe. The session and the remembered accounts are in the hands of its callers. */
type DeviceKey =
  | 'ew_accounts_v1'
  | 'ew_backend'
  | 'ew_bootwd_ms'
  | 'ew_byo_provs'
  | 'ew_call_pickup'
  | 'ew_carried_token'
  | 'ew_crash_bootat'
  | 'ew_crash_off'
  | 'ew_crash_rl'
  | 'ew_debug'
  | 'ew_device_id'
  | 'ew_drawings'
  | 'ew_firstday_done'
  | 'ew_just_signed_in'
  | 'ew_lang'
  | 'ew_lang_manual'
  | 'ew_lang_unsent'
  | 'ew_last_appver'
  | 'ew_list_collapsed'
  | 'ew_lost_starts'
  | 'ew_native_local_identity'
  | 'ew_native_pickup'
  | 'ew_native_terminal_seen'
  | 'ew_ota_devid'
  | 'ew_ota_installed'
  | 'ew_ota_prev_app'
  | 'ew_ota_prev_sw'
  | 'ew_ota_web_tried'
  | 'ew_outbox_dedupe'
  | 'ew_owner'
  | 'ew_push_subkey'
  | 'ew_remember'
  | 'ew_rollback_at'
  | 'ew_rollback_event'
  | 'ew_rollback_from'
  | 'ew_rollback_reported_at'
  | 'ew_rollback_skipped'
  | 'ew_sess_alive'
  | 'ew_sess_seen'
  | 'ew_shell_upd_later'
  | 'ew_thread'
  | 'push.asked.native.v1'
  | 'push.asked.v1'
  | 'tamsel_mic'
  | 'uvra_native_terminal_diagnostics_v1'

export type StorageKey = (typeof PERSON_KEYS)[number][0] | DeviceKey
