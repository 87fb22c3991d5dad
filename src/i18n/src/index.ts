/** The whole catalogue. The build cuts it into one pack per language; the tables never reach the browser. */

import account from './account'
import agents from './agents'
import chat from './chat'
import engines from './engines'
import files from './files'
import misc from './misc'
import native from './native'
import ossLicenses from './oss-licenses'
import quota from './quota'
import settings from './settings'
import settingsPage from './settings-page'
import sharedAgents from './shared/agents'
import sharedBilling from './shared/billing'
import sharedChat from './shared/chat'
import sharedCodeCheck from './shared/code-check'
import sharedFiles from './shared/files'
import sharedStopAll from './shared/stop-all'
import sharedVoice from './shared/voice'
import sharedWork from './shared/work'
import skills from './skills'
import statusVoice from './status-voice'
import voice from './voice'
import work from './work'

export default {
  ...account,
  ...agents,
  ...chat,
  ...engines,
  ...files,
  ...misc,
  ...native,
  ...ossLicenses,
  ...quota,
  ...settings,
  ...settingsPage,
  ...sharedAgents,
  ...sharedBilling,
  ...sharedChat,
  ...sharedCodeCheck,
  ...sharedFiles,
  ...sharedStopAll,
  ...sharedVoice,
  ...sharedWork,
  ...skills,
  ...statusVoice,
  ...voice,
  ...work,
}
