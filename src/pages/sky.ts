/** The scene of the star field: two clouds of points, the same on every device, turning once in many minutes. */

import type { Three } from '@/vendor/three'

export interface Sky {
  resize(): void
  draw(timeMs: number): void
}

const NIGHT = '#020817'
const NEAR_WHITE = '#edf7ff'
const PIXEL_RATIO_MAX = 1.25
const DEEP_STARS = { count: 420, span: 25, depth: 42, tone: '#83aefc', size: 0.035 }
const NEAR_DUST = { count: 110, span: 16, depth: 18, tone: '#c69cff', size: 0.095 }

/** Throws where there is no WebGL. */
export function createSky(three: Three, canvas: HTMLCanvasElement): Sky {
  const renderer = new three.WebGLRenderer({ canvas, alpha: false, antialias: false, powerPreference: 'low-power' })
  renderer.outputColorSpace = three.SRGBColorSpace
  renderer.toneMapping = three.ACESFilmicToneMapping
  renderer.toneMappingExposure = 0.82

  const stars = cloudOf(three, DEEP_STARS)
  const dust = cloudOf(three, NEAR_DUST)
  const scene = new three.Scene().add(stars, dust)
  scene.background = new three.Color(NIGHT)
  scene.fog = new three.FogExp2(NIGHT, 0.018)

  const camera = new three.PerspectiveCamera(48, 1, 0.1, 80)
  camera.position.set(0, 0.1, 8)
  camera.lookAt(0, 0, -8)

  return {
    resize() {
      renderer.setPixelRatio(Math.min(devicePixelRatio || 1, PIXEL_RATIO_MAX))
      renderer.setSize(innerWidth, innerHeight, false)
      camera.aspect = innerWidth / Math.max(1, innerHeight)
      camera.updateProjectionMatrix()
    },
    draw(timeMs) {
      stars.rotation.y = 0.0000045 * timeMs
      stars.rotation.x = 0.018 * Math.sin(0.00001 * timeMs)
      dust.rotation.z = -0.000008 * timeMs
      renderer.render(scene, camera)
    },
  }
}

function cloudOf(three: Three, { count, span, depth, tone, size }: typeof DEEP_STARS) {
  const positions: number[] = []
  const colours: number[] = []
  const white = new three.Color(NEAR_WHITE)
  for (let i = 0; i < count; i++) {
    const x = Math.cos(chance(i + 47) * 2 * Math.PI) * Math.sqrt(chance(i + 11)) * span
    positions.push(x, (chance(i + 101) - 0.5) * span * 0.73, -chance(i + 197) * depth)
    colours.push(...new three.Color(tone).lerp(white, chance(i + 239) * 0.76))
  }
  const geometry = new three.BufferGeometry()
    .setAttribute('position', new three.Float32BufferAttribute(positions, 3))
    .setAttribute('color', new three.Float32BufferAttribute(colours, 3))
  const material = new three.PointsMaterial({
    size,
    sizeAttenuation: true,
    transparent: true,
    opacity: 0.72,
    vertexColors: true,
    depthWrite: false,
    blending: three.AdditiveBlending,
  })
  return new three.Points(geometry, material)
}

/** From 0 up to 1, and always the same for the same `n`. */
function chance(n: number): number {
  const value = Math.sin(91.371 * n + 0.071 * n * n) * 12458.231
  return value - Math.floor(value)
}
