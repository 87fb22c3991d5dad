/*
 * Runs narration lines and a final body through the duplicate finder and compares the positions it
 * would drop.
 */
import { expect, test } from 'vitest'
import { dupNarrationDrop } from './narration-dup'

// "Done it" has seven characters, one below the minimum, so even an exact repeat stays.
test.for([
  ['a short body', ['Done it'], 'Done it', []],
  ['other spacing', ['All tests\n pass.'], 'All  tests pass.', [0]],
  ['other punctuation', ['All tests pass!'], 'All tests pass.', []],
  ['every equal line', ['All tests pass.', 'Hm.', 'All tests pass.'], 'All tests pass.', [0, 2]],
  ['a run at the end', ['Earlier.', 'One.', '', 'Two three.'], 'One. Two three.', [1, 2, 3]],
  ['a run that is not at the end', ['One.', 'Two three.', 'Later.'], 'One. Two three.', []],
] as const)('%s', ([, lines, body, dropped]) => {
  expect(dupNarrationDrop(lines, body)).toEqual(dropped)
})
