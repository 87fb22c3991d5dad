/** Every road to a release, and every way in which a release can fail: nobody ends up without the app. */

import { beforeAll } from 'vitest'
import { within } from '@/util/wait'
import { type Cloud, type Device, expect, installed, test } from './support/journey'
import { buildReleases, offered, running, untilLater, workerChanges } from './support/releases'

const WAITING = 'Written before the update'
/** In a browser that is driven, a load that falls into a change of workers can get lost, and the page with it. */
const LOST_LOAD_MS = 20_000

let built: (name: string) => string

beforeAll(async () => {
  const releases = await buildReleases()
  built = releases.built
  return releases.remove
})

interface Release {
  cloud: Cloud
  phone: Device
  /** It can be installed. One that never answers cannot. */
  comes: boolean
}

/** Each takes the person to what has just been released, as far as that lets them. */
const ROADS = {
  async 'by the bar'({ phone, comes }: Release) {
    await offered(phone)
    const { page } = phone
    const failed = page.getByText('Could not switch')
    let startsAgain = false
    page.once('load', () => (startsAgain = true))
    await page.click('#otabtn')
    if (!comes) return untilLater(phone, () => failed.isVisible())
    // On a busy machine the release may take longer than a switch waits. The bar then asks for another tap.
    const tapAgain = async () => startsAgain || ((await failed.isVisible()) && (await page.click('#otabtn')))
    const look = () => tapAgain().catch(() => false)
    async function startsOrAsks(): Promise<unknown> {
      const seen = await within(LOST_LOAD_MS, look(), 'lost')
      return seen === 'lost' ? page.reload().then(() => true) : seen
    }
    await expect.poll(startsOrAsks).toBe(true)
  },
  async 'by reopening'({ phone, comes }: Release) {
    if (comes) await workerChanges(phone)
    await phone.reload()
    if (!(await phone.stored('ew_rollback_from'))) return
    // After a failure the release before it has to start well once more.
    await untilLater(phone, async () => (await phone.stored('ew_rollback_from')) === null)
    await phone.reload()
  },
  async 'with two tabs'(release: Release) {
    const other = await release.phone.newTab()
    await other.page.locator('html[data-blocks]').waitFor()
    await ROADS['by the bar'](release)
    // It goes on as it is.
    await other.open('agent:atlas')
    await other.page.close()
  },
}

const roads = ['by the bar', 'by reopening', 'with two tabs'] as const

/** A line that the service has not had yet, and a draft, must come through whatever follows. */
async function leaveWords(cloud: Cloud, phone: Device): Promise<() => Promise<void>> {
  await phone.open('assistant')
  const admit = cloud.faults.refuse()
  cloud.faults.drop()
  // On a slow line the news takes a while, and what the old line still took would not go out again by itself.
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await phone.say(WAITING)
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain(WAITING)
  await phone.composer.fill('a draft')
  return async () => {
    await expect.poll(() => phone.composer.inputValue()).toBe('a draft')
    admit()
    await expect.poll(() => cloud.texts('assistant').filter((text) => text === WAITING)).toHaveLength(1)
  }
}

const runs = (phone: Device, version: string) => untilLater(phone, async () => (await running(phone)) === version)

test.for(roads)('a release that works, %s', async (road, { cloud, device }) => {
  const phone = await installed(device({ worker: true, fakeClock: true }))
  const wordsAreThere = await leaveWords(cloud, phone)
  cloud.faults.release(built('v2'))
  await ROADS[road]({ cloud, phone, comes: true })
  await expect.poll(() => running(phone)).toBe('v2')
  await wordsAreThere()
})

test.for(roads)(
  'two releases in a row that throw at their start, %s',
  async (road, { cloud, device, expectedErrors }) => {
    expectedErrors.push(/A broken release/, /boot_stall/, /web_rollback/)
    const phone = await installed(device({ worker: true, fakeClock: true }))
    const wordsAreThere = await leaveWords(cloud, phone)
    for (const version of ['v2', 'v3']) {
      cloud.faults.release(built(version), { broken: true })
      await ROADS[road]({ cloud, phone, comes: true })
      await untilLater(phone, async () => (await phone.stored('ew_rollback_from')) === `echowell-${version}`)
      await runs(phone, 'v1')
    }
    await wordsAreThere()
  },
)

test.for(roads)('a release that never answers, %s', async (road, { cloud, device }) => {
  const phone = await installed(device({ worker: true, fakeClock: true }))
  const wordsAreThere = await leaveWords(cloud, phone)
  cloud.faults.http(/^\/assets\/app-/, { hang: true })
  cloud.faults.release(built('v2'))
  await ROADS[road]({ cloud, phone, comes: false })
  await runs(phone, 'v1')
  await wordsAreThere()
})

test('a page that died with its only release takes the mend as soon as that is out', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/A broken release/, /boot_stall/)
  const endBroken = cloud.faults.release(built('v2'), { broken: true })
  const phone = await device({ worker: true, fakeClock: true, path: null })
  await phone.visit()
  expect(await running(phone)).toBeUndefined()
  endBroken()
  cloud.faults.release(built('v3'))
  await runs(phone, 'v3')
})
