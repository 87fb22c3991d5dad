/** The line icons that the page's sprite holds, by their names in the Lucide set. The build reads this list. */

export const ICON_NAMES = [
  'arrow-down',
  'arrow-up',
  'chevron-left',
  'chevron-right',
  'paperclip',
  'square-pen',
  'user-round',
  'x',
] as const

export type IconName = (typeof ICON_NAMES)[number]
