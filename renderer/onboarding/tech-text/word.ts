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

/** A strip of the letters that the "metrics" intro fills as one. */
export interface FillBand {
  y0: number
  y1: number
  /** Whether it fills from its foot upward. */
  up: boolean
  order: number
}

export interface WordLayout {
  /** The font size that fits. */
  size: number
  baseline: number
  left: number
  right: number
  top: number
  bottom: number
  lines: { y: number; label: string }[]
  bands: FillBand[]
}

export interface LetterPlace {
  char: string
  /** Which character of the text it is, spaces counted. */
  index: number
  /** Where the pen stands on the baseline. */
  x: number
  /** What its ink covers. */
  box: Box
}

/** A text's ink around the pen, and how far the pen moves on. */
interface Ink extends Box {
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

export function layOut(
  measure: Measure,
  { text, fontSize, align }: TechTextSettings,
  { width, height }: { width: number; height: number },
): { word: WordLayout; places: LetterPlace[] } {
  const wanted = measure(text, fontSize)
  const size =
    fontSize *
    Math.min(
      1,
      (0.9 * width) / Math.max(1, wanted.x2 - wanted.x1),
      (0.66 * height) / Math.max(1, wanted.y2 - wanted.y1),
    )
  const ink = measure(text, size)
  const room = width - (ink.x2 - ink.x1)
  const left = align === 'left' ? 0.05 * width : align === 'right' ? room - 0.05 * width : room / 2
  const top = (height - (ink.y2 - ink.y1)) / 2
  const pen = left - ink.x1
  const baseline = top - ink.y1

  const places: LetterPlace[] = []
  let run = ''
  for (const [index, char] of Array.from(text).entries()) {
    run += char
    if (!char.trim()) continue
    const own = measure(char, size)
    // The whole run is measured, so that spacing and kerning stay as the font has them.
    const x = pen + measure(run, size).advance - own.advance
    const box = { x1: x + own.x1, y1: baseline + own.y1, x2: x + own.x2, y2: baseline + own.y2 }
    places.push({ char, index, x, box })
  }

  const bottom = top + ink.y2 - ink.y1
  const xHeight = baseline + measure('x', size).y1
  const capHeight = baseline + measure('H', size).y1
  const ascender = baseline + measure('d', size).y1
  const descender = baseline + measure('p', size).y2
  const lines = [
    { y: baseline, label: 'baseline' },
    { y: xHeight, label: 'x-height' },
    { y: capHeight, label: 'cap height' },
    // Nearer than this, the two labels would lie on each other.
    ...(capHeight - ascender > Math.max(11, 0.06 * size) ? [{ y: ascender, label: 'ascender' }] : []),
    { y: descender, label: 'descender' },
  ]
  const bands = [
    { y0: xHeight, y1: baseline, up: true, order: 0 },
    { y0: capHeight, y1: xHeight, up: true, order: 1 },
    { y0: Math.min(top, capHeight) - 2, y1: capHeight, up: true, order: 2 },
    { y0: baseline, y1: Math.max(bottom, baseline) + 2, up: false, order: 1 },
  ].filter(({ y0, y1 }) => y1 - y0 >= 0.5)
  return { word: { size, baseline, left, right: left + ink.x2 - ink.x1, top, bottom, lines, bands }, places }
}
