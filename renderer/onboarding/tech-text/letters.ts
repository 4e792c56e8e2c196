/** How single letters behave: they are found under the pointer, are kicked, spring home and are typed. */

import { clamp01, smoothstep } from './motion'
import type { GlyphSprite } from './sprites'
import type { LetterPlace, Point, WordLayout } from './word'

/** One of the small squares that the "assemble" intro builds a letter of. */
export interface AssemblyCell {
  x: number
  y: number
  size: number
  /** Where it comes from, as seen from its place. */
  dx: number
  dy: number
  /** When it sets off and when it lands: 0 is the intro's beginning, 1 its end. */
  start: number
  land: number
}

export interface DrawnLetter extends LetterPlace {
  /** The solid letter, and its outline. */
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
  /** Null until the "assemble" intro draws the letter for the first time. */
  cells: AssemblyCell[] | null
  /** When the last of the cells lands, as a part of the intro. */
  assembled: number
}

export interface PendingKick {
  /** Which letter. */
  index: number
  /** When it begins, by the scene's clock. */
  at: number
  /** Upward, in pixels per second. */
  velocity: number
}

/** How far from the text the pointer still reaches it, in pixels. */
const REACH_ABOVE_AND_BELOW = 24
const REACH_BESIDE = 28

/** How stiff the spring is that pulls a letter home, per second squared. */
const SPRING = 320
/** In seconds. With steps much longer than a frame the spring would swing up instead of coming to rest. */
const LONGEST_STEP = 0.02

/** What is left of a kick from one letter to the next, and how many seconds later that one gets it. */
const KICK_DECAY = 0.62
const KICK_DELAY = 0.055
/** In pixels per second. A weaker kick would hardly be seen. */
const WEAKEST_KICK = 30

/** Which letter is at a point: the nearest one to the side, or -1 if the point isn't near the text at all. */
export function letterAt(
  letters: readonly GlyphState[],
  { top, bottom }: WordLayout,
  { x, y }: Point,
): number {
  if (y < top - REACH_ABOVE_AND_BELOW || y > bottom + REACH_ABOVE_AND_BELOW) return -1
  let nearestIndex = -1
  let leastDistance = REACH_BESIDE
  for (const [index, { box, offset }] of letters.entries()) {
    const distance = Math.max(0, box.x1 + offset.x - x, x - box.x2 - offset.x)
    if (distance >= leastDistance) continue
    nearestIndex = index
    leastDistance = distance
  }
  return nearestIndex
}

/** Lets a letter spring towards its place, and says whether it is still on its way. */
export function springHome({ offset, velocity }: GlyphState, bounce: number, elapsed: number): boolean {
  const isHome = Math.max(Math.abs(offset.x), Math.abs(offset.y)) < 0.05
  if (isHome && Math.hypot(velocity.x, velocity.y) < 0.5) {
    offset.x = 0
    offset.y = 0
    velocity.x = 0
    velocity.y = 0
    return false
  }

  // Without any bounce the damping is critical: the letter comes straight home.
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

/** A click throws a letter up, and a little later and weaker its neighbours on both sides. */
export function kicksFrom(
  index: number,
  { letterCount, fontSize, now }: { letterCount: number; fontSize: number; now: number },
): PendingKick[] {
  const strength = 11 * fontSize
  const kicks = [{ index, at: now, velocity: strength }]
  for (let distance = 1; distance < letterCount; distance++) {
    const velocity = strength * KICK_DECAY ** distance
    if (velocity < WEAKEST_KICK) break
    for (const neighbour of [index - distance, index + distance]) {
      if (neighbour >= 0 && neighbour < letterCount) {
        kicks.push({ index: neighbour, at: now + KICK_DELAY * distance, velocity })
      }
    }
  }
  return kicks
}

/** How far the "type" intro is. */
export interface Typing {
  /** The letter that is being typed. */
  index: number
  /** How much of it shows, from 0 to 1. */
  part: number
  /** Whether the cursor is there: it leaves shortly before the intro ends. */
  hasCursor: boolean
}

export function typedAt(progress: number, letterCount: number): Typing {
  const letterTime = 0.86 / letterCount
  const index = Math.min(letterCount - 1, Math.floor(progress / letterTime))
  const part = smoothstep(0, 0.3 * letterTime, progress - index * letterTime)
  return { index, part, hasCursor: progress < 0.93 }
}
