/** Starts and stops that overlap in a way that no key allows. */

export { startVoice, stopVoice } from '@/app/call'
export { reclaimIfIdle } from '@/app/native-call'
export { isBusy } from '@/app/native-call/ownership'
