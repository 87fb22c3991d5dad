/** How much of a typed line the cloud keeps. The user's words are compared with the cloud's by this cut. */

/** In UTF-16 units. */
const TEXT_UPLINK_KEEP = 8000

/** A longer one would arrive cut. */
export function fitsOneMessage(text: string): boolean {
  return text.trim().length <= TEXT_UPLINK_KEEP
}

export function textAsServerKeeps(text = ''): string {
  return text.trim().slice(0, TEXT_UPLINK_KEEP).trimEnd()
}
