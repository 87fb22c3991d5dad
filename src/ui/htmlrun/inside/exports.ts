/**
 * What leaves the page when its keys are tapped, and the sandbox keeps in: the app takes its files, a window prints, and
 * what it copies goes the old way.
 */

import type { Define } from '../inside'

export function giveExports(define: Define): void {
  /** In the page: a tap on the app beside it is no wish for anything in here. */
  const isAsked = () => navigator.userActivation?.isActive !== false
  const tell = (uvra: string, more?: object) => parent.postMessage({ uvra, ...more }, '*')

  /** Many a page gives an address back as soon as it has clicked its link. */
  const made = new Map<string, unknown>()
  const { createObjectURL, revokeObjectURL } = URL
  define(URL, 'createObjectURL', {
    value(bytes: Blob) {
      const address = createObjectURL(bytes)
      made.set(address, bytes)
      return address
    },
  })
  define(URL, 'revokeObjectURL', {
    value(address: string) {
      made.delete(address)
      revokeObjectURL(address)
    },
  })
  const save = (click: Event) => {
    const link = click.currentTarget
    if (click.defaultPrevented || !(link instanceof HTMLAnchorElement) || !/^(?:blob|data):/i.test(link.href)) return
    click.preventDefault()
    if (!isAsked()) return
    const { href, download: name } = link
    const held = made.get(href)
    const bytes = held ? Promise.resolve(held) : fetch(href).then((response) => response.blob())
    void bytes.then((bytes) => tell('save', { bytes, name }))
  }
  const watch = (link: unknown) => {
    if (link instanceof HTMLAnchorElement && link.hasAttribute('download')) link.addEventListener('click', save)
  }
  addEventListener('click', (click) => click.composedPath().forEach(watch), true)
  // A link that is in no document sends its click to nobody else.
  const { click, dispatchEvent } = HTMLAnchorElement.prototype
  define(HTMLAnchorElement.prototype, 'click', {
    value(this: HTMLAnchorElement) {
      watch(this)
      click.call(this)
    },
  })
  define(HTMLAnchorElement.prototype, 'dispatchEvent', {
    value(this: HTMLAnchorElement, event: Event) {
      watch(this)
      // One that cannot be cancelled would go to the sandbox as well.
      if (event.type !== 'click' || event.cancelable) return dispatchEvent.call(this, event)
      click.call(this)
      return true
    },
  })
  // Where it is missing, pages offer a link as above.
  Reflect.deleteProperty(window, 'showSaveFilePicker')

  const writeText = navigator.clipboard?.writeText.bind(navigator.clipboard)
  if (writeText)
    define(navigator.clipboard, 'writeText', {
      value: (text: string) =>
        writeText(text).catch((refusal) => {
          const put = (copy: ClipboardEvent) => {
            copy.clipboardData?.setData('text/plain', text)
            copy.preventDefault()
            copy.stopImmediatePropagation()
          }
          addEventListener('copy', put, true)
          const isCopied = document.execCommand('copy')
          removeEventListener('copy', put, true)
          if (!isCopied) throw refusal
        }),
    })

  const pictureOf = (canvas: HTMLCanvasElement) => {
    const picture = new Image(canvas.clientWidth, canvas.clientHeight)
    try {
      picture.src = canvas.toDataURL()
    } catch {
      // It holds a picture from elsewhere.
    }
    return picture
  }
  define(window, 'print', {
    value() {
      if (!isAsked()) return
      const sheet = open('')
      // A web view without windows gives the app's own.
      if (!sheet || sheet === top) return tell('print')
      const copy = document.documentElement.cloneNode(true)
      if (!(copy instanceof Element)) return
      // What was drawn and filled in is in no copy.
      const LIVE = 'canvas, input, textarea, option'
      const copies = [...copy.querySelectorAll(LIVE)]
      document.querySelectorAll(LIVE).forEach((el, at) => {
        const twin = copies[at]
        if (el instanceof HTMLCanvasElement) twin?.replaceWith(pictureOf(el))
        if (el instanceof HTMLInputElement) twin?.setAttribute('value', el.value)
        if (el instanceof HTMLInputElement) twin?.toggleAttribute('checked', el.checked)
        if (el instanceof HTMLTextAreaElement) twin?.replaceChildren(el.value)
        if (el instanceof HTMLOptionElement) twin?.toggleAttribute('selected', el.selected)
      })
      for (const script of copy.querySelectorAll('script')) script.remove()
      sheet.document.write(`<!doctype html>${copy.outerHTML}`)
      sheet.onload = () => {
        sheet.print()
        // On phones it has only begun, and would end with its window.
        if (matchMedia('(hover: hover)').matches) sheet.close()
      }
      sheet.document.close()
    },
  })
}
