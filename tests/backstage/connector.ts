export { startConnUpdate } from '@/app/connector-update'
