/** Projects and connected tools, chosen so that each state of their sheets is met. */

import { type Account, DEMO } from '../store'

const HOUR_MS = 3_600_000

export function furnishLists(account: Account): void {
  // The one number gives both the id and the age: `item(30, …)` becomes `w30`, last active
  // 108,000,000 ms before the account's clock. Two items with the same hours would share an id, so
  // each call below uses a different number.
  const item = (hoursAgo: number, state: string, title: string, lastResult?: string) => ({
    workItemId: `w${hoursAgo}`,
    title,
    state,
    lastResult,
    lastActivityAt: account.clock.now() - hoursAgo * HOUR_MS,
  })

  // This replaces the whole list. Between them the items are open, done, failed and cancelled, and
  // the last two projects also cover empty requirements and an empty name.
  account.projects = [
    {
      projectId: '/code/site',
      name: 'Web site',
      requirements: ['Every page works on a phone.', 'No tracking.'],
      workItems: [
        item(1, 'open', 'Rewrite the pricing page'),
        item(5, 'done', 'Mend the broken links', 'Eleven links pointed nowhere. Nine are mended, two are gone.'),
        item(30, 'failed', 'Move the pictures to the new host', 'The host refused the upload: the account is full.'),
      ],
    },
    {
      projectId: '/code/shop',
      name: 'Shop',
      requirements: [],
      workItems: [
        item(8, 'done', 'Add gift cards', 'They can be bought and spent.'),
        item(50, 'cancelled', 'Try a new logo'),
      ],
    },
    { projectId: 'inbox', name: '', requirements: [], workItems: [item(3, 'open', 'Find a plumber')] },
  ]

  account.gmail = DEMO.email
  account.dashboardExtras.mcpEndpoints = [
    { name: 'calendar', oauth: true },
    { name: 'home-server', probe: { ok: false, detail: 'The server did not answer.', hint: 'Is it switched on?' } },
  ]
}
