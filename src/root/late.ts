/** Blocks whose code comes after the first screen. `root/blocks` lists them. */

import { withRoom } from '@/ui/lazy'
import { attempt, mayFail } from '@/util/attempt'
import type { DownName, FrameHandlers } from '@/wire/types'
import { addHandlers, takeWaiting } from './in-turn'

/** What the block's module under `root/wiring` exports, beside the operations that the root calls. */
interface Wiring {
  /** Runs once, on arrival. The page has been living without the block: it catches up here. */
  wire(): void
  frames?: FrameHandlers
}

interface Options {
  /** The names in its `frames`, which must wait for it. */
  frames?: readonly DownName[]
  /** Wired before it. */
  needs?: readonly LateBlock<Wiring>[]
  /** Whether this page is to have it at all. */
  when?: () => boolean
}

export interface LateBlock<Block> {
  /** Nothing until it is here and wired: what is not here has nothing to stop, redraw or forget. */
  now: Block | undefined
  load(): Promise<Block>
  /** For a tap: at once when it is here, else when it has come. When it does not come, the person is told. */
  use(step: (block: Block) => void): void
}

const FIRST_RETRY_MS = 500
const LAST_RETRY_MS = 30_000

const listed: (Options & { block: LateBlock<Wiring>; fetch(): Promise<unknown> })[] = []
/** The loads that have failed. One that has succeeded since costs nothing to ask for again. */
const failed = new Set<() => Promise<unknown>>()

export function lateBlock<Block extends Wiring>(fetchCode: () => Promise<Block>, options: Options = {}) {
  let loading: Promise<Block> | undefined
  let firstTry: Promise<unknown> | undefined

  const block: LateBlock<Block> = {
    now: undefined,
    load() {
      loading ??= Promise.all([fetchCode(), ...(options.needs ?? []).map((other) => other.load())]).then(
        ([code]) => moveIn(code),
        (error) => {
          loading = undefined
          throw error
        },
      )
      return loading
    },
    use: (step) => (block.now ? step(block.now) : withRoom(block.load(), step)),
  }
  listed.push({ ...options, block, fetch: () => (firstTry ??= keepTrying(FIRST_RETRY_MS)) })
  return block

  function moveIn(code: Block): Block {
    block.now = code
    attempt('block', () => {
      addHandlers(code.frames ?? {})
      const unannounced = Object.keys(code.frames ?? {}).filter((name) => !options.frames?.some((its) => its === name))
      if (unannounced.length > 0) throw new Error(`These frames would not have waited: ${unannounced}`)
    })
    attempt('block', code.wire)
    takeWaiting()
    return code
  }

  async function keepTrying(pauseMs: number): Promise<void> {
    if (await mayFail('block', block.load)) return
    failed.add(block.load)
    setTimeout(() => void keepTrying(Math.min(2 * pauseMs, LAST_RETRY_MS)), pauseMs)
  }
}

/** Asks for every block of this page. The page's `data-blocks` says when each has come or failed a first time. */
export function fetchLateBlocks(): void {
  const fetches = listed.filter(isWanted).map(({ fetch }) => fetch())
  void Promise.all(fetches).then(() => document.documentElement.toggleAttribute('data-blocks', true))
}

/** For a new connection: its frames must not wait out a pause that grew long while there was no line. */
export function retryLateBlocks(): void {
  for (const load of failed) void mayFail('block', load)
}

/** Whether the frame's block is still to come. It is then on its way. */
export function awaitsBlock(name: DownName): boolean {
  const missing = listed.find((one) => !one.block.now && one.frames?.includes(name) && isWanted(one))
  void missing?.fetch()
  return missing !== undefined
}

function isWanted({ when }: Options): boolean {
  return when?.() ?? true
}
