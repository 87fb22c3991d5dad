/** Tells a rejection caused by the system taking the audio device away (a phone call, an alarm) from a crash. */

export function isAudioInterruption(message: string): boolean {
  return /audio device|start the audio/i.test(message)
}
