/** Where the service's short link leads: a phone is told what there is for it, a computer goes to the downloads. */

import { serviceOrigin } from '@/net/service-origin'
import { byId, h } from '@/ui/dom'
import { adoptLang } from './lang'
import { LANDING } from './texts'

const { userAgent, maxTouchPoints, platform } = navigator
// An iPad calls itself a Mac.
const isApple = /iPad|iPhone|iPod/.test(userAgent) || (maxTouchPoints > 1 && platform.includes('Mac'))
const isAndroid = /android/i.test(userAgent)

if (isApple || isAndroid) {
  const texts = LANDING[adoptLang()]
  const line = byId('line')
  line.textContent = isApple ? texts.IOS : texts.ANDROID
  const href = `${serviceOrigin()}/android/UVRA.apk`
  if (!isApple) line.after(h('a', { id: 'dlAndroid', class: 'authbtn', href, download: true }, texts.ANDROID_BTN))
} else {
  location.replace(`${serviceOrigin()}/#downloads`)
}
