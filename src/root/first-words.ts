/** Sends what was written before the app was here: `head/first-words` has shown it, but cannot send. */

import { sendTextAgain } from '@/app/text-send'
import { uplinkBrain } from '@/app/thread'
import { session } from '@/net/storage'
import { logEl } from '@/ui/bubble'
import { returnToComposer } from '@/ui/composer'
import { onWipe } from '@/util/wipe'
import { stayWithWords } from './open-thread'

/** Where they are until the start has succeeded. */
const WORDS_KEY = 'ew_first_words'

let words: string[] = []

/** The page is the app's from here on. Nothing is painted before the words stand in the log again. */
export function takeFirstWords(): void {
  words = window.takeFirstWords?.() ?? []
}

export async function sendFirstWords(): Promise<void> {
  if (words.length > 0) session.remove(WORDS_KEY)
  const mayGo = words.length === 0 || stayWithWords()
  for (const text of words.splice(0)) {
    if (!mayGo || !(await sendTextAgain(text))) returnToComposer(text, uplinkBrain())
    // It stood there already, and does not make its entrance again.
    else [...logEl.querySelectorAll('.bubble.me')].at(-1)?.classList.add('ew-noenter')
  }
}

onWipe('unsent text', () => {
  words = []
  session.remove(WORDS_KEY)
})
