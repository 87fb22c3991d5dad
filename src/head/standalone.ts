/** On the pages that stand alone: a lost style sheet or script comes later. */

import { watchFiles } from './lost-files'

watchFiles()
