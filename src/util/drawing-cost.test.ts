import { expect, test } from 'vitest'
import { costOf, isCheapToDraw } from './drawing-cost'

const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`

/** Six parts, each of which shows the one before ten times. */
function tower(tag: string, show: (below: string) => string): string {
  const parts = Array.from({ length: 6 }, (_, at) => `<${tag} id="p${at + 1}">${show(`p${at}`).repeat(10)}</${tag}>`)
  return svg(`<${tag} id="p0"><rect/></${tag}>${parts.join('')}`)
}

function nested(depth: number): string {
  const image = depth === 0 ? '<rect/>' : `<image href="data:image/svg+xml;base64,${btoa(nested(depth - 1))}"/>`
  return svg(`<g id="i">${image}</g>${'<use href="#i"/>'.repeat(9)}`)
}

test.each([
  ['groups', tower('g', (below) => `<use href="#${below}"/>`)],
  ['groups in disguise', tower('s:g', (below) => `<s:use xlink:href='&#x23;${below}' />`)],
  ['patterns', tower('pattern', (below) => `<rect fill="url(#${below})"/>`)],
  ['masks', tower('mask', (below) => `<rect style="fill: red; mask: url('#${below}')"/>`)],
  ['arrowheads', tower('marker', (below) => `<path d="M0 0L9 9L0 9L9 0" marker-mid="url(#${below})"/>`)],
  [
    'classes',
    tower('mask', (below) => `<rect class="a ${below}"/>`) +
      `<style>${[0, 1, 2, 3, 4, 5].map((at) => `g .p${at} { mask: url(#p${at}) }`).join('')}</style>`,
  ],
  ['drawings within drawings', nested(6)],
  ['entities', `<!DOCTYPE svg [<!ENTITY a "<rect/><rect/>"><!ENTITY b "&a;&a;">]>${svg('&b;')}`],
  ['a long entity', `<!DOCTYPE svg [<!ENTITY a "${'x'.repeat(999)}">]>${svg(`<text>${'&a;'.repeat(999)}</text>`)}`],
  ['moving parts', svg(`${'<rect/>'.repeat(9000)}<circle><animate attributeName="r" to="9"/></circle>`)],
  ['a filter', svg('<filter id="f"><feTurbulence numOctaves="1000000"/></filter><rect filter="url(#f)"/>')],
  ['letters', svg(`<text>${'many '.repeat(500_000)}</text>`)],
])('%s can hold up a page', (_, source) => {
  expect(isCheapToDraw(source)).toBe(false)
})

test.each([
  ['a chart of many points', svg(`<g clip-path="url(#c)">${'<use href="#p"/>'.repeat(9)}</g><path id="p"/>`), 21],
  ['a gradient', svg(`<linearGradient id="a"/>${'<g fill="url(#a)"><rect/></g>'.repeat(9)}`), 20],
  [
    "an editor's file",
    `<?xml version="1.0"?><!-- <g> --><!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "svg11.dtd" [
      <!ENTITY ns "http://ns.example/1.0/">]><svg xmlns:x="&ns;" style="color: #fff"><title>a > b</title>
      <style><![CDATA[ .a > b { fill: #abc } @keyframes unused { to { fill: red } } ]]></style><rect class="a"/></svg>`,
    4.5,
  ],
])('%s is counted as it is drawn', (_, source, cost) => {
  expect(costOf(source)).toBeCloseTo(cost)
})

test('parts that show each other, which engines leave out, end the count', () => {
  expect(isCheapToDraw(svg('<g id="a"><use href="#b"/></g><g id="b"><use href="#a"/></g>'))).toBe(true)
})
