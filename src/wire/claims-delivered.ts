/** The one module the desktop connector loads, so that it judges a sentence by the same rules as the cloud. */

export { claimsCancelled, claimsChanged } from './claims-action'
export { claimsEmailed } from './claims-email'
export { claimsFileDelivered, promisesFileAtEnd } from './claims-file'
export { claimsVerified } from './claims-verified'
