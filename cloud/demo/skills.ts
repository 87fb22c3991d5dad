/** What a slash offers in the demo. */

import type { Skill, SlashItem } from '@/wire/types'

/** Each is a word that the assistant understands. */
export const ASSISTANT_SKILLS: Skill[] = [
  { name: 'picture', description: 'Paint two pictures to zoom and swipe' },
  { name: 'page', description: 'Write a small web page, and run it here' },
  { name: 'file', description: 'Write a report as text and as a PDF' },
  { name: 'think', description: 'Think aloud, and remember the result' },
  { name: 'help', kind: 'command', description: 'List what to type' },
  { name: 'slow', kind: 'command', description: 'Take 15 seconds, so that lines queue' },
]

/**
 * None of these has a `kind`, as two of the assistant's have. Instead they bring the optional
 * fields that the list above lacks: `argHint`, which names what may follow the skill, and
 * `source`, which says that a skill came with a plugin. Keep one of each, so that both are met in
 * the demo.
 */
export const AGENT_SKILLS: Skill[] = [
  { name: 'release-notes', description: 'Write the notes from the finished work', argHint: 'version' },
  { name: 'resize-photos', description: 'Make the three shop sizes of new photos', source: 'plugin' },
]

/** As every connector reports them. */
export const SLASH_COMMANDS: SlashItem[] = [
  { cmd: '/status', desc: 'Say how the work stands' },
  { cmd: '/review', desc: 'Check the latest changes for mistakes', aliases: ['rv'] },
  { cmd: '/compact', desc: 'Sum up the conversation to free its context' },
]
