/** The three ways to rename a row in place: double click or long press on its name, F2 on the row. */

const HOLD_MS = 500
const HOLD_SLOP_PX = 10
/** A mouse click on the name waits this long for its second half. */
const DOUBLE_CLICK_MS = 500

export function bindListRename(row: HTMLElement, name: HTMLElement, edit: () => void): void {
  /** The finger or pen that last came down on the name; nothing after a mouse. */
  let touch: PointerEvent | undefined
  let held = false
  let holdTimer = 0
  let clickTimer = 0

  name.classList.add('inline-rename-target')
  name.oncontextmenu = (event) => event.preventDefault()
  name.ondblclick = begin
  row.onkeydown = (event) => {
    if (event.key === 'F2') begin(event)
  }

  name.onpointerdown = (event) => {
    touch = event.pointerType === 'mouse' ? undefined : event
    stopHolding()
    if (touch) holdTimer = window.setTimeout(onHeld, HOLD_MS)
  }
  name.onpointermove = ({ clientX, clientY }) => {
    if (touch && Math.hypot(clientX - touch.clientX, clientY - touch.clientY) > HOLD_SLOP_PX) stopHolding()
  }
  name.onpointerup = stopHolding
  name.onpointercancel = stopHolding

  // Not every system sends a click after a long press; the next press must not pay for that.
  row.onpointerdown = () => {
    held = false
  }
  row.addEventListener('click', swallowClickAfterHold, true)
  name.onclick = (event) => {
    if (touch) return
    event.stopPropagation()
    clearTimeout(clickTimer)
    clickTimer = window.setTimeout(() => row.offsetParent && row.click(), DOUBLE_CLICK_MS)
  }

  function begin(event?: Event): void {
    event?.preventDefault()
    stopHolding()
    clearTimeout(clickTimer)
    if (row.isConnected) edit()
  }

  function onHeld(): void {
    held = true
    begin()
  }

  function stopHolding(): void {
    clearTimeout(holdTimer)
  }

  function swallowClickAfterHold(click: MouseEvent): void {
    const byKeyboard = click.detail === 0
    if (held && !byKeyboard) click.stopImmediatePropagation()
    held = false
  }
}
