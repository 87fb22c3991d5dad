/*
 * Checks which chips the strip draws for a list of contacts, and that its wipe step empties it.
 */
import { expect, test } from 'vitest'
import { runWipeStep } from '@/util/wipe'
import { contactsEl, renderContacts } from './contacts'

const chips = () => Array.from(contactsEl.querySelectorAll('button'), ({ className, title }) => [className, title])
const CONTACTS = [
  { id: 'assistant', name: 'Ann', online: true },
  { id: 'coder', name: 'Cy', blurb: 'Writes code', online: false },
]

test('two contacts or more are mirrored, until the wipe', () => {
  renderContacts(CONTACTS.slice(1), 'assistant', () => {})
  expect(chips()).toEqual([])
  renderContacts(CONTACTS, 'assistant', () => {})
  // Ann has no blurb, so her name is the title; Cy's blurb goes before his name, with the offline
  // word after it.
  expect(chips()).toEqual([
    ['contactchip active', 'Ann'],
    ['contactchip off', 'Writes code · offline'],
  ])
  runWipeStep('contacts strip')
  expect(chips()).toEqual([])
})
