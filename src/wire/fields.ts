/**
 * The field lists of the cloud's legs and the shared ones, with their enumerations and caps. `X_FIELDS` describes the
 * frame `FRAME.X` or a nested record, `X_CONN_FIELDS` its leg from the cloud to a connector.
 */

import { FRAME } from './frames'
import { frozen } from './frozen'

export { isOptional, pickFields, stripOptional } from './field-pick'
export * from './fields/account'
export * from './fields/computers'
export * from './fields/diffs'
export * from './fields/models'
export * from './fields/overviews'
export * from './fields/replies'
export * from './fields/tasks'
export * from './fields/work'

/** Every known frame name, in the registry's order. */
export const ALL_FRAMES = frozen(/* @__PURE__ */ Object.values(FRAME))
