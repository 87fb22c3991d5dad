/** Off the page's thread: runs the model on each frame from the worklet, and tells the page what it heard. */

import { createSegmenter } from '@/util/segmenter'
import { createSpeechModel, type SpeechModel } from '@/util/speech-model'

let model: SpeechModel | undefined
let isNewMicrophone = false

/**
 * First come the weights; then, for each stretch of listening, a port from the worklet and one to the page. A message
 * without any says that another microphone takes over.
 */
self.onmessage = ({ data: weights, ports: [worklet, page] }: MessageEvent<ArrayBuffer>) => {
  if (!model) {
    model = createSpeechModel(new Float32Array(weights))
    postMessage('ready')
  } else if (worklet && page) {
    const segment = createSegmenter(model)
    worklet.onmessage = ({ data: frame }: MessageEvent<Float32Array>) => {
      page.postMessage(segment(frame, isNewMicrophone))
      isNewMicrophone = false
    }
  } else isNewMicrophone = true
}
