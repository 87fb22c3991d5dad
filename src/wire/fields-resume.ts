/** Picking up a reply after a dropped line: the app says what it last received, the cloud replays the rest. */

export const RESUME = 'resume'

/** The header; `n` replayed frames follow it. With `gap` nothing is replayed and the cursor jumps to `rs`. */
export const RESUME_FIELDS = Object.freeze(['type', 'ep', 'rs', 'n', 'gap?'] as const)

/** Query parameters of the socket address, in the order in which they are written. */
export const RESUME_QUERY = Object.freeze({ id: 'rsid', ep: 'rsep', seq: 'rs', quiet: 'rsq' } as const)

/** The fields added to a reply's finished frames, on connections that named an instance. */
export const RESUME_STAMP = Object.freeze({ seq: 'rs', replay: 'replay', quiet: 'quiet' } as const)
