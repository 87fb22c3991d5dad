/** How the app and the standalone pages write down a sign-in. */

interface Stored {
  mode?: unknown
}

/** A token is sent to whatever address stands beside it, so the account's never joins that of somebody's own server. */
export function withCloudToken<Config extends Stored>(
  stored: Config,
  token: string,
): Config | { mode: string; token: string } {
  return stored.mode === 'local' ? { mode: 'cloud', token } : { ...stored, token }
}
