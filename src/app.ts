/**
 * The composition root: the start-up, as a list. Every block is a leaf that does nothing until it is wired here.
 *
 * What the first screen can do without comes right after it, and wires itself then: see `root/blocks`.
 *
 * The road of a frame: `net/ws` reads it off the line, `root/dispatch` finds its handler, a block under `app/`
 * changes its state, and `ui/` draws the result.
 */

import './root/blocks'
import { boot, markStarting, onceShown } from './root/boot'
import { wireConsent } from './root/consent'
import { wireDispatch } from './root/dispatch'
import { holdFooter } from './root/footer'
import { wirePageLife } from './root/page-life'
import { wireWelcome } from './root/welcome'
import { wireAccount } from './root/wiring/account'
import { wireHeader } from './root/wiring/header'
import { wireKit } from './root/wiring/kit'
import { wireLang } from './root/wiring/lang'
import { wireLine } from './root/wiring/line'
import { wireNavigation } from './root/wiring/navigation'
import { wireRoster } from './root/wiring/roster'
import { wireSending } from './root/wiring/sending'
import { wireSettings } from './root/wiring/settings'
import { wireTalk } from './root/wiring/talk'
import { wireThreads } from './root/wiring/threads'
import { wireTranscript } from './root/wiring/transcript'
import { attempt } from './util/attempt'

onceShown(start)

function start(): void {
  markStarting()

  // The wiring is one stretch: no frame, tap or timer comes in between.
  holdFooter() // the composer's elements
  wireLang() // the display language
  wireKit() // toast, error line, press feedback
  wireTranscript() // the message log and the delivery ledger
  wireHeader() // status line, thinking line, the names of threads
  wireAccount() // who is signed in, and the gate
  wireLine() // the outbox and the choice of backend
  wireThreads() // history, and the thread on screen
  wireSending() // the composer, replies, the stop key
  wireTalk() // the call button
  wireRoster() // computers, agents, the home list
  attempt('navigation', wireNavigation) // list, chat and "Me"
  attempt('settings', wireSettings) // the settings page
  wirePageLife() // hiding, waking, the on-screen keyboard
  wireConsent() // the data-consent screen
  wireWelcome() // an empty conversation, and the composer's mode
  wireDispatch() // a handler for each frame

  void boot()
}
