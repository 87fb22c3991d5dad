import { expect, test } from 'vitest'
import { parseFeed, shouldOffer } from './shell-version'

test.each([
  [
    '{"versionCode":" 18 ","version":"1.9","file":"UVRA-1.9.apk"}',
    { code: 18, name: '1.9', url: '/android/UVRA-1.9.apk' },
  ],
  [
    { versionCode: 3.9, file: 'UVRA-../../x.apk' },
    { code: 3, name: '', url: '/android/UVRA.apk' },
  ],
  [{ versionCode: 0 }, undefined],
  [{ versionCode: 'new' }, undefined],
  ['<html>', undefined],
])('the feed %j', (data, feed) => {
  expect(parseFeed(data, '')).toEqual(feed)
})

test.each([
  [17, 18, null, true],
  [18, 18, null, false],
  [17, 18, '18', false],
  [17, 19, '18', true],
  [0, 1, null, true],
])('installed %i, published %i, postponed %j: offered %j', (installed, code, postponed, offered) => {
  expect(shouldOffer(installed, { code, name: '', url: '' }, postponed)).toBe(offered)
})
