/** The frame around the letter in focus, as a design tool draws it, and what blinks and runs around it. */
import type { GlyphState } from './letters'
import { noise, signed } from './motion'
import { fits, label, line, type Pen, rectangle, square } from './pen'
import type { SelectionFrame } from './scene'
import type { TechTextSettings } from './settings'
import type { Box, Point } from './word'

const TRAIL = [0.95, 0.55, 0.32, 0.16]

export function drawSelection(
  pen: Pen,
  frame: SelectionFrame,
  letter: GlyphState | undefined,
  pulse: number,
  { specks, speed, labels }: TechTextSettings,
) {
  const { alpha, x1, y1, x2, y2 } = frame
  if (!letter || alpha < 0.01) return
  const { box, offset } = letter
  const displaced = Math.hypot(offset.x, offset.y) > 1
  if (displaced) {
    const home = { x: (box.x1 + box.x2) / 2, y: (box.y1 + box.y2) / 2 }
    line(pen, home, { x: home.x + offset.x, y: home.y + offset.y }, 0.45 * alpha, [3, 4])
    square(pen, home, 4, 0.7 * alpha)
  }
  rectangle(pen, frame, 0.5 * alpha)
  for (const x of [x1, x2]) {
    for (const y of [y1, y2]) square(pen, { x, y }, 5, 0.95 * alpha)
  }
  if (specks > 0 && x2 - x1 >= 2 && y2 - y1 >= 2) {
    for (let index = 0; index < specks; index++) drawSpeck(pen, frame, index, pulse)
    drawTrails(pen, frame, pulse * speed)
  }
  if (!labels) return
  const size = `${letter.char}  ${Math.round(box.x2 - box.x1)} × ${Math.round(box.y2 - box.y1)}`
  const text = displaced ? `${signed(offset.x)}, ${signed(-offset.y)}` : size
  label(pen, text, { x: x1, y: y1 - 7 }, 0.62 * alpha)
}

const perimeter = ({ x1, y1, x2, y2 }: Box) => 2 * (x2 - x1 + y2 - y1)

/** The point so far along a box's edges, clockwise from the top left, and so far outside of them. */
export function pointAround(box: Box, distance: number, out = 0): Point {
  const { x1, y1, x2, y2 } = box
  const width = x2 - x1
  const height = y2 - y1
  const length = perimeter(box)
  const way = ((distance % length) + length) % length
  if (way < width) return { x: x1 + way, y: y1 - out }
  if (way < width + height) return { x: x2 + out, y: y1 + way - width }
  if (way < 2 * width + height) return { x: x2 - (way - width - height), y: y2 + out }
  return { x: x1 - out, y: y2 - (way - 2 * width - height) }
}

function drawSpeck(pen: Pen, frame: SelectionFrame, index: number, pulse: number) {
  const seed = frame.index + 1
  const age = pulse / (0.5 + 1.2 * noise(seed, index, 11)) + noise(seed, index, 17)
  const cycle = Math.floor(age)
  const life = age - cycle
  if (life > 0.7) return
  const chance = noise(seed, index, cycle, 2)
  const size = chance < 0.46 ? 2 : chance < 0.7 ? 3 : chance < 0.84 ? 5 : chance < 0.94 ? 8 : 11
  const large = size >= 8
  const out = (large ? 9 : 4) + 3 * Math.floor(5 * noise(seed, index, cycle, 1))
  const { x, y } = pointAround(frame, noise(seed, index, cycle) * perimeter(frame), out)
  const at = {
    x: frame.x1 + 3 * Math.round((x - frame.x1) / 3),
    y: frame.y1 + 3 * Math.round((y - frame.y1) / 3),
  }
  if (!fits(pen, at, size)) return
  const tone = noise(seed, index, cycle, 3)
  const blinks = life < 0.06 || (life >= 0.32 && life < 0.36)
  const alpha = frame.alpha * (0.3 + (large ? 0.4 : 0.6) * tone) * (blinks ? 0.35 : 1)
  const hollow = tone < 0.26 || (large && tone < 0.78)
  square(pen, at, size, alpha, hollow)
  if (hollow && large && tone > 0.5) square(pen, at, 2, alpha)
}

function drawTrails(pen: Pen, frame: SelectionFrame, time: number) {
  for (const start of [0, 0.5]) {
    const head = (time * 0.42 + start) * perimeter(frame)
    for (const [index, alpha] of TRAIL.entries()) {
      square(pen, pointAround(frame, head - 6 * index), index ? 2 : 3, alpha * frame.alpha)
    }
  }
}
