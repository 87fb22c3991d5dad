/**
 * The parts that hear. One set serves all calls of the page and sleeps between them: engines keep a worklet node for
 * good, even in a context that is closed.
 */

import { t } from '@/i18n'
import { mayFail } from '@/util/attempt'
import { reportClientError } from '../client-error'
import { type DetectorFiles, forgetFiles, loadDetector } from './files'
import { PROCESSOR } from './names'

export type EarParts = [AudioWorkletNode, Worker]

export interface Ear {
  context: AudioContext
  parts?: Promise<EarParts>
  worker?: Worker
  /** All parts have started. */
  ready?: boolean
  /** Of the latest detector, until it is destroyed. */
  onBroken?: (why: 'context' | 'worker') => void
}

let ear: Ear | undefined

/** Call it inside the user's tap: only there does an iPhone let audio begin. */
export function wakeEar(): Ear {
  // A phone call leaves an iPhone's context "interrupted", often for good.
  if (ear && !['running', 'suspended'].includes(ear.context.state)) closeEar(ear)
  ear ??= { context: new AudioContext() }
  ear.context.resume().catch(() => {})
  return ear
}

export function partsOf(ear: Ear): Promise<EarParts> {
  ear.parts ??= start(ear).catch((error: unknown) => {
    closeEar(ear)
    throw error
  })
  return ear.parts
}

/** After a call. Parts that have not started by then may never do so, and would take the next call along. */
export function restEar(old: Ear): void {
  old.onBroken = undefined
  if (old.parts && !old.ready) closeEar(old)
  else sleepOnceAwake(old).catch(() => {})
}

/** A suspend that overtakes the resume leaves Chromium with a context that says it runs, and stands still for good. */
async function sleepOnceAwake(old: Ear): Promise<void> {
  await old.context.resume()
  // The next call may have it by now.
  if (!old.onBroken) await old.context.suspend()
}

/** The next call makes a new one. */
export function closeEar(old: Ear): void {
  if (ear === old) ear = undefined
  old.worker?.terminate()
  if (old.context.state !== 'closed') void mayFail('detector', () => old.context.close())
}

async function start(ear: Ear): Promise<EarParts> {
  const files = await loadDetector()
  const [framer, worker] = await Promise.all([startWorklet(ear.context, files), startWorker(ear, files)])
  const breakDown = (why: 'context' | 'worker') => {
    closeEar(ear)
    ear.onBroken?.(why)
  }
  framer.onprocessorerror = () => breakDown('context')
  worker.onerror = (event) => {
    // Left alone it would reach the page's error bar as well.
    event.preventDefault()
    reportClientError('vad_worker_error', { message: event.message })
    breakDown('worker')
  }
  ear.ready = true
  return [framer, worker]
}

async function startWorklet(context: AudioContext, { worklet }: DetectorFiles): Promise<AudioWorkletNode> {
  await context.audioWorklet.addModule(worklet).catch(() => Promise.reject(unusableFiles()))
  const framer = new AudioWorkletNode(context, PROCESSOR, { channelCount: 1, channelCountMode: 'explicit' })
  // It puts out silence; but not every browser runs a node that leads nowhere.
  framer.connect(context.destination)
  return framer
}

function startWorker(ear: Ear, files: DetectorFiles): Promise<Worker> {
  const worker = new Worker(files.worker)
  ear.worker = worker
  return new Promise((ready, fail) => {
    worker.onmessage = () => ready(worker)
    worker.onerror = (event) => {
      event.preventDefault()
      fail(unusableFiles())
    }
    files.weights.arrayBuffer().then((bytes) => worker.postMessage(bytes, [bytes]), fail)
  })
}

function unusableFiles(): Error {
  forgetFiles()
  return new Error(t('vad.lib_fail'))
}
