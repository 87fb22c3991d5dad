/** Inside a phone shell, brings in the bridge's runtime. A browser has no use for it and is spared the download. */

import { inNativeShell } from '@/util/native-shell'

// Only a tag that the parser meets is sure to run before the app's module.
if (inNativeShell()) document.write('<script defer src="/vendor/capacitor.js"></script>')
