/** Texts that would make a careless rule quadratic. The tests get through them, and the benchmark times them. */

const MEGABYTE = 1_000_000

export const megabyteOf = (piece: string) => piece.repeat(MEGABYTE / piece.length)

const many = (piece: string) => piece.repeat(MEGABYTE / 2 / piece.length)

/** For the detectors of claims. */
export const HARD_REPLIES: [name: string, build: () => string][] = [
  ['excused changes', () => `${many('啊')}不${many('已经把它改好了')}`],
  ['changes before a relative clause', () => `${many('已修改啊')}${many('啊')}的`],
  ['quoted cancellations', () => `${many('啊')}「${many('已经撤回了')}`],
  ['tests of other people', () => `${many(' ')}他${many('已经测过了')}`],
  ['tests in a question', () => `${many('测过了')}吗${many(' ')}`],
  ['files before a nominaliser', () => `${many('已发')}${many('已发')}这件`],
  ['digits and blanks', () => `${many('1')}${many(' ')}x`],
]

/** For the scrubber of whole texts. */
export const HARD_RUNS = [
  'a-',
  'a_',
  'token-',
  'token_',
  'token= ',
  'eyJ-',
  'glpat-',
  'curl ',
  'curl -u ',
  '://a:',
  ['-----BEGIN', 'PRIVATE', 'KEY-----'].join(' '),
]

/** For the scrubber of streams. */
export const HARD_STREAMS = ['Plain words. ', '没有空格的话', 'token-', 'glpat-', 'a']
