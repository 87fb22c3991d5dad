/** The version of this front end: "v" and a number that rises with every release. */

export const APPVER = 'v1'
