/** The intro in which each letter is built of small squares that fly in. */
import type { AssemblyCell, GlyphState } from './letters'
import { clamp01, noise } from './motion'
import { type Pen, place, square } from './pen'
import type { WordLayout } from './word'

/** What is fainter than this is the soft edge of a letter and no part of it. */
const INK = 24

/** Finds out which squares a letter covers, the first time that it is asked. */
export function ensureCells(
  letter: GlyphState,
  { size, left, right }: WordLayout,
  ratio: number,
): AssemblyCell[] {
  if (letter.cells) return letter.cells
  const { image, left: x, top: y } = letter.fill
  const edge = Math.round(Math.max(3, size / 26))
  const gridX = Math.floor(x / edge) * edge
  const gridY = Math.floor(y / edge) * edge
  const columns = Math.ceil(image.width / ratio / edge) + 1
  const { data } = image.getContext('2d')!.getImageData(0, 0, image.width, image.height)
  const marked = new Set<number>()
  for (let row = 0; row < image.height; row++) {
    const line = Math.floor((y + row / ratio - gridY) / edge) * columns
    for (let column = 0; column < image.width; column++) {
      if (data[4 * (row * image.width + column) + 3]! < INK) continue
      marked.add(line + Math.floor((x + column / ratio - gridX) / edge))
    }
  }
  const along = clamp01(((letter.box.x1 + letter.box.x2) / 2 - left) / (right - left))
  letter.cells = [...marked].map(cell => {
    const angle = 2 * Math.PI * noise(letter.index, cell, 1)
    const distance = size * (0.25 + 0.6 * noise(letter.index, cell, 2))
    const start = 0.03 + 0.36 * along + 0.12 * noise(letter.index, cell, 3)
    return {
      x: gridX + (cell % columns) * edge,
      y: gridY + Math.floor(cell / columns) * edge,
      size: edge,
      dx: Math.cos(angle) * distance,
      dy: Math.sin(angle) * distance * 0.7,
      start,
      land: start + 0.3 + 0.14 * noise(letter.index, cell, 4),
    }
  })
  letter.assembled = letter.cells.reduce((last, { land }) => Math.max(last, land), 0)
  return letter.cells
}

export function drawAssembling(
  pen: Pen,
  letter: GlyphState,
  cells: readonly AssemblyCell[],
  progress: number,
) {
  const { context, ratio } = pen
  const landed = new Path2D()
  for (const { x, y, size, land } of cells) {
    if (progress < land) continue
    const left = Math.round(x * ratio)
    const top = Math.round(y * ratio)
    landed.rect(left, top, Math.round((x + size) * ratio) - left, Math.round((y + size) * ratio) - top)
  }
  context.save()
  context.clip(landed)
  place(pen, letter.fill, letter.offset, 1)
  context.restore()

  for (const { x, y, size, dx, dy, start, land } of cells) {
    if (progress < start || progress >= land) continue
    const flown = (progress - start) / (land - start)
    const eased = 1 - (1 - flown) ** 4
    const at = { x: x + size / 2 + dx * (1 - eased), y: y + size / 2 + dy * (1 - eased) }
    square(pen, at, size * (0.4 + 0.6 * eased), Math.min(1, 4 * flown) * (0.55 + 0.45 * eased))
  }
}
