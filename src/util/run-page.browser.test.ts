import { expect, onTestFinished, test } from 'vitest'
import { runDocOf } from './run-page'

test('a link to a part of its page scrolls there, unless the page has taken the click', async () => {
  const told: unknown[] = []
  const listen = ({ data }: MessageEvent) => told.push(data)
  const frame = document.createElement('iframe')
  frame.sandbox.value = 'allow-scripts'
  frame.srcdoc = runDocOf(`<!doctype html><a href="#end">Go</a><a href="#">Mine</a><p id="end"><script>
    const [go, mine] = document.links
    mine.onclick = () => false
    onhashchange = () => parent.postMessage([location.hash, document.querySelector(':target').id, document.compatMode], '*')
    mine.click()
    go.click()
  </script>`)
  addEventListener('message', listen)
  onTestFinished(() => {
    removeEventListener('message', listen)
    frame.remove()
  })
  document.body.append(frame)
  await expect.poll(() => told).toEqual([['#end', 'end', 'CSS1Compat']])
})
