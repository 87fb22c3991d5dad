import { expect, onTestFinished, test, vi } from 'vitest'
import { applySwPolicy } from '@/util/sw-policy'
import { seeAtOnce } from '../../tests/support/sight'
import { bindField } from './composer/field'
import { byId } from './dom'
import { initShellUpdate, shellVerSuffix } from './shell-update'

const MINUTE_MS = 60_000

function inAndroid(Plugins = {}): void {
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, getPlatform: () => 'android', Plugins })
}

test('the card waits while somebody types, reaches the gate, and "Later" silences one version', async () => {
  vi.useFakeTimers()
  seeAtOnce()
  onTestFinished(() => void vi.useRealTimers())
  const feed = { versionCode: 18, version: '1.9' }
  inAndroid({
    LiveUpdate: {
      getVersionCode: async () => ({ versionCode: '17' }),
      getVersionName: async () => ({ versionName: '1.8' }),
    },
    CapacitorHttp: { get: async () => ({ status: 200, data: feed }) },
  })
  window.ewBusy = () => true
  document.body.innerHTML =
    '<div id="authgate" class="show"><input id="pw" value="secr"></div><textarea id="ta">And</textarea>'
  bindField(byId('ta', HTMLTextAreaElement))
  const card = () => document.querySelector('.shellupd-b')?.textContent
  async function comeBackAfter(minutes: number): Promise<void> {
    await vi.advanceTimersByTimeAsync(minutes * MINUTE_MS)
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(0)
  }

  byId('pw').focus()
  await initShellUpdate()
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  expect([card(), shellVerSuffix()]).toEqual([undefined, ' · Android 1.8'])
  byId('pw').blur()
  // What is typed into the native composer has no focus here.
  document.body.className = 'native-chat-interaction'
  await vi.advanceTimersByTimeAsync(5000)
  expect(card()).toBeUndefined()
  document.body.className = ''
  await vi.advanceTimersByTimeAsync(5000)
  expect(card()).toBe("Android version 1.9 is out. You're on 1.8.")

  await vi.advanceTimersByTimeAsync(600)
  byId('shellupd-later').click()
  await comeBackAfter(20)
  Object.assign(feed, { versionCode: 19, version: '' })
  await comeBackAfter(10)
  expect(card()).toBeUndefined()
  await comeBackAfter(10)
  expect(card()).toBe('Android version 19 is out.')

  // Here the service is not on https.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  await vi.advanceTimersByTimeAsync(600)
  byId('shellupd-go').click()
  expect([card(), warn.mock.lastCall?.[0]]).toEqual([undefined, '[shell-update] refuse installer url'])
})

test('a shell is rid of a worker and of our caches, and keeps the others', async () => {
  inAndroid()
  const unregister = vi.fn()
  vi.spyOn(navigator.serviceWorker, 'getRegistrations').mockResolvedValue([Object({ unregister })])
  for (const name of ['echowell-v756', 'echowell-rollback', 'other']) await caches.open(name)
  expect(applySwPolicy(navigator, window)).toBe('native-off')
  await expect.poll(() => caches.keys()).toEqual(['other'])
  expect(unregister).toHaveBeenCalled()
})
