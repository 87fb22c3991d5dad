/** What the rooms of the native surface share. */

export interface NativeChatDeps {
  /** These four leave the page with the footer, and go on working. */
  composeEl: HTMLElement
  ta: HTMLTextAreaElement
  talkbar: HTMLElement
  vtoggle: HTMLElement
  showConsent(review: boolean): void
}

export const PLUGIN = 'NativeChatInteraction'

export const shell = {
  /** The surface has taken over, for the rest of the page's life. */
  live: false,
  version: 0,
  /** It renews its sign-in form whenever the page's is opened anew. */
  authFill: false,
  /** It has a picker of its own, until a try shows otherwise. */
  picks: true,
  /** A tap on it has asked for the sign-in curtain, which then stays until Back. */
  curtainAsked: false,
}

export let deps: NativeChatDeps

export function setDeps(given: NativeChatDeps): void {
  deps = given
}
