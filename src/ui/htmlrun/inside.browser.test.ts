import { expect, onTestFinished, test } from 'vitest'
import { runDocOf } from '@/util/run-page'
import { FURNISH_SANDBOX } from './inside'

/** Runs a page, and gives what it tells, piece by piece. */
function run(html: string): unknown[] {
  const told: unknown[] = []
  const listen = ({ data }: MessageEvent) => told.push(data)
  const frame = document.createElement('iframe')
  frame.sandbox.value = 'allow-scripts'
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
  await expect
    .poll(() => told)
    .toEqual([
      ['#two', { page: 2 }],
      ['#home', null],
    ])
  expect(history.length).toBe(before)
})

test('what a sandbox cannot give fails without ending the script, and no dialog holds it up', async () => {
  const told = run(`<form><button>Send</button></form><script>
    addEventListener('unhandledrejection', (event) => event.preventDefault())
    if ('serviceWorker' in navigator) navigator.serviceWorker.register('/sw.js')
    caches.open('v1')
    indexedDB.open('notes').onerror = ({ target }) => parent.postMessage(target.error.name, '*')
    document.querySelector('button').click()
    parent.postMessage([alert('Hello'), confirm('Sure?'), prompt('Who?', 'Ann'), prompt('Who?')], '*')
    try { while (true) alert('Again') } catch { parent.postMessage('ended', '*') }
  </script>`)
  await expect.poll(() => told).toEqual([[undefined, true, 'Ann', null], 'ended', 'InvalidStateError'])
})
