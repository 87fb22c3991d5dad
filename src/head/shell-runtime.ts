/** Inside a phone shell, brings in the bridge's runtime and what switches bundles. A browser is spared the download. */

import { inNativeShell } from '@/util/native-shell'

const SCRIPTS = ['/vendor/capacitor.js', '/staged-rollout.js', '/mobile-ota.js']

// Only a tag that the parser meets is sure to run before the app's module.
if (inNativeShell()) for (const src of SCRIPTS) document.write(`<script defer src="${src}"></script>`)
