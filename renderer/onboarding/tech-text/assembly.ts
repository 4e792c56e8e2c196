/** The intro in which each letter is built of small squares that fly in. */
import type { AssemblyCell, GlyphState } from './letters'
import { clamp01, noise } from './motion'
import { type Pen, place, square } from './pen'
import type { GlyphSprite } from './sprites'
import type { WordLayout } from './word'

/** The least alpha value, of 255, that counts as a part of a letter: what is fainter is its soft edge. */
const LEAST_INK = 24

/** The squares that a letter is built of. They are found when the letter is asked for them the first time. */
export function ensureCells(letter: GlyphState, word: WordLayout, ratio: number): AssemblyCell[] {
  if (letter.cells) return letter.cells
  const cells = makeCells(letter, word, ratio)
  letter.cells = cells
  letter.assembled = Math.max(0, ...cells.map(({ land }) => land))
  return cells
}

function makeCells({ index, fill, box }: GlyphState, word: WordLayout, ratio: number): AssemblyCell[] {
  const { size, left, right } = word
  const edge = Math.round(Math.max(3, size / 26))
  // All letters share one grid, so that neighbouring squares meet.
  const gridX = Math.floor(fill.left / edge) * edge
  const gridY = Math.floor(fill.top / edge) * edge
  const columns = Math.ceil(fill.image.width / ratio / edge) + 1
  // Later letters start later.
  const lead = clamp01(((box.x1 + box.x2) / 2 - left) / (right - left))

  // Times are parts of the whole intro: 0 is its beginning, and 1 its end.
  return coveredCells(fill, ratio, { edge, gridX, gridY, columns }).map(cell => {
    const angle = 2 * Math.PI * noise(index, cell, 1)
    const distance = size * (0.25 + 0.6 * noise(index, cell, 2))
    const start = 0.03 + 0.36 * lead + 0.12 * noise(index, cell, 3)
    return {
      x: gridX + (cell % columns) * edge,
      y: gridY + Math.floor(cell / columns) * edge,
      size: edge,
      dx: Math.cos(angle) * distance,
      dy: Math.sin(angle) * distance * 0.7,
      start,
      land: start + 0.3 + 0.14 * noise(index, cell, 4),
    }
  })
}

interface Grid {
  /** The length of a square's side. */
  edge: number
  gridX: number
  gridY: number
  columns: number
}

/** The numbers of the squares in which the letter has ink, counted row by row. */
function coveredCells(
  { image, left, top }: GlyphSprite,
  ratio: number,
  { edge, gridX, gridY, columns }: Grid,
): number[] {
  const { data } = image.getContext('2d')!.getImageData(0, 0, image.width, image.height)
  const cells = new Set<number>()
  for (let row = 0; row < image.height; row++) {
    const firstInRow = Math.floor((top + row / ratio - gridY) / edge) * columns
    for (let column = 0; column < image.width; column++) {
      const alpha = data[4 * (row * image.width + column) + 3]!
      if (alpha < LEAST_INK) continue
      cells.add(firstInRow + Math.floor((left + column / ratio - gridX) / edge))
    }
  }
  return [...cells]
}

/** Shows the letter itself where squares have landed, and the others on their way. */
export function drawAssembling(
  pen: Pen,
  letter: GlyphState,
  cells: readonly AssemblyCell[],
  progress: number,
) {
  const { context, ratio } = pen
  const landedArea = new Path2D()
  for (const { x, y, size, land } of cells) {
    if (progress < land) continue
    const left = Math.round(x * ratio)
    const top = Math.round(y * ratio)
    landedArea.rect(left, top, Math.round((x + size) * ratio) - left, Math.round((y + size) * ratio) - top)
  }
  context.save()
  context.clip(landedArea)
  place(pen, letter.fill, letter.offset, 1)
  context.restore()

  for (const { x, y, size, dx, dy, start, land } of cells) {
    if (progress < start || progress >= land) continue
    const flown = (progress - start) / (land - start)
    const eased = 1 - (1 - flown) ** 4
    const middle = { x: x + size / 2 + dx * (1 - eased), y: y + size / 2 + dy * (1 - eased) }
    square(pen, middle, size * (0.4 + 0.6 * eased), Math.min(1, 4 * flown) * (0.55 + 0.45 * eased))
  }
}
