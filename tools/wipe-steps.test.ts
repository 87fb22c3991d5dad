import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { IDLE_STEPS, WIPE_STEPS } from '../src/util/wipe'
import { SRC } from './imports'

// A reset that is lost when code moves would go unnoticed: its step still counts as done.
test('every step of the wipe clears something, or says why not', () => {
  const source = readdirSync(SRC, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test|wipe)\.ts$/.test(file))
    .map((file) => readFileSync(join(SRC, file), 'utf8'))
    .join()
  const isJoined = (step: string) => source.includes(`onWipe('${step}'`) || source.includes(`, '${step}'],`)
  expect(WIPE_STEPS.filter((step) => !isJoined(step))).toEqual(Object.keys(IDLE_STEPS))
})
