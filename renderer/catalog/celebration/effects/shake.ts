/** The camera shakes when something lands. */
import { random } from '../player/random'

interface Shake {
  x: number
  y: number
  /** In degrees. */
  rot: number
}

/** So many frames lie between two random positions of the camera. */
const KNOT = 4
const NO_SHAKE: Shake = { x: 0, y: 0, rot: 0 }

/** Random values from -1 to 1, with smooth ways between them. */
function smoothNoise(seed: string, frame: number): number {
  const knot = Math.floor(frame / KNOT)
  const valueAt = (index: number) => 2 * random(`${seed}-${index}`) - 1
  const weight = (1 - Math.cos(Math.PI * (frame / KNOT - knot))) / 2
  return valueAt(knot) * (1 - weight) + valueAt(knot + 1) * weight
}

interface ShakeSettings {
  /** The frame in which something lands. */
  start?: number
  /** The number of frames until the camera is still again. */
  decay: number
  /** In pixels. */
  amplitude: number
  seed: string
}

export function shakeAt(frame: number, { start = 0, decay, amplitude, seed }: ShakeSettings): Shake {
  const t = frame - start
  if (t < 0 || t >= decay || amplitude === 0) return NO_SHAKE
  const strength = amplitude * (1 - t / decay) ** 2
  return {
    x: smoothNoise(`${seed}-x`, t) * strength,
    y: smoothNoise(`${seed}-y`, t) * strength,
    rot: smoothNoise(`${seed}-r`, t) * strength * 0.06,
  }
}

export const sumShakes = (...shakes: Shake[]): Shake =>
  shakes.reduce((a, b) => ({ x: a.x + b.x, y: a.y + b.y, rot: a.rot + b.rot }))

export const shakeTransform = ({ x, y, rot }: Shake) =>
  `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) rotate(${rot.toFixed(3)}deg)`
