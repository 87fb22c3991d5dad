/** Answers a drawing with whether it can be shown without holding up the page. */

import { isCheapToDraw } from '@/util/drawing-cost'

self.onmessage = ({ data: drawing }: MessageEvent<Blob>) =>
  void drawing
    .text()
    .then(isCheapToDraw, () => undefined)
    .then((answer) => postMessage(answer))
