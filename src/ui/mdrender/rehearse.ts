/**
 * The first reply on a page pays for much that is never paid again: finding each font, making the copy sign's picture,
 * compiling the renderer. A sample that nobody sees pays for it while the user still looks at the list.
 */

import { h } from '../dom'
import { whenIdle } from '../frame'
import { renderMarkdown } from '../mdrender'

/** Those that are still to be drawn. */
const samples = ['## A\n**a** *a* https://a.example\n1. a', '`a`\n```\na\n```', '| a | a |\n|--|--:|\n| a | 1 |\n- a']

/** One sample at a time: a tap must not have to wait for all of them. */
export function rehearseMarkdown(): void {
  const sample = samples.shift()
  if (!sample) return
  whenIdle(() => {
    const stage = h('div', { class: 'sr-only' })
    renderMarkdown(sample, stage)
    document.body.append(stage)
    // Asking for its size is what lays it out.
    stage.getBoundingClientRect()
    stage.remove()
    rehearseMarkdown()
  })
}
