/** While a microphone records: the five bars under the composer, and the call button's dots risen into bars. */

let wave: HTMLElement | undefined
let callButton: HTMLElement | undefined

export function initRecIndicator(waveEl: HTMLElement, callButtonEl: HTMLElement): void {
  wave = waveEl
  callButton = callButtonEl
}

export const recOn = () => show(true)

export const recOff = () => show(false)

function show(recording: boolean): void {
  wave?.classList.toggle('on', recording)
  callButton?.classList.toggle('rec', recording)
}
