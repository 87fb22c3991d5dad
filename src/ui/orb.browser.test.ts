import { expect, test } from 'vitest'
import { h } from './dom'
import { initOrb, pushOrbAudio, pushOrbLevel, setOrbState } from './orb'
import './orb.css'

test('the orb swells with a voice only while it listens, and rests afterwards', () => {
  const orb = document.body.appendChild(h('div', { class: 'wmic' }))
  const level = () => orb.style.getPropertyValue('--lvl')
  initOrb(orb)
  pushOrbLevel(1)
  expect(level()).toBe('')

  setOrbState('listening')
  for (let block = 0; block < 4; block++) pushOrbAudio(new Float32Array(512).fill(-0.25))
  expect([level(), getComputedStyle(orb, '::before').getPropertyValue('--lvl')]).toEqual(['0.87', '0.87'])

  setOrbState('thinking')
  expect([level(), orb.className]).toEqual(['0', 'wmic thinking'])
})
