/** On a narrow screen the header's keys make room, so that the name stays wide enough to touch. */

import { tools } from './deps'

const NAME_MIN_PX = 44

/** Both watches run before the page is painted, so nothing flickers. Neither is woken by the class itself. */
export function watchHeadFit(): void {
  const { headRight } = tools
  new ResizeObserver(fitHeadRight).observe(headRight.closest('header') ?? document.body)
  const content = { subtree: true, childList: true, characterData: true, attributeFilter: ['hidden', 'aria-pressed'] }
  new MutationObserver(fitHeadRight).observe(headRight, content)
}

function fitHeadRight(): void {
  const { headRight, nameButton } = tools
  headRight.classList.remove('hr-tight')
  const width = nameButton.offsetWidth
  if (width > 0 && width < NAME_MIN_PX) headRight.classList.add('hr-tight')
}
