/** How things move: from one value to another between two frames, evenly, eased, on a spring or with a slam. */
import { type SpringSettings, spring } from '../player/spring'

/** The value at the first frame, and at the last one. */
type Range = readonly [from: number, to: number]
type Curve = (part: number) => number

const outCubic: Curve = part => 1 - (1 - part) ** 3
export const inQuad: Curve = part => part ** 2
export const outQuad: Curve = part => 1 - (1 - part) ** 2

const SLAM: SpringSettings = { damping: 13, stiffness: 240, mass: 0.9 }

export const lerp = (t: number, a: number, b: number) => a + (b - a) * t

export const ease = (frame: number, from: number, to: number, [a, b]: Range, curve = outCubic) =>
  lerp(curve(Math.min(1, Math.max(0, (frame - from) / (to - from)))), a, b)

export const ramp = (frame: number, from: number, to: number, range: Range) =>
  ease(frame, from, to, range, part => part)

/** Through several [frame, value] points; the first and the last hold beyond. */
export function through(frame: number, points: readonly (readonly [frame: number, value: number])[]): number {
  const next = points.findIndex(([at]) => at > frame)
  if (next < 0) return points.at(-1)![1]
  if (next === 0) return points[0]![1]
  const [from, a] = points[next - 1]!
  const [to, b] = points[next]!
  return ramp(frame, from, to, [a, b])
}

/** An entrance from 0 to 1: on a spring, or eased where `punch` is 0 because motion is to be reduced. */
export const arrive = (
  frame: number,
  fps: number,
  delay: number,
  punch: number,
  settings = SLAM,
  easeFrames = 14,
) => (punch ? spring(frame, fps, delay, settings) : ease(frame, delay, delay + easeFrames, [0, 1]))

interface Slam {
  start: number
  /** The frame in which it lands. */
  hit: number
  /** The size at the start. */
  from: number
  /** How much it is pressed out of its size as it lands: 0.16 is 16%. */
  settle?: number
  spring?: SpringSettings
}

/** The scale of a thing that falls onto the screen, is pressed flat and springs back. */
export function slamScale(
  frame: number,
  fps: number,
  punch: number,
  { start, hit, from, settle = 0.16, spring: settings = SLAM }: Slam,
): number {
  if (!punch) return ease(frame, start, start + 14, [1 + settle, 1])
  const landing = ease(frame, start, hit, [from, 1], inQuad)
  return landing * (1 + settle * (1 - spring(frame, fps, hit, settings)))
}
