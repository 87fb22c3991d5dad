/** Printing through a connector: the cloud asks for the printers, then sends a job. */

import { frozen } from './frozen'

export const LIST_PRINTERS_FIELDS = frozen(['type'])
export const PRINTERS_FIELDS = frozen(['type', 'items', 'ts'])
export const PRINTER_ITEM_FIELDS = frozen(['name', 'isDefault?', 'status?'])

/** A `jobId` prints at most once. The bytes travel in the frame, so the computer fetches nothing. */
export const PRINT_JOB_FIELDS = frozen(['type', 'jobId', 'file', 'printer?', 'copies?', 'duplex?'])
/** `ok` says that the print queue took the job, never that paper came out. */
export const PRINT_RESULT_FIELDS = frozen(['type', 'jobId', 'ok', 'printer?', 'error?', 'ts'])
