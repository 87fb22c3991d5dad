/**
 * What a page finds in its sandbox. An engine refuses it any memory, any address and any dialog, mostly by an error
 * that ends the page's script. Here it gets its own of each, which end with it and which nobody else can reach.
 */

import { giveDialogs } from './inside/dialogs'
import { keepLinks } from './inside/links'
import { giveMemory } from './inside/memory'
import { takeAway } from './inside/missing'
import { giveSteps } from './inside/steps'

export type Define = typeof define

const FURNITURE = [giveMemory, giveSteps, takeAway, giveDialogs, keepLinks]

/** A script for the frame, before the page's own. Each function travels there as text: it can use nothing from outside. */
export const FURNISH_SANDBOX = `document.currentScript.remove()
for (const give of [${FURNITURE}]) give(${define})`

function define(target: object, key: string, property: PropertyDescriptor): void {
  // Many a page puts its own in their place.
  const open = { configurable: true, ...(property.get ? {} : { writable: true }) }
  Object.defineProperty(target, key, { ...open, ...property })
}
