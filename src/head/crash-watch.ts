/** Third script of the page. It must work when nothing else does, so it is built on its own and loads nothing. */

import { watchFiles, watchStart } from './lost-files'
import { watchPage } from './watch'

watchPage()
watchFiles()
watchStart()
