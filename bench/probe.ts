/** The benchmark's hands inside a page. The same probe goes into the app and into the floor, before their scripts. */

export interface Handled {
  type: string
  /** When the socket handed the frame over, on the page's clock. */
  at: number
  /** How long the page's handler ran. */
  ms: number
}

export type Cause = 'message' | 'Enter' | 'click'

interface Probe {
  socket?: WebSocket
  handled: Handled[]
  /** The end of the first frame that has `words` in view, in one of the last of at least `count` bubbles. */
  painted(words: string, count?: number): Promise<number>
  /** From the next event of this kind until `words` are painted, and until all `count` bubbles are drawn as well. */
  timeFrom(event: Cause, words: string, count: number): void
  timed?: Promise<{ shown: number; whole: number }>
}

declare global {
  var probe: Probe
}

/** Runs in the page, so it uses nothing from outside itself. */
export function installProbe(): void {
  let onFrame: ((data: string) => void) | undefined
  globalThis.probe = { handled: [], painted, timeFrom }

  globalThis.WebSocket = class extends WebSocket {
    constructor(address: string | URL) {
      super(address)
      probe.socket = this
      let at = 0
      this.addEventListener('message', ({ data }) => {
        onFrame?.(data)
        at = performance.now()
      })
      // Listeners run in the order of their adding, and the page sets its own right after this constructor.
      queueMicrotask(() =>
        this.addEventListener('message', ({ data }) => {
          const ms = performance.now() - at
          probe.handled.push({ type: /"type":"(\w+)"/.exec(data)?.[1] ?? '', at, ms })
        }),
      )
    }
  }

  async function painted(words: string, count = 1): Promise<number> {
    for (const giveUpAt = performance.now() + 30_000; performance.now() < giveUpAt; ) {
      await new Promise(requestAnimationFrame)
      await afterFrameCallbacks()
      const bubbles = [...document.querySelectorAll('#log .bubble')]
      const bubble = bubbles.length >= count && bubbles.slice(-3).find((el) => el.textContent.includes(words))
      // A message posted from an animation frame is taken once that frame's style, layout and paint are done.
      await new Promise((done) => {
        const { port1, port2 } = new MessageChannel()
        port1.onmessage = done
        port2.postMessage(0)
      })
      const at = performance.now()
      if (bubble && isInView(bubble)) return at
    }
    throw new Error(`"${words}" never came into view`)
  }

  /** The page may draw in a frame callback after ours. Size observers are told later still, before the paint. */
  function afterFrameCallbacks(): Promise<void> {
    return new Promise((done) => {
      const observer = new ResizeObserver(() => done(observer.disconnect()))
      observer.observe(document.body)
    })
  }

  function isInView(bubble: Element): boolean {
    const view = bubble.closest('#log')?.getBoundingClientRect()
    const { bottom, height } = bubble.getBoundingClientRect()
    return view !== undefined && height > 0 && bottom > view.top && bottom <= view.bottom + 1
  }

  function timeFrom(event: Cause, words: string, count: number): void {
    probe.timed = new Promise((resolve) => {
      const listening = new AbortController()
      const start = (at: number) => {
        listening.abort()
        onFrame = undefined
        const first = painted(words)
        const ends = Promise.all([first, count > 1 ? painted(words, count) : first])
        resolve(ends.then(([shown, whole]) => ({ shown: shown - at, whole: whole - at })))
      }
      const early = { capture: true, signal: listening.signal }
      if (event === 'message') onFrame = (data) => data.includes(words) && start(performance.now())
      else if (event === 'click') addEventListener('click', ({ timeStamp }) => start(timeStamp), early)
      else addEventListener('keydown', ({ key, timeStamp }) => key === 'Enter' && start(timeStamp), early)
    })
  }
}
