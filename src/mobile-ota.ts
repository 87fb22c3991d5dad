/** A classic script of the shells: the controller of the bundles that they run. */

import { createMobileOta } from './ota/bundles'

window.createMobileOta = createMobileOta
