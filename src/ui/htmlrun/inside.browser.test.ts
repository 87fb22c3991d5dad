/*
 * Runs small pages in a sandboxed frame, furnished by FURNISH_SANDBOX, and checks what they can do
 * there. A page reports by posting to its parent, and the messages gather in one array in the
 * order they come. Pages load and step asynchronously, so a test polls that array until it equals
 * the expected list.
 */
import { expect, onTestFinished, test } from 'vitest'
import { runDocOf } from '@/util/run-page'
import { FURNISH_SANDBOX } from './inside'

/** Runs a page, and gives what it tells, piece by piece. */
function run(html: string): unknown[] {
  const told: unknown[] = []
  // Takes messages from whatever frame, so a listener left over would mix one test's messages with
  // another's.
  const listen = ({ data }: MessageEvent) => told.push(data)
  const frame = document.createElement('iframe')
  // Without allow-same-origin the page has an opaque origin, where the browser's own localStorage
  // throws; without allow-modals no native dialog opens.
  frame.sandbox.value = 'allow-scripts allow-forms'
  frame.srcdoc = runDocOf(`<!doctype html>${html}`, FURNISH_SANDBOX)
  addEventListener('message', listen)
  onTestFinished(() => {
    removeEventListener('message', listen)
    frame.remove()
  })
  document.body.append(frame)
  return told
}

test('a link to a part of its page scrolls there, unless the page has taken the click', async () => {
  const told = run(`<a href="#end">Go</a><a href="#">Mine</a><p id="end"><script>
    const [go, mine] = document.links
    mine.onclick = () => false
    onhashchange = () => parent.postMessage([location.hash, document.querySelector(':target').id, document.compatMode], '*')
    mine.click()
    go.click()
  </script>`)
  await expect.poll(() => told).toEqual([['#end', 'end', 'CSS1Compat']])
})

test('a page finds a memory of its own, which outlasts its reload', async () => {
  const told = run(`<script>
    const visits = Number(localStorage.getItem('visits')) + 1
    localStorage.visits = visits
    localStorage.setItem('list', JSON.stringify([1]))
    sessionStorage.a = 'b'
    delete sessionStorage.a
    document.cookie = 'theme=dark; path=/; max-age=99'
    document.cookie = 'old=1'
    document.cookie = 'old=; expires=Thu, 01 Jan 1970 00:00:00 GMT'
    parent.postMessage([
      visits, localStorage.length, Object.keys(localStorage), 'list' in localStorage, localStorage.none, localStorage.key(9),
      sessionStorage.getItem('a'), document.cookie,
    ], '*')
    if (visits === 1) location.reload()
  </script>`)
  // A missing item is undefined as a property but null from getItem. The cookie dated 1970 is
  // gone, while max-age=99 keeps the other.
  const rest = [2, ['visits', 'list'], true, undefined, null, null, 'theme=dark']
  await expect
    .poll(() => told)
    .toEqual([
      [1, ...rest],
      [2, ...rest],
    ])
})

test("a page's steps are its own, and lead back", async () => {
  const before = history.length
  const told = run(`<script>
    const tell = () => parent.postMessage([location.hash, history.state], '*')
    history.replaceState(null, '', '#home')
    history.pushState({ page: 2 }, '', '/page?2#two')
    tell()
    onpopstate = tell
    history.back()
    history.back()
  </script>`)
  // Of '/page?2#two' only '#two' is kept. The first back leads to '#home'; the second finds no
  // step before it and does nothing.
  await expect
    .poll(() => told)
    .toEqual([
      ['#two', { page: 2 }],
      ['#home', null],
    ])
  // Frames share the tab's history, so one real pushState in the page would have made this longer.
  expect(history.length).toBe(before)
})

test('a step back from an address that names no part of the page leaves it where it is, and one from a part leads to the top', async () => {
  const told = run(`<p id="part" style="margin: 2000px 0"><script>
    const ways = ['#photo-17', '#part']
    const go = () => {
      scrollTo(0, 500)
      location.hash = ways.shift()
    }
    onhashchange = () => {
      if (location.hash) return history.back()
      parent.postMessage(scrollY, '*')
      if (ways.length) go()
    }
    go()
  </script>`)
  // '#photo-17' matches no element, so the step back only swaps the address and the scroll stays
  // at 500. '#part' is a target, so stepping back from it goes to '#', the top.
  await expect.poll(() => told).toEqual([500, 0])
})

test('what a sandbox refuses does not end the script, and no dialog holds it up', async () => {
  const told = run(`<script>
    if ('serviceWorker' in navigator) navigator.serviceWorker.register('/sw.js')
    if (window.indexedDB) indexedDB.open('notes')
    parent.postMessage([alert('Hello'), confirm('Sure?'), prompt('Who?', 'Ann'), prompt('Who?')], '*')
    try { while (!prompt('Who?')); } catch { parent.postMessage('ended', '*') }
  </script>`)
  // Four dialogs are answered before the loop, which gets 96 more; its 97th prompt is number 101,
  // over the limit of 100, and throws. The count is reset by a timer, which cannot run while the
  // loop does.
  await expect.poll(() => told).toEqual([[undefined, true, 'Ann', null], 'ended'])
})

test('links and forms stay in their page, however they are made, and lead back', async () => {
  const told = run(`<div><a href="#one">1</a></div><a id="one" href="#two">2</a><a href="javascript:next('link')">3</a>
    <form id="two"><button>4</button></form><dialog open><form method="dialog"><button>5</button></form></dialog><script type="module">
    const { pushState } = history
    history.pushState = function (...step) { pushState.apply(this, step) }
    document.querySelector('div').onclick = (click) => click.stopPropagation()
    document.querySelector('dialog').onclose = () => next('closed')
    const [one, two, script] = document.links
    const taps = [one, two, history, script, ...document.querySelectorAll('button')]
    window.next = (word) => {
      parent.postMessage(word, '*')
      tap()
    }
    const tap = () => {
      const tapped = taps.shift()
      tapped === history ? history.back() : tapped?.click()
    }
    onhashchange = () => next(document.querySelector(':target').id)
    onsubmit = (submit) => submit.target.method === 'dialog' || setTimeout(next, 0, 'form')
    tap()
  </script>`)
  // Each word sets off the next tap. The first link's click never comes back up to the window, so
  // it relies on the target set on the way down. The second 'one' is the step back from '#two'.
  await expect.poll(() => told).toEqual(['one', 'two', 'one', 'link', 'form', 'closed'])
})

test('a notice can still be read when its page starts again', async () => {
  const told = run(`<script>
    if (localStorage.lost) parent.postMessage(document.querySelector('html > div').shadowRoot.textContent, '*')
    else {
      localStorage.lost = 1
      alert('Game over')
      location.reload()
    }
  </script>`)
  // The first run posts nothing. After the reload the stored notice is shown before the page's
  // script runs, and the text ends with the button's OK.
  await expect.poll(() => told).toEqual(['Game overOK'])
})
