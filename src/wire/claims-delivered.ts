/** The one module the desktop connector loads, so that it judges a sentence by the same rules as the cloud. */

export { claimsCancelled, claimsChanged } from './guards/claims-action'
export { claimsEmailed } from './guards/claims-email'
export { claimsFileDelivered, promisesFileAtEnd } from './guards/claims-file'
export { claimsVerified } from './guards/claims-verified'
