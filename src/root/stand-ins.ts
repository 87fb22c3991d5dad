/**
 * Blocks that are not built yet, under their final names, doing no harm.
 * When a block arrives, its entry leaves this file and the imports of it point to the block.
 */

// The native shells

/** The native voice-call bridge. */
export const NVC = {
  owns: () => false,
  acceptsCredential: (_token: string) => false,
  updateCredential: () => {},
  start: async () => false,
  stop: async (_keepOffline: boolean) => true,
  takeStartFailure: () => null,
  pickupCapability: () => '',
  voiceRideCapability: () => '',
  setPickup: async (_order: unknown) => ({ ok: false }),
  bootstrap: async () => false,
  reclaimIfIdle: async () => false,
  stopForIdentitySwitch: async () => true,
  speaking: () => false,
  stopSpeaking: () => {},
  stopPlayback: () => {},
  replayMedia: async (_urls: readonly string[]) => false,
}

/** The device's audio session. */
export const NA = { playOn: () => {}, playOff: () => {} }

/** The Android shell's keep-alive of a web call. */
export const CALLKA = {
  available: () => false,
  held: () => false,
  start: async (_options: { lang: string }) => false,
  stop: async () => {},
  reset: async () => {},
}

/** The native chat surface. */
export const NCI = {
  sync: () => {},
  formFills: () => true,
  pickAttachments: (_labels: Record<string, string>): Promise<unknown> | undefined => undefined,
  install: () => document.documentElement.removeAttribute('data-native-shell'),
}

/** Lets the native composer drive the slash menu and the plus menu. */
export const initNativeComposerMenus = (_menus: { ta: HTMLElement; menu: HTMLElement; plus: unknown }) => {}

/** True when the native composer took the text. */
export const fillNativeComposer = (_text: string) => false

/** Ends the shell's own push registration. */
export const nativePushLogout = async () => {}
