/** Printing through a connector: the cloud asks for the printers, then sends a job. */

export const LIST_PRINTERS_FIELDS = Object.freeze(['type'] as const)
export const PRINTERS_FIELDS = Object.freeze(['type', 'items', 'ts'] as const)
export const PRINTER_ITEM_FIELDS = Object.freeze(['name', 'isDefault?', 'status?'] as const)

/** A `jobId` prints at most once. The bytes travel in the frame, so the computer fetches nothing. */
export const PRINT_JOB_FIELDS = Object.freeze(['type', 'jobId', 'file', 'printer?', 'copies?', 'duplex?'] as const)
/** `ok` says that the print queue took the job, never that paper came out. */
export const PRINT_RESULT_FIELDS = Object.freeze(['type', 'jobId', 'ok', 'printer?', 'error?', 'ts'] as const)
