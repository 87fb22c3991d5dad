/** Blocks whose code comes after the first screen. `root/blocks` lists them. */

import { watchTap, withRoom } from '@/ui/lazy'
import { attempt, mayFail } from '@/util/attempt'
import { sleep } from '@/util/wait'
import type { Dashboard, DownName, FrameHandlers } from '@/wire/types'
import { addHandlers, takeWaiting } from './in-turn'
import { root } from './state'

/** What the block's module under `root/wiring` exports, beside the operations that the root calls. */
interface Wiring {
  /** Runs once, on arrival. */
  wire(): void
  frames?: FrameHandlers
  /** Another thread was opened … */
  followThread?(): void
  /** … or a dashboard is filed. A block that arrives is told of both at once, behind its `wire`. */
  followDashboard?(dash: Partial<Dashboard>): void
}

interface Options<Names = readonly DownName[]> {
  /** The names in its `frames`, which must wait for it. */
  frames?: Names
  /** Wired before it. */
  needs?: readonly LateBlock<Wiring>[]
  /** Whether this page is to have it at all. */
  when?: () => boolean
}

export interface LateBlock<Block> {
  /** Nothing until it is here and wired: what is not here has nothing to stop, redraw or forget. */
  now: Block | undefined
  load(): Promise<Block>
  /** For a tap: at once when it is here, else as `withRoom` does it. */
  use(step: (block: Block) => void, isWanted?: () => boolean): void
}

/** The list itself, as long as it names every frame that the block handles, and no other. */
type Exactly<Name, Names extends readonly unknown[]> = [Name] extends [never]
  ? Names
  : [Exclude<Name, Names[number]>, Exclude<Names[number], Name>] extends [never, never]
    ? Names
    : { missing: Exclude<Name, Names[number]>; surplus: Exclude<Names[number], Name> }

type FramesOf<Block> = Block extends { frames: infer Handlers } ? Extract<keyof Handlers, DownName> : never

/** On a fast line the first history is here before anybody could have pressed a key. */
const FIRST_SCREEN_ALONE_MS = 250
const FIRST_RETRY_MS = 500
const LAST_RETRY_MS = 30_000

const listed: (Options & { block: LateBlock<Wiring>; fetch(): Promise<unknown> })[] = []
/** The loads that have failed. One that has succeeded since costs nothing to ask for again. */
const failed = new Set<() => Promise<unknown>>()
let firstScreenAlone: Promise<unknown> | undefined

export function lateBlock<Block extends Wiring, const Names extends readonly DownName[] = []>(
  fetchCode: () => Promise<Block>,
  options: Options<Names & Exactly<FramesOf<Block>, Names>> = {},
) {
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
    use: (step, isWanted = watchTap()) => (block.now ? step(block.now) : withRoom(block.load(), step, isWanted)),
  }
  listed.push({
    ...options,
    block,
    fetch: () => (firstTry ??= Promise.resolve(firstScreenAlone).then(() => keepTrying(FIRST_RETRY_MS))),
  })
  return block

  function moveIn(code: Block): Block {
    block.now = code
    attempt('block', () => addHandlers(code.frames ?? {}))
    attempt('block', code.wire)
    attempt('block', () => code.followDashboard?.(root.dash))
    attempt('block', () => code.followThread?.())
    takeWaiting()
    return code
  }

  async function keepTrying(pauseMs: number): Promise<void> {
    if (await mayFail('block', block.load)) return
    failed.add(block.load)
    setTimeout(() => void keepTrying(Math.min(2 * pauseMs, LAST_RETRY_MS)), pauseMs)
  }
}

/** At the end of the start. Only a tap brings a block any sooner. */
export function leaveFirstScreenAlone(): void {
  firstScreenAlone = sleep(FIRST_SCREEN_ALONE_MS)
}

/** Asks for every block of this page. The page's `data-blocks` says when each has come or failed a first time. */
export function fetchLateBlocks(): void {
  const fetches = listed.filter(isWanted).map(({ fetch }) => fetch())
  void Promise.all(fetches).then(() => document.documentElement.toggleAttribute('data-blocks', true))
}

export function tellOfThread(): void {
  for (const { block } of listed) attempt('block', () => block.now?.followThread?.())
}

export function tellOfDashboard(dash: Dashboard): void {
  for (const { block } of listed) attempt('block', () => block.now?.followDashboard?.(dash))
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
