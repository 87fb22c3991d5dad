/** Takes tokens and addresses out of an error's words before they are shown or sent. */

export function scrub(value: unknown): string {
  return String(value ?? '')
    .replace(/eyJ[\w.-]{8,}/g, '[jwt]')
    .replace(/https?:\/\/\S*/gi, '[url]')
    .replace(/[?&#](t|token|key|auth|auth_token)=[^&\s]*/gi, '$1=[x]')
}
