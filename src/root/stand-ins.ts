/**
 * Blocks that are not built yet, under their final names, doing no harm.
 * When a block arrives, its entry leaves this file and the imports of it point to the block.
 */

// Voice calls and playback

/** True when the microphone is known to be off. */
export const releaseMic = async (_stayOffline: boolean) => true

// The native shells

/** The native voice-call bridge. */
export const NVC = {
  owns: () => false,
  acceptsCredential: () => false,
  bootstrap: async () => false,
  stopForIdentitySwitch: async () => true,
}

/** The native chat surface. */
export const NCI = {
  sync: () => {},
  install: () => document.documentElement.removeAttribute('data-native-shell'),
}

// Attachments, composer menus and media viewers

// Agents' live work

// Usage, models and agent management
