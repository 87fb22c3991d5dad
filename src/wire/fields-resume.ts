/** Picking up a reply after a dropped line: the app says what it last received, the cloud replays the rest. */

import { frozen } from './frozen'

export const RESUME = 'resume'

/** The header; `n` replayed frames follow it. With `gap` nothing is replayed and the cursor jumps to `rs`. */
export const RESUME_FIELDS = frozen(['type', 'ep', 'rs', 'n', 'gap?'])

/** Query parameters of the socket address, in the order in which they are written. */
export const RESUME_QUERY = frozen({ id: 'rsid', ep: 'rsep', seq: 'rs', quiet: 'rsq' })

/** The fields added to a reply's finished frames, on connections that named an instance. */
export const RESUME_STAMP = frozen({ seq: 'rs', replay: 'replay', quiet: 'quiet' })
