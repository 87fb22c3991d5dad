/** Off the page's thread: runs the model on each frame from the worklet, and tells the page what it heard. */

import { createSegmenter } from '@/util/segmenter'
import { createSpeechModel, type SpeechModel } from '@/util/speech-model'

let model: SpeechModel | undefined

/** First come the weights; then, for each stretch of listening, a port from the worklet and one to the page. */
self.onmessage = ({ data: weights, ports: [worklet, page] }: MessageEvent<ArrayBuffer>) => {
  if (!model) {
    model = createSpeechModel(new Float32Array(weights))
    postMessage('ready')
  } else if (worklet && page) {
    const segment = createSegmenter(model)
    let isNewMicrophone = false
    // An empty frame says that another microphone takes over.
    worklet.onmessage = ({ data: frame }: MessageEvent<Float32Array>) => {
      if (frame.length > 0) page.postMessage(segment(frame, isNewMicrophone))
      isNewMicrophone = frame.length === 0
    }
  }
}
