/** The ledger of work orders at its three levels: one order that is running, and one that is finished. */

import { type Endpoints, ok, signedIn } from './exchange'

const MINUTE_MS = 60_000
const CLAIM_NOTE = 'An agent says which step it has taken. Nothing stops another from taking it too.'

export const mirrorEndpoints: Endpoints = {
  'GET /me/state-mirror': signedIn(({ clock }, { query }) => ok({ mirror: mirrorOf(ordersAt(clock.now()), query) })),
}

function mirrorOf(orders: ReturnType<typeof ordersAt>, query: URLSearchParams) {
  if (!query.has('order')) {
    const rows = orders.map((order) => ({
      ...order,
      totalSteps: order.steps.length,
      unfinishedSteps: order.steps.filter(({ status }) => status !== 'done').length,
    }))
    return {
      unfinished: rows.filter(({ settledAt }) => !settledAt),
      awaitingDelivery: [],
      recentSettled: rows.filter(({ settledAt }) => settledAt),
    }
  }
  const order = orders.find(({ orderId }) => orderId === query.get('order'))
  if (query.has('step')) {
    return { step: order?.steps.find(({ index }) => String(index) === query.get('step')), claimNote: CLAIM_NOTE }
  }
  const participants = [...new Set(order?.steps.flatMap(({ owner }) => owner ?? []))]
  return { order, complete: order?.status === 'done', participants, children: [], claimNote: CLAIM_NOTE }
}

function ordersAt(now: number) {
  const ago = (minutes: number) => now - minutes * MINUTE_MS
  const done = (from: number, to: number) => ({ status: 'done', startedAt: ago(from), endedAt: ago(to) })
  const checked = { ran: true, scannedFiles: 4, limit: 400, oversized: [] }
  const tooLong = { path: 'src/cart.ts', lines: 612 }
  return [
    {
      orderId: 'spring-sale',
      title: 'Put the spring sale online',
      status: 'running',
      createdAt: ago(12),
      settledAt: undefined,
      steps: [
        {
          ...step(0, 'Add the discount to the cart', 'Nova'),
          ...done(11, 6),
          result: 'The cart takes the code SPRING.\nAll 48 tests pass.',
          codeHealth: { ...checked, oversized: [tooLong], worst: tooLong },
        },
        { ...step(1, 'Build the landing page', 'Atlas'), status: 'running', startedAt: ago(5), leaseUntil: ago(-10) },
        { ...step(2, 'Publish and check the links'), status: 'queued' },
      ],
    },
    {
      orderId: 'photo-sizes',
      title: 'Shrink the product photos',
      status: 'done',
      createdAt: ago(190),
      settledAt: ago(180),
      steps: [{ ...step(0, 'Resize to 1600 px', 'Iris'), ...done(189, 180), codeHealth: checked }],
    },
  ]
}

function step(index: number, task: string, owner?: string) {
  return { index, task, owner, computer: 'Studio' }
}
