/** The cloud's clock as seen from here. Agents' times are compared on it, since a phone's own may be minutes off. */

const KEEP = 10

const samples: number[] = []

/** Notes the cloud time of a frame that arrived at device time `local`; false when it is no usable time. */
export function noteServerTs(ts: unknown, local = Date.now()): boolean {
  const cloud = Number(ts)
  if (!Number.isFinite(cloud) || cloud <= 0 || !Number.isFinite(local)) return false
  samples.push(cloud - local)
  if (samples.length > KEEP) samples.shift()
  return true
}

/** Travel time only ever makes a sample smaller, so the largest is the closest to the truth. */
export function serverSkew(): number {
  return samples.length > 0 ? Math.max(...samples) : 0
}

export function serverNow(): number {
  return Date.now() + serverSkew()
}
