/** The name on the first frame stands where it will stay: right-to-left readers do not see it jump across. */

import { local } from '@/net/storage'

// The app picks the same language, but only once its script has arrived.
if (/^ar\b/i.test(local.get('ew_lang') || navigator.language)) document.documentElement.classList.add('starts-rtl')
