/** One short journey in the engines of the iPhone and of Firefox. A block adds a step to it where they could differ. */

import { PASSWORD } from './support/account'
import { file, longPdf } from './support/files'
import { type Cloud, expect } from './support/journey'
import { MICROPHONE_SCRIPT } from './support/microphone'
import { type Browser, KEY, test } from './support/other-engines'
import { installRecorder, level } from './support/output-recorder'

const DRAFT = 'a draft that needs one more line when the window narrows'

// The steps share one browser and one cloud, and each starts where the one before ended. Both the
// draft and the open assistant chat are handed on, so a new step has to leave them as it found
// them.
for (const engine of ['WebKit', 'Firefox'] as const) {
  test(`in ${engine} a person signs in, writes, and leaves nothing behind`, async ({ open, cloud }) => {
    const browser = await open(engine)
    await signIn(browser, cloud)
    await readAReply(browser)
    await readAChange(browser, cloud)
    await growTheComposer(browser)
    await leaveAndComeBack(browser)
    await lookAtFiles(browser, cloud)
    // On Linux, WebKit's main thread locks up for good where it stops a sound graph whose worklet waits for that thread.
    if (engine === 'Firefox') await speakAndListen(browser, cloud)
    await signOutAndUndo(browser)
    await startWithoutALine(browser, cloud)
  })
}

async function signIn(browser: Browser, cloud: Cloud): Promise<void> {
  // The reply is set before anything is sent. Its thirty paragraphs make the log long enough to
  // scroll, and `make` gives readAReply a piece of inline code to measure.
  cloud.script((turn) => turn.say(`${'A line.\n\n'.repeat(30)}Run \`make\` now.`))
  await browser.visit()
  await browser.resize(900, 800)
  await browser.type('#authEmail', cloud.me.email)
  await browser.type('#authPw', PASSWORD + KEY.enter)
  // The driver waits for something to be there, so the closing of the gate is put as a body that
  // does not contain it.
  await browser.waitFor('body:not(:has(#authgate.show))')
  await browser.click('.chatrow[data-k="assistant"]')
  await browser.click('#vtoggle')
}

async function readAReply(browser: Browser): Promise<void> {
  await browser.type('#ta', `Hello${KEY.enter}`)
  await browser.click('#consent_agree')
  // The reply ends in "now.", so it has arrived whole before anything is measured.
  await browser.waitFor('#log .bubble.cc', 'now.')
  const pxBelowItsCode = await browser.run(() => {
    const [code, sign] = Array.from(document.querySelectorAll('#log :is(.md-icode, .md-icopy)'), (el) => {
      const { top, bottom } = el.getBoundingClientRect()
      return (top + bottom) / 2
    })
    // Compares the middles of the code and its copy sign. If either is missing the result is NaN,
    // which is not less than 3, so the check fails.
    return Math.abs(Number(sign) - Number(code))
  })
  expect(pxBelowItsCode).toBeLessThan(3)
}

/** Its rows are drawn as they come near. */
async function readAChange(browser: Browser, cloud: Cloud): Promise<void> {
  const lines = Array.from({ length: 300 }, (_, n) => `+line ${n + 1}`)
  // The step in the message below finds this edit through the id `u1`.
  cloud.me.work.edits.set('u1', { id: 'u1', st: 'ok', hunks: [{ os: 0, ol: 0, ns: 1, nl: 300, lines }] })
  cloud.say('agent:atlas', { text: 'Written.', work: { steps: [{ t: 'Write', a: 'a.ts', u: 'u1' }] } })
  await browser.click('#backtolist')
  await browser.click('.chatrow[data-k="agent:atlas"]')
  await browser.click('.wk-dl[aria-label^="a.ts"]')
  await browser.waitFor('.wkd-l')
  // Far more than the height of the rows, which the browser cuts down to the end of the list.
  await browser.run(() => document.querySelector('.wkd-b')?.scrollTo(0, 100_000))
  await browser.waitFor('.wkd-rows', 'line 300')
  // Back to the assistant's chat, where the next step types.
  await browser.click('.wkd-x')
  await browser.click('#backtolist')
  await browser.click('.chatrow[data-k="assistant"]')
}

async function growTheComposer(browser: Browser): Promise<void> {
  // Runs in the page, so the id comes in as an argument. For the log, what has been scrolled past
  // is taken off, which leaves the distance to its end. The field has to show all its text, so
  // there any overflow counts.
  const pxOutOfSight = (id: string) => {
    const { scrollHeight = 0, clientHeight = 0, scrollTop = 0 } = document.getElementById(id) ?? {}
    return Math.round(scrollHeight - clientHeight - (id === 'log' ? scrollTop : 0))
  }
  await browser.type('#ta', `one${KEY.shift}${KEY.enter}`)
  await browser.type('#ta', DRAFT)
  // The field has grown by a line and taken height from the log, which must still stand at its
  // end.
  await expect.poll(() => browser.run(pxOutOfSight, 'log')).toBeLessThanOrEqual(1)

  await browser.resize(450, 800)
  // A window may not become as narrow as asked, so up to 500 will do. Without this wait the field
  // could be measured at its old width and pass before the draft wraps.
  await expect.poll(() => browser.run(() => innerWidth)).toBeLessThanOrEqual(500)
  await expect.poll(() => browser.run(pxOutOfSight, 'ta')).toBeLessThanOrEqual(1)
}

async function leaveAndComeBack(browser: Browser): Promise<void> {
  await browser.visit('/privacy.html')
  await browser.goBack()
  // The line break and the draft from growTheComposer must both survive a visit to another page.
  await expect.poll(() => browser.run(() => document.querySelector('textarea')?.value)).toBe(`one\n${DRAFT}`)
}

async function lookAtFiles(browser: Browser, cloud: Cloud): Promise<void> {
  // The page reports twice. On loading it follows its own link and reaches for the parent's
  // storage, and "kept out" is posted if that throws. On a click it tries both ways of copying,
  // and "copied nothing" is posted if both fail. Where one succeeds no message comes, and the wait
  // for it runs out.
  const tell = `<a href="#end">Go</a><p id="end"><script>
    onhashchange = () => { try { parent.localStorage.length } catch { parent.postMessage('kept out', '*') } }
    document.links[0].click()
    onclick = async () => {
      const isCopied = await navigator.clipboard.writeText('trap').then(() => true, () => document.execCommand('copy'))
      if (!isCopied) parent.postMessage('copied nothing', '*')
    }
  </script>`
  cloud.show('assistant', longPdf(2))
  cloud.show('assistant', file('page.html', 'text/html', tell))
  // This has to listen before the file is run, as the first message comes without a click.
  await browser.run(() => addEventListener('message', ({ data }) => document.body.setAttribute('data-told', data)))
  await browser.click('.filerun')
  await browser.waitFor('body[data-told="kept out"]')
  // A real click, since browsers tie copying to an action of the user: the page gets its best
  // chance, and still must not copy.
  await browser.click('.htmlrun-frame')
  await browser.waitFor('body[data-told="copied nothing"]')
  await browser.click('.htmlrun-x')
  await browser.click('a[download="long.pdf"]')
  await browser.waitFor('.cosmosdoc-words', 'Page 1')
  await browser.click('.cosmosdoc-head .cosmosdoc-x')
}

async function speakAndListen(browser: Browser, cloud: Cloud): Promise<void> {
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'Sunny.', sound: level(0.3, 600) }] }))
  // The script arrives as text and is made into a function in the page. `void` drops its result,
  // so nothing has to travel back.
  await browser.run((script: string) => void Function(script)(), MICROPHONE_SCRIPT)
  await browser.run(installRecorder)
  // Flips the switch that signIn clicked once. The last line of this step clicks it again, so
  // signing out starts from the same state in both engines.
  await browser.click('#vtoggle')
  await browser.click('#talkbar')
  await browser.waitFor('#talkbar.live')
  await browser.run(() => microphone.speak(1))
  expect((await cloud.until('stt')).durSec).toBeGreaterThan(2)
  // 0.3 is the level given to the sentence above, so hearing it means that the reply itself was
  // played.
  await expect.poll(() => browser.run(() => recording.runs.some(([heard]) => heard === 0.3))).toBe(true)
  await browser.click('#talkbar')
  // Once the talk is ended, no microphone may stay open.
  await expect.poll(() => browser.run(() => microphone.live().length)).toBe(0)
  await browser.click('#vtoggle')
}

async function signOutAndUndo(browser: Browser): Promise<void> {
  await browser.click('#backtolist')
  await browser.click('#cosmos-settings')
  await browser.click('#acctLogoutBtn')
  await browser.click('#acctLogoutBtn')
  await browser.waitFor('#authEmail')

  // The keys for it do nothing under the driver.
  const found = await browser.run(() =>
    ['undo', 'redo'].flatMap((command) =>
      Array.from({ length: 20 }, () => {
        // Twenty steps back and twenty forward, with the three fields read after each one. Empty
        // readings are filtered out, so an empty array means that no draft, address or password
        // came back at any step.
        document.execCommand(command)
        const fields = document.querySelectorAll<HTMLInputElement>('#ta, #authEmail, #authPw')
        return Array.from(fields, ({ value }) => value).join('')
      }).filter(Boolean),
    ),
  )
  expect(found).toEqual([])
}

async function startWithoutALine(browser: Browser, cloud: Cloud): Promise<void> {
  // In WebKit the `state` of a worker that serves the page at times still says "installing", and never changes.
  await expect.poll(() => browser.run(() => navigator.serviceWorker.controller !== null)).toBe(true)
  // Answers every request with an error from here on, which is why this step comes last. The
  // worker has to be in control before that, as the sign-in form must now appear without the
  // cloud's help.
  cloud.faults.http(/./, { status: 503 })
  await browser.visit()
  await browser.waitFor('#authEmail')
}
