/** What a newcomer meets: the program behind `npm start`, and the conversation that its assistant offers. */

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { inject, onTestFinished } from 'vitest'
import { expect, test } from './support/journey'

async function startDemo() {
  const program = join(inject('buildDir'), 'dist-cloud/start.js')
  const child = spawn(process.execPath, [program], { env: { ...process.env, PORT: '0' } })
  onTestFinished(() => void child.kill())
  let printed = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (printed += chunk))
  await expect.poll(() => printed).toContain('demodemo')
  return { child, url: /http:\S+/.exec(printed)?.[0] ?? '', printed: () => printed }
}

test('a newcomer signs in with what the terminal says, and gets an answer', async ({ device }) => {
  const demo = await startDemo()
  const phone = await device({ account: null, path: null })
  const { page } = phone
  const complaints: string[] = []
  page.on('console', (message) => /warning|error/.test(message.type()) && complaints.push(message.text()))
  page.on('response', (response) => response.status() >= 400 && complaints.push(response.url()))

  await phone.visit(demo.url)
  await page.locator('#authEmail').fill('demo@uvra.test')
  await page.locator('#authPw').fill('demodemo')
  await page.locator('#authPw').press('Enter')
  await expect.poll(() => phone.row('agent:atlas').textContent()).toContain('Working')

  await phone.open('assistant')
  await phone.bubble('I am the demo assistant').waitFor()
  await phone.say('Help')
  await page.locator('#consent_agree').click()
  await phone.bubble('What to type').locator('table').waitFor()
  await phone.say('Good morning')
  await phone.bubble(/Good morning.*type help for the list/).waitFor()
  expect(await phone.bubbles()).toHaveLength(5)
  expect(complaints).toEqual([])
  expect(demo.printed()).not.toContain('crash')

  demo.child.kill('SIGINT')
  expect(await once(demo.child, 'exit')).toEqual([0, null])
})

test('"think" ends in an answer with the thoughts folded above it', async ({ phone }) => {
  await phone.open('assistant')
  await phone.say('think')
  await phone.bubble('I thought about').waitFor()
  await phone.reload()
  await phone.open('assistant')
  await phone.page.locator('#log .tk').getByRole('button').click()
  await phone.page.locator('#log').getByText('Not Friday').waitFor()
})

test('a letter and a question come once, late, and on request', async ({ cloud, phone }) => {
  const { page } = phone
  const letter = page.locator('.amsg-card', { hasText: /Atlas → Nova.*Thanks, Atlas/ })
  cloud.freeze()
  cloud.life(true)
  await phone.open('assistant')
  await cloud.skip(80_000)
  expect(cloud.journal.frames('agent_message')).toEqual([])
  await cloud.skip(15_000)
  await letter.getByRole('button').click()
  expect(cloud.journal.frames('ultra_ask_human')).toEqual([])
  await cloud.skip(90_000)
  await page.getByRole('button', { name: 'Deny' }).click()
  await cloud.skip(600_000)
  expect(cloud.journal.frames('agent_message')).toHaveLength(1)
  expect(cloud.journal.frames('ultra_ask_human')).toHaveLength(1)

  await phone.say('letter')
  await cloud.until('text')
  await cloud.skip(3000)
  await letter.getByRole('button').click()
  await phone.say('question')
  await page.getByRole('button', { name: 'Allow' }).click()
  await cloud.until('ultra_human_decision', ({ allow }) => allow === true)
})

test('a line written during "slow" waits its turn, and a second device reads the same', async ({
  cloud,
  phone,
  desktop,
}) => {
  await Promise.all([phone.open('assistant'), desktop.open('assistant')])
  cloud.freeze()
  await phone.say('slow')
  await phone.bubble('write me something meanwhile').waitFor()
  await phone.say('Milk, please')
  await phone.bubble('Milk, please').getByRole('button', { name: 'Recall' }).waitFor()

  await cloud.skip(16_000)
  expect(cloud.texts('assistant')).toHaveLength(5)
  await expect.poll(phone.bubbles).toEqual(cloud.texts('assistant'))
  await expect.poll(desktop.bubbles).toEqual(cloud.texts('assistant'))
})
