import { expect, test } from 'vitest'
import { isAgentNotifyEnabled, setAgentNotifyEnabled } from './agent-notify-prefs'

test("an agent's cards are on until they are turned off, whatever was stored", () => {
  localStorage.setItem('ew_agent_notify_prefs', '[broken')
  setAgentNotifyEnabled('iris', false)
  setAgentNotifyEnabled('juno', false)
  setAgentNotifyEnabled('juno', true)
  expect(['iris', 'juno', 'nova', undefined].map(isAgentNotifyEnabled)).toEqual([false, true, true, true])
})
