/** While a microphone records: the five bars under the composer, and the call button's dots risen into bars. */

let wave: HTMLElement | undefined
let callButton: HTMLElement | undefined
const awaitingEnd: (() => void)[] = []

export function initRecIndicator(waveEl: HTMLElement, callButtonEl: HTMLElement): void {
  wave = waveEl
  callButton = callButtonEl
}

export const recOn = () => show(true)

export function recOff(): void {
  show(false)
  for (const end of awaitingEnd.splice(0)) end()
}

export function recEnds(): Promise<void> {
  return new Promise((end) => awaitingEnd.push(end))
}

function show(recording: boolean): void {
  wave?.classList.toggle('on', recording)
  callButton?.classList.toggle('rec', recording)
}
