/** A line that is dead takes a frame as well. What cannot be said again by itself waits for a sign that it has come. */

import { askBehind, getTransportOwner, probeAlive } from './ws'

/** Whether the cloud has what was just sent. A dead line is found out within seconds. */
export function hasArrived(): Promise<boolean> {
  // A native call answers for its line itself.
  if (getTransportOwner() !== 'web') return Promise.resolve(true)
  return new Promise((answer) => {
    askBehind(
      () => answer(true),
      () => answer(false),
    )
    probeAlive()
  })
}
