/** The page's steps back and forth. In the browser's own history they would be the app's. */

import type { Define } from '../inside'

export function giveSteps(define: Define): void {
  const steps: { state: unknown; hash: string }[] = [{ state: history.state, hash: location.hash }]
  let at = 0
  const replaceState = history.replaceState.bind(history)
  const enter = ({ state, hash }: (typeof steps)[number]) => {
    try {
      replaceState(state, '', `about:srcdoc${hash}`)
    } catch {
      // Some engines allow only so many of them in half a minute.
    }
  }
  const stepTo = (state: unknown, address?: unknown) => {
    const hash = address == null ? location.hash : (/#.*/s.exec(String(address))?.[0] ?? '')
    return { state, hash }
  }
  const go = (delta = 0) => {
    if (!delta) return location.reload()
    setTimeout(() => {
      const step = steps[at + delta]
      if (!step) return
      const oldURL = location.href
      at += delta
      // To a part of the page as by a link, or it would not come into sight, and from a part to the top.
      if (!step.state && step.hash !== location.hash && (step.hash || document.querySelector(':target')))
        return location.replace(`about:srcdoc${step.hash || '#'}`)
      enter(step)
      dispatchEvent(new PopStateEvent('popstate', { state: history.state }))
      if (oldURL !== location.href) dispatchEvent(new HashChangeEvent('hashchange', { oldURL, newURL: location.href }))
    })
  }
  // A link, or the page's own `location.hash`.
  addEventListener('hashchange', () => {
    if (steps[at]?.hash !== location.hash)
      steps.splice(++at, Number.POSITIVE_INFINITY, { state: history.state, hash: location.hash })
  })
  const own = {
    pushState(state: unknown, _: string, address?: unknown) {
      const step = stepTo(state, address)
      enter(step)
      steps.splice(++at, Number.POSITIVE_INFINITY, step)
    },
    replaceState(state: unknown, _: string, address?: unknown) {
      const step = stepTo(state, address)
      enter(step)
      steps[at] = step
    },
    go,
    back: () => go(-1),
    forward: () => go(1),
  }
  for (const [key, value] of Object.entries(own)) define(history, key, { value })
}
