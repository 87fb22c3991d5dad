/** Answers a drawing with whether it can be shown without holding up the page. */

import { isCheapToDraw } from '@/util/drawing-cost'

addEventListener(
  'message',
  ({ data }) =>
    void data.text().then(
      (source: string) => postMessage(isCheapToDraw(source)),
      () => postMessage(undefined),
    ),
)
