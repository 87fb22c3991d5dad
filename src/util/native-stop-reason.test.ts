/*
 * Turns made-up start failures and user agents into the message key, the iOS version and the Mac
 * verdict, and compares them with tables. A row of the first table names just the fields that
 * decide its key; the test fills in neutral values for the rest.
 */
import { expect, test } from 'vitest'
import { iosMajorVersion, isIOSAppOnMacForm, startFailMessage } from './native-stop-reason'

const REFUSED = 'microphone-permission-denied'

// The native reason is looked at first. Where it is empty, as beside PermissionError, the error's
// name decides, and the mere presence of a native failure picks the native wording.
test.each([
  [{ name: 'NotAllowedError' }, 'err.mic_denied'],
  [{ name: 'NotAllowedError', macForm: true }, 'err.mic_mac_unsupported'],
  [{ name: 'NotFoundError' }, 'err.mic_notfound'],
  [{ name: 'TimeoutError' }, 'err.start_slow'],
  [{ name: 'NotReadableError' }, 'err.mic_failed'],
  [{ native: { reason: REFUSED }, iosMajor: 18 }, 'err.mic_denied_native'],
  [{ native: { reason: REFUSED }, iosMajor: 17 }, 'err.mic_denied_native_ios17'],
  [{ native: { reason: REFUSED, detail: 'mic_restricted' } }, 'err.mic_restricted'],
  [{ native: { reason: 'activation-blocked' } }, 'err.mic_busy'],
  [{ native: { reason: 'network-gone' } }, 'err.not_connected_send'],
  [{ native: { step: 'status_timeout' } }, 'err.start_slow'],
  [{ native: {}, name: 'PermissionError' }, 'err.mic_denied_native'],
  [{ native: { reason: 'something-new' } }, 'err.call_start_failed'],
])('%j is told as %s', (failure, key) => {
  const { native, name, ...env } = { native: null, name: 'Error', macForm: false, iosMajor: 0, ...failure }
  // Null has to stay null: with no other clue it ends in err.mic_failed, a native failure in
  // err.call_start_failed.
  const nativeFail = native && { step: '', detail: '', reason: '', ...native }
  expect(startFailMessage({ nativeFail, name, msg: '', env }).key).toBe(key)
})

const MAC = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)'

// Touch points tell the second row's iPad from the Mac in the last. Both give version 0, because
// their text lacks "like Mac OS X".
test.each([
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 17_5 like Mac OS X)', 0, true, 17, false],
  [MAC, 5, true, 0, false],
  [MAC, 0, false, 0, false],
  [MAC, 0, true, 0, true],
])('%s with %i touch points, in the shell: %s', (ua, maxTouchPoints, nativeShell, major, onMac) => {
  const form = isIOSAppOnMacForm({ ua, platform: '', maxTouchPoints, nativeShell })
  expect([iosMajorVersion(ua), form]).toEqual([major, onMac])
})
