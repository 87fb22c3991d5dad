/** The sheets behind the settings and the projects key: connected tools, projects, feedback. */

import { APPVER } from '@/app-version'
import { furnishLists } from '../cloud/demo/lists'
import { openSettings } from './support/account'
import { expect, test } from './support/journey'

test('the tools are unread, then none, then a list that follows the desktop', async ({ cloud, device }) => {
  // Undefined means not read yet, and an empty list means that there are none: the sheet must not
  // claim the second while the first is true.
  cloud.me.dashboardExtras.mcpEndpoints = undefined
  const { page } = await device()
  const shown = () => page.locator('#myapis .me-list').innerText()
  await page.locator('#cosmos-settings').click()
  await cloud.until('dash_pull')
  await page.locator('#metab-apis').click()
  await expect.poll(shown).toBe('Reading your connections…')

  cloud.setMcpEndpoints([])
  await expect.poll(shown).toContain('No connections yet.')

  cloud.me.gmail = 'me@mail.test'
  // Coming into view makes the page ask for the mail account again, which was set behind its back.
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  // The calendar comes with a blank, in capitals and with a failed probe, yet shows as "Calendar"
  // and connected, without the detail "Unsaid". The second name holds markup and has to appear as
  // plain text.
  cloud.setMcpEndpoints([
    { name: ' CALENDAR', oauth: true, probe: { ok: false, detail: 'Unsaid' } },
    { name: '<b>mine</b>', probe: { ok: false, detail: 'No answer.', hint: 'Switch it on.' } },
  ])
  // Each card becomes a list of its lines, with runs of line breaks taken as one.
  const cards = async () => (await page.locator('.me-card').allInnerTexts()).map((text) => text.split(/\n+/))
  const all = [
    ['Gmail', '✔ Connected', 'me@mail.test'],
    ['Calendar', '✔ Connected', 'Read and add appointments'],
    ['<b>mine</b>', 'Not connected', 'MCP server', '⚠️ No answer.', '💡 Switch it on.'],
  ]
  await expect.poll(cards).toEqual(all)

  // A failed status must not turn a known account into none: the cards stay as they were.
  cloud.faults.http('/gmail/status', { status: 500 })
  await page.getByRole('button', { name: 'Done' }).click()
  // The wait starts together with the click, so a quick response is not missed.
  await Promise.all([page.waitForResponse('**/gmail/status'), page.locator('#metab-apis').click()])
  expect(await cards()).toEqual(all)
})

test('projects: the list, a detail, a late answer, a failure and none', async ({ cloud, phone: { page } }) => {
  furnishLists(cloud.me)
  const sheet = page.locator('#projects')
  const names = () => sheet.locator('.me-top b').allInnerTexts()
  const back = () => sheet.getByRole('button', { name: 'Back to projects' }).click()
  await page.locator('#cosmos-projects').click()
  await expect.poll(names).toEqual(['Web site', 'Shop', 'No project'])
  expect(await sheet.locator('.proj-counts').allInnerTexts()).toEqual([
    'Open 1 · Done 1 · Failed 1',
    'Open 0 · Done 1 · Cancelled 1',
    'Open 1 · Done 0',
  ])

  await sheet.getByText('Web site').click()
  await expect.poll(() => sheet.locator('.me-badge').allInnerTexts()).toEqual(['In progress', 'Done', 'Failed'])
  expect(await sheet.locator('li').count()).toBe(2)
  await back()

  // The pattern wants a character after the slash, so just the details hang and the list itself
  // still loads.
  const letThrough = cloud.faults.http(/^\/me\/projects\/./, { hang: true })
  await Promise.all([page.waitForRequest(/projects\/./), sheet.getByText('Shop', { exact: true }).click()])
  await back()
  await expect.poll(names).toHaveLength(3)
  // The detail arrives after the user has gone back. Were it to take over the sheet, the next
  // click on "Web site" would find no list.
  await Promise.all([page.waitForEvent('requestfinished', (one) => /projects\/./.test(one.url())), letThrough()])

  // The list on screen is now out of date: its "Web site" no longer exists, so the detail fails.
  // Going back reads the list anew, where an inbox without work counts as no projects.
  cloud.me.projects = [{ projectId: 'inbox', name: '', requirements: [], workItems: [] }]
  await sheet.getByText('Web site').click()
  await sheet.getByText("Couldn't load projects").waitFor()
  await back()
  await sheet.getByText('No projects yet.').waitFor()
})

test('a wide screen, which has no round keys, finds the projects in the settings', async ({ desktop }) => {
  await openSettings(desktop)
  await desktop.page.click('#metab-projects')
  await desktop.page.getByText('No projects yet.').waitFor()
})

test('feedback goes out as typed, and stays in its sheet when it could not', async ({ cloud, phone }) => {
  const { page } = phone
  const field = page.locator('#feedback textarea')
  const submit = () => page.getByRole('button', { name: 'Submit' }).click()
  const said = (text: string) => expect.poll(phone.toast).toContain(text)
  await page.locator('#cosmos-settings').click()
  await page.locator('#metab-feedback').click()
  // Blanks alone count as nothing written.
  await field.fill('  ')
  await submit()
  await said('Please write something first')

  await phone.setOffline(true)
  await field.fill(' More stars, please ')
  await submit()
  await said("Your feedback didn't send.")

  await phone.setOffline(false)
  await phone.connected()
  // The field is not filled again, so this submit works only if the failed one left the text
  // there.
  await submit()
  await cloud.until('user_feedback')
  await field.waitFor({ state: 'detached' })
  // Exactly one frame, with the blanks around the text removed: the failed attempt was not queued
  // and sent as well.
  expect(cloud.journal.frames('user_feedback')).toEqual([
    { type: 'user_feedback', text: 'More stars, please', ver: APPVER },
  ])
})
