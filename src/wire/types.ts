/**
 * The frames as types: the name picks the record, so that a misspelt frame or field does not compile. In a frame that
 * arrived any field may be missing, since its reader (`util/read-frame`) takes out whatever has the wrong type; what is
 * there has the type that stands here.
 */

import type { FRAME } from './frames'
import type { FromConnectorRecords, ToConnectorRecords } from './types/connector'
import type { Delivery, DownRecords, IgnoredName } from './types/down'
import type { UpRecords } from './types/up'

export type * from './types/conversation'
export type * from './types/dashboard'
export type { Delivery, ReadRecords } from './types/down'
export type * from './types/tasks'
export type * from './types/work'

export type FrameName = (typeof FRAME)[keyof typeof FRAME]

/** What reaches the app: from the cloud, a fleet server or the native shell. */
export type DownName = keyof DownRecords
export type Down<N extends DownName> = { [K in N]: { type: K } & Partial<DownRecords[K]> & Delivery }[N]
export type DownFrame = Down<DownName>

/** What the app sends. */
export type UpName = keyof UpRecords
export type Up<N extends UpName> = { [K in N]: { type: K } & UpRecords[K] }[N]
export type UpFrame = Up<UpName>

/** What the cloud sends a connector. */
export type ToConnectorName = keyof ToConnectorRecords
export type ToConnector<N extends ToConnectorName> = { [K in N]: { type: K } & ToConnectorRecords[K] }[N]

/** What a connector sends the cloud. */
export type FromConnectorName = keyof FromConnectorRecords
export type FromConnector<N extends FromConnectorName> = { [K in N]: { type: K } & FromConnectorRecords[K] }[N]

export type HandledName = Exclude<DownName, IgnoredName>

/** Inside `<N extends HandledName>(frame: Down<N>)`, `handlers[frame.type]?.(frame)` needs no cast. */
export type FrameHandlers = { [N in HandledName]?: (frame: Down<N>) => void }

export type Dashboard = Down<'dashboard'>
