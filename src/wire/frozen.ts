/** How the contract declares its tables. */

/**
 * `table`, frozen and with its literal types kept. The bundler keeps every bare `Object.freeze`; the annotation lets
 * it drop the tables that the app never reads.
 */
/* @__NO_SIDE_EFFECTS__ */
export function frozen<const Table extends object>(table: Table): Readonly<Table> {
  return Object.freeze(table)
}
