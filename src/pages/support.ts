/** How to reach a person. */

import { SUPPORT_EMAIL } from '@/i18n/src/deployment'
import { local } from '@/net/storage'
import { byId, h } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { adoptLang, askedLang } from './lang'
import { SUPPORT } from './texts'

const texts = SUPPORT[adoptLang(askedLang() || local.get('ew_lang'))]
document.title = `${texts.h} · UVRA`
byId('h').textContent = texts.h
byId('line').textContent = texts.line
Object.assign(byId('mail'), { href: `mailto:${SUPPORT_EMAIL}`, textContent: SUPPORT_EMAIL })

// Whoever is inside the phone app has no question about getting it.
if (!inNativeShell()) {
  const faq = byId('faq')
  for (const { question, answer } of texts.faq) faq.append(h('dt', null, question), h('dd', null, answer))
  faq.hidden = false
}
