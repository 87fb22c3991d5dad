/** Mostly the native road, from the checker down to the plugin. The web road has journeys of its own. */

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { byId } from '@/ui/dom'
import { createMobileOta, type OtaManifest } from './bundles'
import { createChecker } from './checker'

const bundle = (n: number, more = {}) => ({ bundleId: `b${n}`, url: 'u', checksum: 'c', app: `v${n}`, ...more })

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(window, { ewAppVer: 'v1', ewBusy: () => false })
  document.body.innerHTML = `<div id="authgate"></div><div id="otabar" hidden>
    ${['ready', 'applying', 'failed'].map((state) => `<span data-otastate="${state}">${state}</span>`).join('')}
    <button id="otabtn">Switch</button></div>`
})
afterEach(() => void vi.useRealTimers())

/** Each reading takes the next of `manifests`; the last one stays. */
function shell(...manifests: OtaManifest[]) {
  const calls: string[] = []
  const state = { running: 'b1', manifests, onDownload() {} }
  const noted = (name: string) => async (args?: unknown) => {
    calls.push([name, Object(args).bundleId].join(' ').trim())
    if (name === 'download') state.onDownload()
  }
  const bundles = createMobileOta({
    liveUpdate: {
      getCurrentBundle: async () => ({ bundleId: state.running }),
      downloadBundle: noted('download'),
      setNextBundle: noted('next'),
      reload: noted('reload'),
    },
    appVersion: () => window.ewAppVer ?? '',
    withinRollout: (share) => share !== 0,
    readManifest: async () => (state.manifests.length > 1 ? state.manifests.shift() : state.manifests[0]) ?? bundle(1),
  })
  const never = () => Promise.reject(new Error('The web road'))
  const checker = createChecker({
    bundles,
    markHealthy: () => calls.push('healthy'),
    nativeBehindWeb: async () => false,
    findWebUpdate: never,
    isOnItsWay: () => false,
    applyWeb: never,
  })
  async function ticks(count: number): Promise<void> {
    await vi.advanceTimersByTimeAsync(count * 2500)
  }
  return { ...checker, calls, state, ticks }
}

const bar = () => (byId('otabar').hidden ? '' : document.querySelector('[data-otastate]:not([hidden])')?.textContent)

async function tap(): Promise<void> {
  byId('otabtn').click()
  await vi.advanceTimersByTimeAsync(0)
}

test.each([
  ['the running bundle', bundle(2, { bundleId: 'b1' }), 'latest', []],
  ['a version that we already have', bundle(1, { bundleId: 'other' }), 'latest', []],
  ['a release for others', bundle(2, { rolloutPercentage: 0 }), 'latest', []],
  ['a bundle without a checksum', bundle(2, { checksum: '' }), 'error', ['healthy']],
  ['a new bundle', bundle(2), 'ready', ['download b2', 'next b2']],
])('a manifest that names %s', async (_, manifest, answer, expected) => {
  const { check, calls } = shell(manifest)
  expect(await Promise.all([check(false), check(false)])).toEqual([answer, 'busy'])
  expect(calls).toEqual(expected)
})

test('the offer waits for five idle seconds, and goes when the release is withdrawn', async () => {
  const { check, ticks, calls, state } = shell(bundle(2))
  window.ewBusy = () => true
  await check(false)
  await ticks(5)
  window.ewBusy = () => false
  await ticks(2)
  expect(bar()).toBe('')
  await ticks(1)
  expect(bar()).toBe('ready')

  await check(false)
  state.manifests = [bundle(2, { rolloutPercentage: 0 })]
  expect([await check(false), bar()]).toEqual(['latest', ''])
  expect(calls).toEqual(['download b2', 'next b2', 'next b1'])
})

test.each([
  ['comes at last', 5, ['', 'ready']],
  ['never comes', Number.POSITIVE_INFINITY, ['', '']],
])('in a browser the offer waits for a release that %s, but not for ever', async (_, ticksToCome, expected) => {
  const endsAt = Date.now() + ticksToCome * 2500
  const { check } = createChecker({
    markHealthy() {},
    nativeBehindWeb: async () => false,
    findWebUpdate: async () => true,
    isOnItsWay: () => Date.now() < endsAt,
    applyWeb: async () => {},
  })
  await check(false)
  const seen = []
  for (const ms of [10_000, 2500]) {
    await vi.advanceTimersByTimeAsync(ms)
    seen.push(bar())
  }
  expect(seen).toEqual(expected)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(bar()).toBe('ready')
})

test('a tap goes to the newest bundle; a page that outlives it says so, and a second tap tries again', async () => {
  const { check, ticks, calls, state } = shell(bundle(2), bundle(2), bundle(3))
  await check(false)
  await ticks(2)
  await tap()
  await tap()
  expect([bar(), await check(false)]).toEqual(['applying', 'updating'])
  expect(calls.splice(0)).toEqual(['download b2', 'next b2', 'download b3', 'next b3', 'reload'])

  // The folder has changed, but this is still the old page.
  state.running = 'b3'
  await ticks(4)
  expect(bar()).toBe('failed')

  state.running = 'b1'
  await tap()
  state.running = 'b3'
  window.ewAppVer = 'v3'
  await ticks(4)
  expect([bar(), calls]).toEqual(['', ['reload']])
})

test('a manifest that never settles fails the switch', async () => {
  const { check, calls } = shell(...Array.from({ length: 20 }, (_, n) => bundle(n + 2)))
  expect([await check(true), bar()]).toEqual(['error', 'failed'])
  expect(calls).not.toContain('reload')
})

test.each([
  ['untouched', 'updating', ['download b2', 'next b2', 'reload']],
  ['touched before', 'deferred', []],
  ['touched during the download', 'ready', ['download b2', 'next b2']],
])('at a gate that is %s the check answers "%s"', async (when, answer, expected) => {
  const { check, noteTouch, calls, state } = shell(bundle(2))
  byId('authgate').className = 'show'
  if (when === 'touched before') noteTouch()
  if (when === 'touched during the download') state.onDownload = noteTouch
  expect([await check(false), calls]).toEqual([answer, expected])
})
