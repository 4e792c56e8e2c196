/** How single letters behave: they are found, dragged, kicked, spring home and are typed. */

import { clamp01, smoothstep } from './motion'
import type { GlyphSprite } from './sprites'
import type { LetterPlace, Point, WordLayout } from './word'

export interface AssemblyCell {
  x: number
  y: number
  size: number
  /** Where it comes from, as seen from its place. */
  dx: number
  dy: number
  /** When it sets off and when it lands, as parts of the intro. */
  start: number
  land: number
}

export interface DrawnLetter extends LetterPlace {
  fill: GlyphSprite
  dashes: GlyphSprite
}

export interface GlyphState extends DrawnLetter {
  /** How far it is from its place, and how fast that changes. */
  offset: Point
  velocity: Point
  /** From solid (0) to outlined (1). */
  outline: number
  /** From hidden (0) to visible (1). */
  shown: number
  /** What the "assemble" intro builds it of, once that has begun, and when the last of them lands. */
  cells: AssemblyCell[] | null
  assembled: number
}

export interface PendingKick {
  /** Which letter. */
  index: number
  at: number
  velocity: number
}

const SPRING = 320
const KICK_DECAY = 0.62
const KICK_PACE = 0.055
/** With steps much longer than a frame the spring would swing up instead of coming to rest. */
const LONGEST_STEP = 0.02

/** The letter at a point: the nearest one to the side, if the point is near the text at all. */
export function letterAt(
  letters: readonly GlyphState[],
  { top, bottom }: WordLayout,
  { x, y }: Point,
): number {
  if (y < top - 24 || y > bottom + 24) return -1
  let nearest = -1
  let least = 28
  for (const [index, { box, offset }] of letters.entries()) {
    const distance = Math.max(0, box.x1 + offset.x - x, x - box.x2 - offset.x)
    if (distance >= least) continue
    nearest = index
    least = distance
  }
  return nearest
}

/** Lets a letter spring towards its place, and says whether it is still on its way. */
export function springHome({ offset, velocity }: GlyphState, bounce: number, elapsed: number): boolean {
  const near = Math.max(Math.abs(offset.x), Math.abs(offset.y)) < 0.05
  if (near && Math.hypot(velocity.x, velocity.y) < 0.5) {
    offset.x = offset.y = velocity.x = velocity.y = 0
    return false
  }
  const damping = 2 * Math.sqrt(SPRING) * (1 - 0.96 * clamp01(bounce))
  const steps = Math.ceil(elapsed / LONGEST_STEP)
  const time = elapsed / steps
  for (let step = 0; step < steps; step++) {
    for (const axis of ['x', 'y'] as const) {
      velocity[axis] += (-SPRING * offset[axis] - damping * velocity[axis]) * time
      offset[axis] += velocity[axis] * time
    }
  }
  return true
}

/** A click throws a letter up, and a little later and weaker its neighbours. */
export function kicksFrom(index: number, count: number, size: number, now: number): PendingKick[] {
  const strength = 11 * size
  const kicks = [{ index, at: now, velocity: strength }]
  for (let distance = 1; distance < count; distance++) {
    const velocity = strength * KICK_DECAY ** distance
    if (velocity < 30) break
    for (const neighbour of [index - distance, index + distance]) {
      if (neighbour >= 0 && neighbour < count) {
        kicks.push({ index: neighbour, at: now + KICK_PACE * distance, velocity })
      }
    }
  }
  return kicks
}

/** How far a text has been typed: up to which letter, how much of that one shows, and whether the cursor is there. */
export function typedAt(progress: number, count: number): { at: number; part: number; cursor: boolean } {
  const step = 0.86 / count
  const at = Math.min(count - 1, Math.floor(progress / step))
  return { at, part: smoothstep(0, 0.3 * step, progress - at * step), cursor: progress < 0.93 }
}
