/** Every device has a fixed place between 0 and 1, so that raising a release's share only ever adds devices. */

/** The last four bytes of the device's UUID; not a number without one. The desktop app reckons the same way. */
export function rolloutBucket(deviceId: unknown): number {
  const digits = String(deviceId ?? '').replace(/[^0-9a-f]/gi, '')
  return digits.length < 32 ? Number.NaN : Number.parseInt(digits.slice(24, 32), 16) / 0xffffffff
}

/** Every doubt rolls out. Only a share of 0 keeps everybody back. */
export function isWithinRollout(percentage: unknown, deviceId: unknown): boolean {
  const share = Number.parseInt(String(percentage), 10)
  if (Number.isNaN(share) || share >= 100) return true
  if (share <= 0) return false
  const bucket = rolloutBucket(deviceId)
  return Number.isNaN(bucket) || bucket < share / 100
}
