/** Operations whose answer no screen shows. */

export { stopVoice } from '@/app/call'
export { reclaimIfIdle } from '@/app/native-call'
