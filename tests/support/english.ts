/** The app waits only a few seconds for its texts. Here they are built on demand, so they are fetched before it asks. */

import { PACKS } from '@/i18n/lang/langs'

await PACKS.en()
