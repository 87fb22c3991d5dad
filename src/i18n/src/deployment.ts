/** What the texts say about where the service lives. A deployment sets its own values here. */

export const SITE_HOST = 'uvra.example'
export const SUPPORT_EMAIL = 'support@uvra.example'
