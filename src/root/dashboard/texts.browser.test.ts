import { expect, test, vi } from 'vitest'
import { setCurLang } from '@/i18n'
import { bumpConnEpoch } from '@/net/conn-epoch'
import { askAgainForTexts } from './texts'

vi.mock('@/i18n', { spy: true })

/** Which of the next dashboards ask. */
function asksAmong(dashboards: number): number[] {
  return Array.from({ length: dashboards }, (_, at) => at + 1).filter(() => {
    vi.mocked(setCurLang).mockClear()
    askAgainForTexts()
    return vi.mocked(setCurLang).mock.calls.length > 0
  })
}

test('texts are asked for ever more rarely, and eagerly again on a new connection', () => {
  expect(asksAmong(40)).toEqual([1, 2, 3, 4, 8, 16, 32])
  bumpConnEpoch()
  expect(asksAmong(5)).toEqual([1, 2, 3, 4])
})
