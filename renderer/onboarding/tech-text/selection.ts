/** The frame around the letter in focus, as a design tool draws it, and what blinks and runs around it. */
import type { GlyphState } from './letters'
import { noise, signed } from './motion'
import { fits, label, line, type Pen, rectangle, square } from './pen'
import type { SelectionFrame } from './scene'
import type { TechTextSettings } from './settings'
import type { Box, Point } from './word'

/** How opaque the squares of a trail are, from its head to its end. */
const TRAIL_ALPHAS = [0.95, 0.55, 0.32, 0.16]

/** Further than this from its place, a letter is shown as moved. */
const LEAST_MOVE = 1

/** `clock`: how many seconds the animation has run. */
export function drawSelection(
  pen: Pen,
  frame: SelectionFrame,
  letter: GlyphState | undefined,
  clock: number,
  { specks, speed, labels }: TechTextSettings,
) {
  const { alpha, x1, y1, x2, y2 } = frame
  if (!letter || alpha < 0.01) return

  drawWayFromHome(pen, letter, alpha)
  rectangle(pen, frame, 0.5 * alpha)
  for (const x of [x1, x2]) {
    for (const y of [y1, y2]) square(pen, { x, y }, 5, 0.95 * alpha)
  }
  if (specks > 0 && x2 - x1 >= 2 && y2 - y1 >= 2) {
    for (let index = 0; index < specks; index++) drawSpeck(pen, frame, index, clock)
    drawTrails(pen, frame, clock * speed)
  }
  if (labels) label(pen, labelOf(letter), { at: { x: x1, y: y1 - 7 }, alpha: 0.62 * alpha })
}

const isMoved = ({ offset }: GlyphState) => Math.hypot(offset.x, offset.y) > LEAST_MOVE

/** "P  84 × 120" at its place, and "+12, −3" away from it. */
function labelOf(letter: GlyphState): string {
  const { char, box, offset } = letter
  if (isMoved(letter)) return `${signed(offset.x)}, ${signed(-offset.y)}`
  return `${char}  ${Math.round(box.x2 - box.x1)} × ${Math.round(box.y2 - box.y1)}`
}

/** A dashed line from a moved letter's place to where it is. */
function drawWayFromHome(pen: Pen, letter: GlyphState, alpha: number) {
  if (!isMoved(letter)) return
  const { box, offset } = letter
  const home = { x: (box.x1 + box.x2) / 2, y: (box.y1 + box.y2) / 2 }
  line(pen, home, { x: home.x + offset.x, y: home.y + offset.y }, 0.45 * alpha, [3, 4])
  square(pen, home, 4, 0.7 * alpha)
}

const perimeter = ({ x1, y1, x2, y2 }: Box) => 2 * (x2 - x1 + y2 - y1)

/** The point so far along a box's edges, clockwise from the top left, and so far outside of them. */
export function pointAround(box: Box, distance: number, outside = 0): Point {
  const { x1, y1, x2, y2 } = box
  const width = x2 - x1
  const height = y2 - y1
  const length = perimeter(box)
  const way = ((distance % length) + length) % length
  if (way < width) return { x: x1 + way, y: y1 - outside }
  if (way < width + height) return { x: x2 + outside, y: y1 + way - width }
  if (way < 2 * width + height) return { x: x2 - (way - width - height), y: y2 + outside }
  return { x: x1 - outside, y: y2 - (way - 2 * width - height) }
}

/** Draws one of the squares that blink around the frame. With each of its lives it stands elsewhere and looks different. */
function drawSpeck(pen: Pen, frame: SelectionFrame, index: number, clock: number) {
  const seed = frame.index + 1
  // A life lasts from 0.5 to 1.7 seconds, and the specks' lives don't begin together.
  const lives = clock / (0.5 + 1.2 * noise(seed, index, 11)) + noise(seed, index, 17)
  const life = Math.floor(lives)
  /** From 0 to 1. In the last part of its life, the speck is hidden. */
  const age = lives - life
  if (age > 0.7) return

  const size = speckSize(noise(seed, index, life, 2))
  const isLarge = size >= 8
  const outside = (isLarge ? 9 : 4) + 3 * Math.floor(5 * noise(seed, index, life, 1))
  const point = pointAround(frame, noise(seed, index, life) * perimeter(frame), outside)
  // On a grid of three pixels, specks line up with each other.
  const at = {
    x: frame.x1 + 3 * Math.round((point.x - frame.x1) / 3),
    y: frame.y1 + 3 * Math.round((point.y - frame.y1) / 3),
  }
  if (!fits(pen, at, size)) return

  const tone = noise(seed, index, life, 3)
  const isBlinking = age < 0.06 || (age >= 0.32 && age < 0.36)
  const alpha = frame.alpha * (0.3 + (isLarge ? 0.4 : 0.6) * tone) * (isBlinking ? 0.35 : 1)
  const isHollow = tone < 0.26 || (isLarge && tone < 0.78)
  square(pen, at, size, alpha, { isHollow })
  if (isHollow && isLarge && tone > 0.5) square(pen, at, 2, alpha)
}

/** Most specks are small. `chance` is from 0 to 1. */
function speckSize(chance: number): number {
  if (chance < 0.46) return 2
  if (chance < 0.7) return 3
  if (chance < 0.84) return 5
  return chance < 0.94 ? 8 : 11
}

/** Two short trails run around the frame, opposite each other. At the usual speed, a round takes a good two seconds. */
function drawTrails(pen: Pen, frame: SelectionFrame, time: number) {
  for (const start of [0, 0.5]) {
    const head = (time * 0.42 + start) * perimeter(frame)
    for (const [index, alpha] of TRAIL_ALPHAS.entries()) {
      const size = index === 0 ? 3 : 2
      square(pen, pointAround(frame, head - 6 * index), size, alpha * frame.alpha)
    }
  }
}
