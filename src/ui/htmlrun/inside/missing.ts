/** What the page does without. */

import type { Define } from '../inside'

export function takeAway(define: Define): void {
  // Their use would end its script. Where they are missing, pages go on.
  Reflect.deleteProperty(Navigator.prototype, 'serviceWorker')
  Reflect.deleteProperty(window, 'indexedDB')

  // After a tap, no sandbox keeps a page from the clipboard.
  const refuse = () => Promise.reject(new DOMException('Not available here', 'NotAllowedError'))
  if ('Clipboard' in window)
    for (const name of ['write', 'writeText']) define(Clipboard.prototype, name, { value: refuse })
  const run = document.execCommand.bind(document)
  define(Document.prototype, 'execCommand', {
    value: (command: string, ...more: [boolean?, string?]) => !/^(?:copy|cut)$/i.test(command) && run(command, ...more),
  })
}
