/** The service's own address: one build setting, for everything that cannot simply use the page's origin. */

/** Without the setting a build holds a placeholder, which the serving side may replace. */
const SETTING: string = import.meta.env.VITE_CLOUD_ORIGIN ?? '__CLOUD_ORIGIN__'

/** The configured origin, else the page's own. */
export function serviceOrigin(): string {
  return /^https?:\/\//.test(SETTING) ? SETTING : location.origin
}
