/** How much of a typed line the cloud keeps. The user's words are compared with the cloud's by this cut. */

/** In UTF-16 units. */
const TEXT_UPLINK_KEEP = 8000

export function textAsServerKeeps(text = ''): string {
  return text.trim().slice(0, TEXT_UPLINK_KEEP).trimEnd()
}
