/**
 * The one line to the cloud. It knows nothing of what frames mean: the root registers what a frame and a change of
 * state do, and everyone else only sends. Behind this door:
 *
 * - `line`      the socket, who owns the transport, and whom to tell
 * - `connect`   opening, closing, refusals, and the ways back
 * - `liveness`  the heartbeat, and the probe that unmasks a socket which only looks open
 * - `send`      plain and confirmed sends
 * - `announce`  what every new connection is told: language, presence, a waiting provider key
 * - `native`    lending the transport to a native call
 */

export { deviceId, deviceTz } from './presence'
export { noteUserSpoke } from './resume'
export {
  clearPendingByo,
  isByoKeyArriving,
  onByoKeySettled,
  onPresenceChange,
  sendByoClearOnce,
  sendByoForget,
  sendByoKeyOnce,
  sendByoSwitchOnce,
  setPresenceThread,
} from './ws/announce'
export { connect, connectIfWanted, disconnect, forceReconnect, isBadAuth } from './ws/connect'
export {
  type ConnectionDetail,
  type ConnectionState,
  getBufferedAmount,
  getReadyState,
  getTransportGeneration,
  getTransportOwner,
  onStateChange,
  setActiveGetter,
  setOnMessage,
  setSendFail,
} from './ws/line'
export { askBehind, probeAlive } from './ws/liveness'
export { claimNativeTransport, getTransportBreadcrumbs, releaseNativeTransport } from './ws/native'
export { resetTransportIdentity, sendBinary, wsSend, wsSendConfirmed, wsSendOutcome, wsSendUser } from './ws/send'
