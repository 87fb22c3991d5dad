/** The red bar that lists script errors where nothing else may be working. Its style is its own for that reason. */

import { scrub } from './scrub'

const HEADING = '⚠️ 脚本错误(点我关掉/截图发我)：'
const STYLE = `position:fixed;inset:0 0 auto;z-index:99999;max-height:55vh;overflow:auto;direction:ltr;
  padding:calc(env(safe-area-inset-top) + 8px) 12px 8px;background:#b00020;color:#fff;
  font:12px/1.4 monospace;white-space:pre-wrap;overflow-wrap:anywhere`

export const errors: string[] = []

export function showError(text: string): void {
  errors.push(scrub(text))
  const bar = document.getElementById('errbar') ?? createBar()
  bar.textContent = `${HEADING}\n${errors.join('\n\n')}`
}

function createBar(): HTMLElement {
  const bar = document.createElement('div')
  bar.id = 'errbar'
  bar.style.cssText = STYLE
  bar.onclick = () => {
    bar.remove()
    errors.length = 0
  }
  if (document.body) return document.body.appendChild(bar)
  // Once there is a body, that says whether errors are shown.
  document.addEventListener('DOMContentLoaded', () => bar.isConnected && document.body.append(bar))
  return document.documentElement.appendChild(bar)
}
