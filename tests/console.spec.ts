/** What the page offers to a console. */

import { expect, test } from './support/journey'

test('every page has the rules, and only a device in debug mode has the handles', async ({ phone, device, cloud }) => {
  const rules =
    "[ReadState.readSum(2, 3), ReadState.unreadHint(), __urlTail('https://a.test/voice/1.wav'), '__ewChain' in window]"
  expect(await phone.page.evaluate(rules)).toEqual([5, 'read.unread_hint', '/voice/1.wav', false])

  const debugged = await device({ storage: { ew_debug: '1' } })
  const run = (script: string) => debugged.page.evaluate(script)
  await debugged.open('assistant')
  cloud.hear('spoken from the console')
  await run('__ewChain.pushVoice()')
  await debugged.bubble('spoken from the console').waitFor()
  expect(await run('[__ewChain.pendingVoiceSize(), __ewChain.voiceRetrySize()]')).toEqual([0, 0])

  const line = "__ewHist.view().find((entry) => entry.r === 'me' && entry.seq && entry.text.includes('the console'))"
  await debugged.page.waitForFunction(line)
  expect(await run(`__ewHist.probe.jumpTo(${line})`)).toBe(true)
  expect(await run(`__ewHist.probe.del(${line})`)).toMatchObject({ ok: true })
  expect(await run(line)).toBeUndefined()

  await run("__ewChain.switchLocal('agent:atlas'), __ewChain.switchBrain('assistant')")
  expect(await run('__ewChain.curBrain()')).toBe('agent:atlas')
})
