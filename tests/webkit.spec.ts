/** One short journey in the iPhone's engine. A block adds a step to it where WebKit could differ. */

import { PASSWORD } from './support/account'
import { file, longPdf } from './support/files'
import { type Cloud, expect } from './support/journey'
import { MICROPHONE_SCRIPT } from './support/microphone'
import { installRecorder, level } from './support/output-recorder'
import { KEY, test, type WebKit } from './support/webkit'

const DRAFT = 'a draft that needs one more line when the window narrows'

/**
 * WebKit's sound on Linux is at times silent, or locks up for good: its main thread stops a sound graph whose worklet
 * waits for the main thread. Phones have another. So this journey, of half a minute, may start once more.
 */
const ONCE_MORE = { timeout: 150_000, retry: { count: 1, condition: /^Test timed out|^No "stt" frame/ } }

// The steps share one page and one sign-in, so their order matters: readAChange returns to the
// assistant's thread for those after it, and the draft that growTheComposer leaves unsent is among
// the texts signOutAndUndo must not find again.
test('in WebKit a person signs in, talks, and leaves nothing behind', ONCE_MORE, async ({ webkit, cloud }) => {
  await signIn(webkit, cloud)
  await readAReply(webkit)
  await readAChange(webkit, cloud)
  await growTheComposer(webkit)
  await lookAtFiles(webkit, cloud)
  await speakAndListen(webkit, cloud)
  await signOutAndUndo(webkit)
  await startWithoutALine(webkit, cloud)
})

async function signIn(webkit: WebKit, cloud: Cloud): Promise<void> {
  cloud.script((turn) => turn.say(`${'A line.\n\n'.repeat(30)}Run \`make\` now.`))
  await webkit.visit()
  await webkit.resize(900, 800)
  await webkit.type('#authEmail', cloud.me.email)
  await webkit.type('#authPw', PASSWORD + KEY.enter)
  await webkit.waitFor('body:not(:has(#authgate.show))')
  await webkit.click('.chatrow[data-k="assistant"]')
  await webkit.click('#vtoggle')
}

async function readAReply(webkit: WebKit): Promise<void> {
  await webkit.type('#ta', `Hello${KEY.enter}`)
  await webkit.click('#consent_agree')
  await webkit.waitFor('#log .bubble.cc', 'now.')
  // Compares the middle heights of the code and of the sign beside it. If one of them is missing,
  // Number(undefined) gives NaN, which fails the check below too.
  const pxBelowItsCode = await webkit.run(() => {
    const [code, sign] = Array.from(document.querySelectorAll('#log :is(.md-icode, .md-icopy)'), (el) => {
      const { top, bottom } = el.getBoundingClientRect()
      return (top + bottom) / 2
    })
    return Math.abs(Number(sign) - Number(code))
  })
  expect(pxBelowItsCode).toBeLessThan(3)
}

/** Its rows are drawn as they come near. */
async function readAChange(webkit: WebKit, cloud: Cloud): Promise<void> {
  const lines = Array.from({ length: 300 }, (_, n) => `+line ${n + 1}`)
  // The step's u points to this entry, so it is stored before the message is sent.
  cloud.me.work.edits.set('u1', { id: 'u1', st: 'ok', hunks: [{ os: 0, ol: 0, ns: 1, nl: 300, lines }] })
  cloud.say('agent:atlas', { text: 'Written.', work: { steps: [{ t: 'Write', a: 'a.ts', u: 'u1' }] } })
  await webkit.click('#backtolist')
  await webkit.click('.chatrow[data-k="agent:atlas"]')
  await webkit.click('.wk-dl[aria-label^="a.ts"]')
  await webkit.waitFor('.wkd-l')
  await webkit.run(() => document.querySelector('.wkd-b')?.scrollTo(0, 100_000))
  await webkit.waitFor('.wkd-rows', 'line 300')
  await webkit.click('.wkd-x')
  await webkit.click('#backtolist')
  await webkit.click('.chatrow[data-k="assistant"]')
}

async function growTheComposer(webkit: WebKit): Promise<void> {
  // For the log this is the distance from its end: 2000 high, 600 shown and scrolled to 1400 gives
  // 0. For the field scrollTop is left out, so 0 means that its whole text fits.
  const pxOutOfSight = (id: string) => {
    const { scrollHeight = 0, clientHeight = 0, scrollTop = 0 } = document.getElementById(id) ?? {}
    return Math.round(scrollHeight - clientHeight - (id === 'log' ? scrollTop : 0))
  }
  await webkit.type('#ta', `one${KEY.shift}${KEY.enter}`)
  await webkit.type('#ta', DRAFT)
  await expect.poll(() => webkit.run(pxOutOfSight, 'log')).toBeLessThanOrEqual(1)

  await webkit.resize(450, 800)
  // Until the page itself is narrow, the next measure could pass on the wide layout.
  await expect.poll(() => webkit.run(() => innerWidth)).toBeLessThan(500)
  await expect.poll(() => webkit.run(pxOutOfSight, 'ta')).toBeLessThanOrEqual(1)
}

async function lookAtFiles(webkit: WebKit, cloud: Cloud): Promise<void> {
  // The click on the inner link must stay in the page and raise hashchange. Then the script
  // reaches for the parent's storage, and a refusal sends the message; if the storage could be
  // read, the wait for data-told would run out.
  const tell = `<a href="#end">Go</a><p id="end"><script>
    onhashchange = () => { try { parent.localStorage.length } catch { parent.postMessage('kept out', '*') } }
    document.links[0].click()
  </script>`
  cloud.show('assistant', longPdf(2))
  cloud.show('assistant', file('page.html', 'text/html', tell))
  // Listens before the file is run, as its message comes once, and keeps the words in an attribute
  // where waitFor can see them.
  await webkit.run(() => addEventListener('message', ({ data }) => document.body.setAttribute('data-told', data)))
  await webkit.click('.filerun')
  await webkit.waitFor('body[data-told="kept out"]')
  await webkit.click('.htmlrun-x')
  await webkit.click('a[download="long.pdf"]')
  await webkit.waitFor('.cosmosdoc-words', 'Page 1')
  await webkit.click('.cosmosdoc-head .cosmosdoc-x')
}

async function speakAndListen(webkit: WebKit, cloud: Cloud): Promise<void> {
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'Sunny.', sound: level(0.3, 600) }] }))
  await webkit.run((script: string) => void Function(script)(), MICROPHONE_SCRIPT)
  await webkit.run(installRecorder)
  // Browsers want a user's gesture before sound may start, so the warm-up rides on the next click,
  // the one on #vtoggle. Capture lets it run ahead of the handlers further down the page.
  await webkit.run(() => addEventListener('click', () => microphone.warmUp(), { capture: true, once: true }))
  await webkit.click('#vtoggle')
  await webkit.click('#talkbar')
  await webkit.waitFor('#talkbar.live')
  await webkit.run(() => microphone.speak(1))
  expect((await cloud.until('stt')).durSec).toBeGreaterThan(2)
  // 0.3 is the level given to the sentence above, so finding it shows that the reply was played.
  await expect.poll(() => webkit.run(() => recording.runs.some(([heard]) => heard === 0.3))).toBe(true)
  await webkit.click('#talkbar')
  await expect.poll(() => webkit.run(() => microphone.live().length)).toBe(0)
  await webkit.click('#vtoggle')
}

async function signOutAndUndo(webkit: WebKit): Promise<void> {
  await webkit.click('#backtolist')
  await webkit.click('#cosmos-settings')
  await webkit.click('#acctLogoutBtn')
  await webkit.click('#acctLogoutBtn')
  await webkit.waitFor('#authEmail')

  // The keys for it do nothing under the driver.
  const found = await webkit.run(() =>
    ['undo', 'redo'].flatMap((command) =>
      Array.from({ length: 20 }, () => {
        // Undo goes back in steps, so it is tried twenty times, then redo as often, and the fields
        // are read after each try. Blank results are dropped, which leaves whatever came back.
        document.execCommand(command)
        const fields = document.querySelectorAll<HTMLInputElement>('#ta, #authEmail, #authPw')
        return Array.from(fields, ({ value }) => value).join('')
      }).filter(Boolean),
    ),
  )
  expect(found).toEqual([])
}

async function startWithoutALine(webkit: WebKit, cloud: Cloud): Promise<void> {
  const worker = () => webkit.run(() => navigator.serviceWorker.controller?.state)
  // The worker must control the page before the service starts to fail, or nothing could answer
  // the visit below.
  await expect.poll(worker).toBe('activated')
  cloud.faults.http(/./, { status: 503 })
  await webkit.visit()
  await webkit.waitFor('#authEmail')
}
