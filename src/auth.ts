/** The one script of the standalone pages `/signup.html`, `/login.html` and `/reset.html`. */

import { applyStaticText, wireForm } from './auth/form'
import { goNext, showScreen } from './auth/page'
import { storeToken } from './auth/service'
import { applyLang } from './auth/texts'
import { dropFragment, giveUpGoogle, takeGoogleMark, tokenInFragment } from './net/sign-in-marks'
import { endDoubleTaps } from './ui/double-tap'

applyLang()
applyStaticText()
endDoubleTaps()
if (captureHashToken()) {
  goNext('doneVerified')
} else {
  wireForm()
  showScreen('formScreen')
}

/** Takes the token of a Google sign-in that was started in this browser. One that came unasked is dropped. */
function captureHashToken(): boolean {
  const token = tokenInFragment()
  if (!token) {
    giveUpGoogle()
    return false
  }
  dropFragment()
  const asked = takeGoogleMark(token)
  if (asked) storeToken(token)
  return asked
}
