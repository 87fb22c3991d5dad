/**
 * The field lists of what clients and connectors send up. `CONN_X_FIELDS` is the connector's leg of `FRAME.X`. Some
 * names travel on two legs with two lists, so a receiver chooses by the connection, never by `type` alone.
 */

export * from './fields-uplink/answers'
export * from './fields-uplink/background'
export * from './fields-uplink/conversation'
export * from './fields-uplink/settings'
export * from './fields-uplink/turn'
