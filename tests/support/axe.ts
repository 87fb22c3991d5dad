/** What axe finds on a page. */

import axe from 'axe-core'
import type { Page } from 'playwright-core'

export interface Finding {
  rule: string
  impact: axe.Result['impact']
  html: string
}

/** The toast is left out: it may be halfway through its fade. */
export async function findings(page: Page): Promise<Finding[]> {
  await page.evaluate(axe.source)
  const run = "axe.run({ exclude: ['#toast'] }, { resultTypes: ['violations'] })"
  const { violations } = await page.evaluate<axe.AxeResults>(run)
  return violations.flatMap(({ id, impact, nodes }) => nodes.map(({ html }) => ({ rule: id, impact, html })))
}
