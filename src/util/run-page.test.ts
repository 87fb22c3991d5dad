import { expect, test } from 'vitest'
import { runDocOf, versionOf } from './run-page'

test.each([
  ['chart.html', 'chart', 1, '.html'],
  [' Chart_v03.HTML ', 'Chart', 3, '.html'],
  ['chart_v0', 'chart', 0, ''],
  ['chart_v1234.html', 'chart_v1234', 1, '.html'],
  ['a_v2.b_v3.htm', 'a_v2.b', 3, '.htm'],
  ['v1.2/page.', 'v1.2/page.', 1, ''],
])('%j is of %j version %i', (name, root, v, ext) => {
  expect(versionOf(name)).toEqual({ root, v, ext })
})

test.each([
  ['<HEAD lang="en"><title>', '<HEAD lang="en">•<title>'],
  ['<header>$&</header><head><head>', '<header>$&</header><head>•<head>'],
  ['<header></header>', '•<header></header>'],
  [' <!DOCTYPE html><title>', ' <!DOCTYPE html>•<title>'],
])('links of %j open a window', (html, expected) => {
  expect(runDocOf(html, 'x').replace('<base href="about:srcdoc" target="_blank"><script>x</script>', '•')).toBe(
    expected,
  )
})

test('a page keeps the address that it brought', () => {
  expect(runDocOf('<head><base href="https://a.example/">')).toMatch(/^<head><base target="_blank">/)
})
