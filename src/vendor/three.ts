/** As much of the 3D library as the star field uses, served as `/vendor/three.js`. */

import {
  ACESFilmicToneMapping,
  AdditiveBlending,
  BufferGeometry,
  Color,
  Float32BufferAttribute,
  FogExp2,
  PerspectiveCamera,
  Points,
  PointsMaterial,
  REVISION,
  Scene,
  SRGBColorSpace,
  WebGLRenderer,
} from 'three'

const three = {
  ACESFilmicToneMapping,
  AdditiveBlending,
  BufferGeometry,
  Color,
  Float32BufferAttribute,
  FogExp2,
  PerspectiveCamera,
  Points,
  PointsMaterial,
  REVISION,
  Scene,
  SRGBColorSpace,
  WebGLRenderer,
}

export type Three = typeof three

declare global {
  interface Window {
    THREE?: Three
  }
}

window.THREE = three
