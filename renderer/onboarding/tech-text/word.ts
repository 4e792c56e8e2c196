/** Where a text and each of its letters stand, and the lines that its font is built on. */
import type { TechTextSettings } from './settings'

export interface Point {
  x: number
  y: number
}

export interface Box {
  x1: number
  y1: number
  x2: number
  y2: number
}

/** A strip of the letters that the "metrics" intro fills as one, from `y0` at its top to `y1` at its bottom. */
export interface FillBand {
  y0: number
  y1: number
  /** Whether it fills from its bottom upward, or from its top downward. */
  up: boolean
  /** Bands of a higher order begin later, those of the same one together. */
  order: number
}

export interface WordLayout {
  /** The font size that fits. */
  size: number
  /** The text's ink, in pixels from the container's corner. */
  left: number
  right: number
  top: number
  bottom: number
  baseline: number
  lines: { y: number; label: string }[]
  bands: FillBand[]
}

export interface LetterPlace {
  char: string
  /** Which character of the text it is, spaces counted. */
  index: number
  /** Where it begins on the baseline. */
  x: number
  /** What its ink covers. */
  box: Box
}

/** What a text's ink covers, as seen from where it begins on the baseline. */
interface Ink extends Box {
  /** How far to the right the next text would begin. */
  advance: number
}
type Measure = (text: string, size: number) => Ink

export function measureOn(
  context: CanvasRenderingContext2D,
  { fontWeight, letterSpacing }: TechTextSettings,
  family: string,
): Measure {
  return (text, size) => {
    context.font = `${fontWeight} ${size}px ${family}`
    context.letterSpacing = `${letterSpacing * size}px`
    const ink = context.measureText(text)
    return {
      x1: -ink.actualBoundingBoxLeft,
      y1: -ink.actualBoundingBoxAscent,
      x2: ink.actualBoundingBoxRight,
      y2: ink.actualBoundingBoxDescent,
      advance: ink.width,
    }
  }
}

/** Puts the text into the container, in its own font size or in a smaller one that fits. */
export function layOut(
  measure: Measure,
  { text, fontSize, align }: TechTextSettings,
  { width, height }: { width: number; height: number },
): { word: WordLayout; places: LetterPlace[] } {
  const largest = measure(text, fontSize)
  const widthScale = (0.9 * width) / Math.max(1, largest.x2 - largest.x1)
  const heightScale = (0.66 * height) / Math.max(1, largest.y2 - largest.y1)
  const size = fontSize * Math.min(1, widthScale, heightScale)

  const ink = measure(text, size)
  const left = leftEdge(align, width, ink.x2 - ink.x1)
  const top = (height - (ink.y2 - ink.y1)) / 2
  const right = left + ink.x2 - ink.x1
  const bottom = top + ink.y2 - ink.y1
  const start = { x: left - ink.x1, y: top - ink.y1 }

  const extent = { size, left, right, top, bottom, baseline: start.y }
  return {
    word: { ...extent, ...fontLines(measure, extent) },
    places: placeLetters(measure, text, size, start),
  }
}

function leftEdge(align: TechTextSettings['align'], width: number, textWidth: number): number {
  const room = width - textWidth
  if (align === 'left') return 0.05 * width
  if (align === 'right') return room - 0.05 * width
  return room / 2
}

function placeLetters(measure: Measure, text: string, size: number, start: Point): LetterPlace[] {
  const places: LetterPlace[] = []
  let textSoFar = ''
  for (const [index, char] of Array.from(text).entries()) {
    textSoFar += char
    if (!char.trim()) continue

    // The text up to the letter is measured as a whole, so that spacing and kerning stay as the font has them.
    const ink = measure(char, size)
    const x = start.x + measure(textSoFar, size).advance - ink.advance
    const box = { x1: x + ink.x1, y1: start.y + ink.y1, x2: x + ink.x2, y2: start.y + ink.y2 }
    places.push({ char, index, x, box })
  }
  return places
}

/** The lines that the font is built on, and the strips between them. */
function fontLines(
  measure: Measure,
  { size, baseline, top, bottom }: Pick<WordLayout, 'size' | 'baseline' | 'top' | 'bottom'>,
): Pick<WordLayout, 'lines' | 'bands'> {
  const xHeight = baseline + measure('x', size).y1
  const capHeight = baseline + measure('H', size).y1
  const ascender = baseline + measure('d', size).y1
  const descender = baseline + measure('p', size).y2

  const lines = [
    { y: baseline, label: 'baseline' },
    { y: xHeight, label: 'x-height' },
    { y: capHeight, label: 'cap height' },
  ]
  // Nearer than this, the two labels would lie on each other.
  if (capHeight - ascender > Math.max(11, 0.06 * size)) lines.push({ y: ascender, label: 'ascender' })
  lines.push({ y: descender, label: 'descender' })

  const bands = [
    { y0: xHeight, y1: baseline, up: true, order: 0 },
    { y0: capHeight, y1: xHeight, up: true, order: 1 },
    { y0: Math.min(top, capHeight) - 2, y1: capHeight, up: true, order: 2 },
    { y0: baseline, y1: Math.max(bottom, baseline) + 2, up: false, order: 1 },
  ]
  return { lines, bands: bands.filter(({ y0, y1 }) => y1 - y0 >= 0.5) }
}
