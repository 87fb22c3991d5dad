/** A walk through the screens as a newcomer takes it: no dead end, a quiet console, and nothing serious for axe. */

import { type Finding, findings } from './support/axe'
import { caller } from './support/call'
import { pick, picture } from './support/files'
import { expect, test } from './support/journey'

/** A voice message and an edited file are named by what a tap does; their length and line counts are left unsaid. */
function matters({ rule, impact, html }: Finding): boolean {
  // The pattern is tied to the start of the markup, so `<div class="wk-f open">` is excused while
  // `<div class="cc voice">` still counts, as does any other rule on the same element.
  if (rule === 'label-content-name-mismatch' && /^<div class="(voice|wk-f)\b/.test(html)) return false
  return impact === 'serious' || impact === 'critical'
}

// Each entry becomes its own test, with its fields filled into the title, as in "the tour on a
// dark phone".
test.for([
  { size: 'phone', colorScheme: 'dark' },
  { size: 'desktop', colorScheme: 'light' },
] as const)('the tour on a $colorScheme $size', async (look, { cloud, device }) => {
  const person = await caller(device, look)
  const { page } = person
  // Console messages and axe findings share this list, which is checked once at the end, so one
  // run reports them together.
  const complaints: string[] = []
  page.on('console', (message) => /warning|error/.test(message.type()) && complaints.push(message.text()))
  // Colours are judged at rest, not halfway through a fade.
  await page.emulateMedia({ reducedMotion: 'reduce' })

  // The selector decides when to look and labels the complaint; `findings` is handed the whole
  // page.
  async function lookAt(selector: string): Promise<void> {
    await page.locator(selector).first().waitFor()
    // Finished or paused animations pass, and so does an empty list, but one that loops forever
    // would hold this until it times out.
    await page.waitForFunction(() => document.getAnimations().every(({ playState }) => playState !== 'running'))
    for (const { rule, html } of (await findings(page)).filter(matters)) complaints.push(`${selector}: ${rule} ${html}`)
  }

  async function lookInto(key: string, selector: string): Promise<void> {
    await page.locator(key).first().click()
    await lookAt(selector)
    await page.keyboard.press('Escape')
  }

  await lookAt('#welcome')
  cloud.hear('What is on my calendar tomorrow?')
  await person.startCall()
  await person.mic.speak()
  await cloud.until('reply_end')
  await lookAt('#log .cc .voice')
  await person.button.click()
  await person.expectIdle()

  await page.click('#vtoggle')
  await pick(person, picture('garden.png'))
  await lookAt('.attachcell')
  await person.say('From the garden')
  await person.bubble('I got').waitFor()
  await lookInto('#log img', '#viewer')
  await lookInto('#compose-plus', '[data-action="file"]')
  await lookInto('#histsearch', '.cdpsheet')

  cloud.freeze()
  await person.open('agent:atlas')
  // The message below waits until the cloud has been told which view is open.
  await cloud.until('client_presence', ({ view }) => view === 'agent:atlas')
  await person.say('Add a note about the opening hours')
  await cloud.until('text', ({ brain }) => brain === 'agent:atlas')
  await cloud.skip(1500)
  await lookAt('.awl-tx')
  await cloud.skip(5000)
  await lookAt('.wk-sum')
  await lookInto('[aria-label$="See what changed"]', '.wkd-l')
  await lookInto('#ringbtn', '#usheet')
  await lookInto('#modelchip', '.mdlrow')
  await lookInto('#chat-head-settings', '#agentset')

  // Not awaited here, because the answer comes from the click on Allow below; awaiting it first
  // would block the test.
  const allowed = cloud.ask('May I delete the folder "drafts"?')
  await lookAt('.ah-line')
  // Without `exact`, any button whose name merely contains "allow" would match too.
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  expect(await allowed).toBe(true)

  await person.backToList()
  await lookAt('.chatrow')
  await page.locator('[data-tab-target="me"]:visible, .tabnav-btn[data-tab="me"]:visible').first().click()
  await lookAt('#setpg')
  await lookInto('#mycompEntry', '.cdpsheet')
  await lookInto('#setpg-quota', '#brainbyo')
  expect(complaints).toEqual([])
})
