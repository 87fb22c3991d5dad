import { expect, test } from 'vitest'
import type { EngineQuota } from '@/wire/types'
import { quotaView } from './quota-windows'

type Windows = NonNullable<EngineQuota['uni']>['windows']

const unified = (windows: Windows, more?: EngineQuota) => ({ uni: { scope: 'agent', windows }, ...more })

test.each<[EngineQuota, string]>([
  [{ plan: 'max', fiveHour: { util: 84.6 }, sevenDay: { util: 59.9 } }, 'max | 5h 85% warn | This week 60%'],
  [{ sevenDay: { util: 85, resets: 'never' } }, 'Subscription | 5h — | This week 85% hot'],
  [{ fiveHour: { util: 0, resets: '2001-01-01' } }, 'Subscription | 5h 0% Resetting soon | This week —'],
  [{ kind: 'api', fiveHour: { util: 5 } }, 'Pay-as-you-go | 5h — No subscription quota | This week —'],
  [{ kind: 'codex' }, 'Codex | 5h — | This week —'],
  [
    unified(
      [
        { key: '5h', used: 84.6, cap: 100 },
        { key: '7d', used: 70, cap: 100 },
      ],
      { plan: 'max' },
    ),
    'Max | 5h 85% hot | This week 70%',
  ],
  [
    unified([
      { key: '5h', cap: 100 },
      { key: 'constructor', used: 42.5 },
    ]),
    "Subscription | 5h Couldn't read | constructor 42.5",
  ],
  [
    unified([
      { key: '5h', used: 1, cap: 0 },
      { key: '7d', used: 1, cap: 1e6 },
    ]),
    'Subscription',
  ],
  [{ uni: { unlimited: true, windows: [] } }, 'Subscription | Unlimited'],
])('%j reads "%s"', (quota, words) => {
  const { kind, windows } = quotaView(quota)
  const cells = windows.map(({ label, value, tone, tail }) => [label, value, tone, tail].filter(Boolean).join(' '))
  expect([kind, ...cells].join(' | ')).toBe(words)
})
