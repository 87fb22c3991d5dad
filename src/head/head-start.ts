/** What can be done for the app while its script is still on its way. It picks the same language once it is here. */

import { local } from '@/net/storage'

const [lang] = (local.get('ew_lang') || navigator.language).toLowerCase().split('-')

// The name on the first frame stands where it will stay: right-to-left readers do not see it jump across.
if (lang === 'ar') document.documentElement.classList.add('starts-rtl')

// Left to the app, the language's texts would be asked for a round trip later.
const packs = document.querySelector<HTMLMetaElement>('meta[name="language-packs"]')?.content.split(' ')
const href = packs?.find((address) => address.includes(`/${lang}-`))
if (href) document.head.append(Object.assign(document.createElement('link'), { rel: 'modulepreload', href }))

// The markup's own language is Chinese: without this a first start is read aloud, and offered for translation, as such.
document.documentElement.lang = href && lang ? lang : 'en'

// The first line sent names the time zone. An older engine tells it only through a date format, and the first is slow.
if (!window.Temporal) window.requestIdleCallback?.(() => Intl.DateTimeFormat())
