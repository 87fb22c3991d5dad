/** Attachments before they are sent: a tray for each thread, and the two ways out of it, typed and spoken. */

import './staged.css'

export { rankWhy, tooBigForUpload, UPLOAD_MAX_MB } from '@/util/upload-rules'
export { type AttachBubbleView, drawAttachBubble } from './staged/bubble'
export {
  callOffUpload,
  commitVoiceFiles,
  flushStaged,
  hasUnsentFiles,
  initStaged,
  takeStagedForVoice,
} from './staged/send'
export { textFile } from './staged/text-file'
export {
  clearStaged,
  hasStaged,
  MAX_N,
  markStagedRiding,
  markTrayStayedOnce,
  releaseStagedItems,
  renderStaged,
  restoreStaged,
  type StagedItem,
  stageFor,
  type TrayTake,
  trayOf,
} from './staged/tray'
