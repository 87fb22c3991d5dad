/** The composer's elements. They are held from the start: the native surface takes the footer off the page. */

import { byId } from '@/ui/dom'

export let footer: ReturnType<typeof findElements>

export function holdFooter(): void {
  footer = findElements()
}

function findElements() {
  return {
    composeEl: byId('compose'),
    ta: byId('ta', HTMLTextAreaElement),
    callBtn: byId('talkbar'),
    callLabel: byId('talklabel'),
    wave: byId('wave'),
    fileInput: byId('file', HTMLInputElement),
    attachPrev: byId('attachPrev'),
    attachBtn: byId('attach'),
    plusBtn: byId('compose-plus'),
    menu: byId('slashmenu'),
    consentHint: byId('consentHint'),
  }
}
