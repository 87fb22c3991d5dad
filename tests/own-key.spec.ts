/** The cloud assistant on the person's own provider key: the key goes out once, and the screen follows the cloud. */

import { openSettings, tracesOf } from './support/account'
import { type Cloud, type Device, expect, stopClock, test, textOf } from './support/journey'

const CLAUDE_KEY = 'sk-ant-0123456789-good'
const OTHER_KEY = 'ds-0123456789-0123456'
const SENT = 'Sent — waiting for the cloud to confirm…'

async function openForm(device: Device): Promise<void> {
  await openSettings(device)
  await device.page.click('#setpg-quota')
  await device.page.click('#brainbyo')
}

async function connect({ page }: Device, key: string): Promise<void> {
  await page.fill('#brainkey', key)
  await page.click('#brainkeysave')
}

/** Gives what brings the line back. */
async function connectWithoutLine(device: Device, { faults }: Cloud, key: string): Promise<() => void> {
  await openForm(device)
  const comeBack = faults.refuse()
  faults.drop()
  await device.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await connect(device, key)
  return comeBack
}

/** Both keys are saved, and Claude's is in use. */
function saveKeys({ me }: Cloud): void {
  Object.assign(me.keyMasks, { claude: '…good', deepseek: '…3456' })
  me.byoKey = { set: true, provider: 'claude', model: 'claude-opus-4-5', saved: ['claude', 'deepseek'] }
}

test('a key is too short, refused, and then taken', async ({ phone, desktop, cloud }) => {
  const { page } = phone
  await openSettings(desktop)
  await openForm(phone)
  await page.selectOption('#brainprov', 'deepseek')
  await connect(phone, ` ${OTHER_KEY.slice(0, 19)} `)
  await textOf(phone, '#brainprovhint').toBe('✓ Using the provider you picked: DeepSeek')

  // A blank before it must not send Claude's key to the provider that happens to be shown.
  await page.fill('#brainkey', ' sk-ant-0123456789-bad')
  await textOf(phone, '#brainprovhint').toBe('✓ Detected: Claude')
  await page.selectOption('#brainprov', 'deepseek')
  await textOf(phone, '#brainprovhint').toBe('✓ Using the provider you picked: DeepSeek')
  await connect(phone, 'sk-ant-0123456789-bad')
  await cloud.until('error')
  cloud.change(() => {})
  await textOf(phone, '#setpg-quota').toBe('Use the included quota')
  await textOf(phone, '#brainbyostatus').toBe('❌ Not connected · Claude did not accept this key.')

  await page.selectOption('#brainmodelsel', 'claude-haiku-4-5')
  // As it comes out of a mail that broke its line.
  await connect(phone, CLAUDE_KEY.replace('-0123', '-01 \u200b23'))
  await textOf(phone, '#brainbyostatus').toBe('🔗 Haiku 4.5 · connected — your key from here on')
  expect(cloud.journal.frames('byo_key')).toMatchObject([
    { provider: 'claude' },
    { key: CLAUDE_KEY, provider: 'claude', model: 'claude-haiku-4-5' },
  ])
  expect(await tracesOf(phone, ['0123456789'])).toEqual([])
  await textOf(desktop, '#setpg-quota').toBe('Use my own API key')

  cloud.script(({ say }) => say('Done'))
  await desktop.page.click('#metab-back-chat')
  await desktop.open('assistant')
  await desktop.say('Hello')
  await textOf(phone, '#brainbyostatus').toBe('✓ Haiku 4.5')

  await page.click('#brainfree')
  await textOf(phone, '#brainpickgrp .on').toContain('Use the included quota')
  await desktop.page.locator('#byoqbar').waitFor({ state: 'hidden' })
  expect(cloud.me.byoKey).toEqual({ set: false, saved: ['claude'] })
})

test('after the included quota, a saved key and its model are used again without a choice', async ({
  phone,
  cloud,
}) => {
  saveKeys(cloud)
  cloud.me.byoKey.model = 'claude-haiku-4-5'
  const { page } = phone
  await openForm(phone)
  await page.click('#brainfree')
  await expect.poll(() => cloud.me.byoKey.set).toBe(false)
  await phone.reload()
  await openForm(phone)
  await textOf(phone, '#brainprov').toContain('Claude · saved')
  await page.click('#brainkeysave')
  await textOf(phone, '#brainbyostatus').toContain('connected — your key from here on')
  expect(cloud.me.byoKey).toMatchObject({ set: true, provider: 'claude', model: 'claude-haiku-4-5' })
})

test('what is picked while a new key waits for the line holds once it has come', async ({ phone, cloud }) => {
  const comeBack = await connectWithoutLine(phone, cloud, CLAUDE_KEY)
  await phone.page.selectOption('#brainmodelsel', 'claude-haiku-4-5')
  comeBack()
  await textOf(phone, '#brainbyostatus').toBe('🔗 Haiku 4.5 · connected — your key from here on')
  expect(cloud.me.byoKey).toMatchObject({ provider: 'claude', model: 'claude-haiku-4-5' })
})

test.for(['a reload', 'the included quota'])(
  'a new key that %s cuts off is not lost without a word',
  async (end, { phone, cloud }) => {
    saveKeys(cloud)
    const { page } = phone
    const comeBack = await connectWithoutLine(phone, cloud, 'sk-ant-0123456789-next')
    const words = 'The cloud did not confirm your new API key — enter it again'
    if (end === 'a reload') {
      await page.evaluate(() => void window.ewMayReload?.())
      await page.getByText('After the switch you would have to enter it again.').waitFor()
      comeBack()
      await phone.reload()
    } else {
      await page.click('#brainfree')
      comeBack()
    }
    await expect.poll(phone.toast).toBe(words)
    if (end === 'a reload') await openForm(phone)
    else await page.click('#brainbyo')
    await textOf(phone, '#brainbyostatus').toBe(`❌ Not connected · ${words}`)
    expect([cloud.me.keyMasks.claude, await tracesOf(phone, ['0123456789'])]).toEqual(['…good', []])
  },
)

test('a key that arrived just before the reload is not called lost', async ({ phone, cloud }) => {
  await openForm(phone)
  cloud.faults.lose('pong', 9)
  await connect(phone, CLAUDE_KEY)
  await expect.poll(() => cloud.me.byoKey.set).toBe(true)
  expect(await phone.stored('ew_key_under_way')).toContain('claude')
  await phone.reload()
  await expect.poll(() => phone.stored('ew_key_under_way')).toBeNull()
  await openForm(phone)
  await textOf(phone, '#brainbyostatus').toContain('connected — your key from here on')
})

test('a new key that a dead line took arrives over the next one, and only then counts as connected', async ({
  phone,
  cloud,
}) => {
  saveKeys(cloud)
  await openForm(phone)
  const comeBack = cloud.faults.refuse()
  cloud.faults.halfOpen()
  await connect(phone, 'sk-ant-0123456789-next')
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await textOf(phone, '#brainbyostatus').toContain(SENT)
  await phone.page.click('#brainkeysave')
  comeBack()
  await expect.poll(() => cloud.me.keyMasks.claude).toBe('…next')
  await textOf(phone, '#brainbyostatus').toContain('connected — your key from here on')
  expect(await phone.stored('ew_key_under_way')).toBeNull()
  expect(await tracesOf(phone, ['0123456789'])).toEqual([])
})

test('the chip: never answered, refused, and confirmed', async ({ device, cloud }) => {
  saveKeys(cloud)
  const phone = await device({ fakeClock: true })
  const { page } = phone
  const chipIs = (kind: string, model: string) =>
    page.locator(`#byoqchip[data-kind="${kind}"]`, { hasText: model }).waitFor()
  async function pickHaiku(): Promise<void> {
    await page.click('#byoqchip')
    await page.getByRole('option', { name: 'Haiku 4.5' }).click()
  }
  await phone.open('assistant')
  await stopClock(phone)
  cloud.faults.lose('byo_key', 2)

  await pickHaiku()
  await chipIs('sending', 'Haiku 4.5')
  await pickHaiku()
  await page.clock.fastForward(25_000)
  await expect.poll(phone.toast).toBe('No reply from the cloud in 25 s — tap it again')
  await phone.connected()

  await pickHaiku()
  cloud.faults.send({ type: 'error', where: 'byo_key', msg: 'Not today.' })
  await chipIs('fail', 'Opus 4.5')
  cloud.change(() => {})
  await expect.poll(() => phone.stored('ew_backend')).toContain('claude-opus-4-5')

  await pickHaiku()
  await chipIs('set', 'Haiku 4.5')
  await expect.poll(phone.toast).toBe('Switched to Haiku 4.5 (next turn)')
  await phone.open('agent:atlas')
  expect(await page.isVisible('#byoqbar')).toBe(false)
})

test('a saved key is switched to at once, and forgotten with two taps', async ({ device, cloud }) => {
  saveKeys(cloud)
  const phone = await device()
  const { page } = phone
  await openForm(phone)
  await page.click('#brainforget')
  await page.selectOption('#brainprov', 'deepseek')
  await textOf(phone, '#brainprov').toBe('Claude · savedDeepSeek · in use')
  await page.selectOption('#brainmodelsel', '__custom__')
  await page.keyboard.type('deepseek-reasoner\n')
  await textOf(phone, '#brainbyostatus').toContain('deepseek-reasoner · connected')
  expect(cloud.journal.frames('byo_key').map(({ model }) => model)).toEqual(['deepseek-chat', 'deepseek-reasoner'])

  cloud.faults.lose('byo_key')
  await page.click('#brainforget')
  await page.getByRole('button', { name: 'Tap again to really delete it' }).click()
  await textOf(phone, '#brainprovsay').toBe(SENT)
  cloud.faults.send({ type: 'error', where: 'byo_key_kept', msg: 'It is still there.' })
  await textOf(phone, '#brainprovsay').toBe('It is still there.')

  for (const _ of ['ask', 'confirm']) await page.click('#brainforget')
  await textOf(phone, '#brainprovsay').toBe("That provider's key has been deleted")
  expect(await page.isVisible('#brainforget')).toBe(false)
  await connect(phone, OTHER_KEY)
  await page.locator('#brainforget').waitFor()
  expect(await page.textContent('#brainprovsay')).toBe('')
})

test.for([
  ['another provider is chosen after it', 'deepseek', { set: true, provider: 'deepseek', saved: ['deepseek'] }],
  ['another model was chosen before it', '', { set: false, saved: ['deepseek'] }],
  ['a new one waited to take its place', '', { set: false, saved: ['deepseek'] }],
] as const)(
  'a key that is forgotten without a line is deleted all the same: %s',
  async ([how, chosen, left], { cloud, phone }) => {
    saveKeys(cloud)
    const { page } = phone
    await openForm(phone)
    const comeBack = cloud.faults.refuse()
    cloud.faults.drop()
    await page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
    if (how.startsWith('a new one')) await connect(phone, 'sk-ant-0123456789-next')
    else if (!chosen) await page.selectOption('#brainmodelsel', 'claude-haiku-4-5')
    await page.click('#brainforget')
    await page.getByRole('button', { name: 'Tap again to really delete it' }).click()
    await textOf(phone, '#brainprovsay').toBe('Waiting to send')
    if (chosen) await page.selectOption('#brainprov', chosen)
    comeBack()
    await expect.poll(() => cloud.me.byoKey).toMatchObject(left)
    expect(cloud.me.byoKey.saved).toEqual(['deepseek'])
    await textOf(phone, '#setpg-quota').toBe(chosen ? 'Use my own API key' : 'Use the included quota')
    await expect.poll(() => page.getByText('waiting for the cloud').count()).toBe(0)
  },
)

test.for(['in use', 'only saved', 'in use, and the line is back'])(
  'a key that was forgotten without a line, %s, takes no newer one along that another device has entered since',
  async (how, { cloud, phone, desktop }) => {
    saveKeys(cloud)
    if (how === 'only saved') cloud.me.byoKey = { set: false, saved: ['claude', 'deepseek'] }
    const { page } = phone
    const forget = async () => {
      await page.click('#brainforget')
      await page.getByRole('button', { name: 'Tap again to really delete it' }).click()
    }
    await openForm(phone)
    await openForm(desktop)
    const comeBack = cloud.faults.refuse(Infinity, phone)
    cloud.faults.drop(phone)
    await page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
    if (!how.endsWith('back')) await forget()
    await connect(desktop, 'sk-ant-0123456789-next')
    await expect.poll(() => cloud.me.keyMasks.claude).toBe('…next')

    const showState = cloud.faults.hold('dashboard', undefined, phone)
    comeBack()
    await page.locator('#condot.connected').waitFor({ state: 'attached' })
    if (how.endsWith('back')) await forget()
    showState()
    await expect.poll(() => page.textContent('#brainprovsay')).toBe('')
    cloud.change(() => {})
    await textOf(phone, '#brainbyostatus').toContain('connected — your key from here on')
    expect([cloud.me.keyMasks.claude, cloud.journal.frames('byo_key').length]).toEqual(['…next', 1])

    await forget()
    await textOf(phone, '#brainprovsay').toBe("That provider's key has been deleted")
  },
)

test('"Not connected" ends once another device has connected a good key', async ({ cloud, phone, desktop }) => {
  saveKeys(cloud)
  await openForm(phone)
  await openForm(desktop)
  await connect(phone, 'sk-ant-0123456789-bad')
  await cloud.until('error')
  cloud.change(() => {})
  await textOf(phone, '#brainbyostatus').toBe('❌ Not connected · Claude did not accept this key.')
  await connect(desktop, 'sk-ant-0123456789-next')
  await textOf(phone, '#brainbyostatus').toContain('connected — your key from here on')
})

test('when the way back is lost, the screen admits that the key is still billed', async ({ device, cloud }) => {
  saveKeys(cloud)
  const phone = await device({ fakeClock: true })
  await openForm(phone)
  await stopClock(phone)
  cloud.faults.lose('byo_key')
  await phone.page.click('#brainfree')
  await textOf(phone, '#setpg-quota').toBe('Use the included quota')
  await phone.connected()
  await phone.page.clock.fastForward(10_000)
  cloud.change(() => {})
  await textOf(phone, '#setpg-quota').toBe('Use my own API key')
})

test('a token refused in the own-key mode brings the gate, and leaves nothing behind', async ({ device, cloud }) => {
  saveKeys(cloud)
  const phone = await device()
  await openForm(phone)
  await phone.page.fill('#brainkey', CLAUDE_KEY)
  cloud.faults.token({ revoke: true })
  cloud.faults.close(1008, 'auth')
  await phone.page.locator('#authgate .authview.on').waitFor()
  expect(await tracesOf(phone, [CLAUDE_KEY, 'Opus', 'claude-opus', '"byo"'])).toEqual([])
  await phone.reload()
  await phone.page.locator('#authgate .authview.on').waitFor()
})
