/** A classic script of the shells: which devices take a release that goes out to a share of them. */

import { isWithinRollout, rolloutBucket } from './ota/rollout'

window.StagedRollout = { isWithinRollout, rolloutBucket }
