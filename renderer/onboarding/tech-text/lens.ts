/** A soft round lens under which the letters show as their outlines. */
import type { GlyphState } from './letters'
import { clamp01, smoothstep } from './motion'
import { type Pen, place } from './pen'
import type { TechTextSettings } from './settings'
import type { Point } from './word'

/** The colors between which the lens fades out. The more there are, the rounder is its edge. */
const FALLOFF_STEPS = 8

interface GradientStop {
  /** From the middle of the lens (0) to its rim (1). */
  position: number
  opacity: number
}

/** How opaque the lens is on the way to its rim. Without any softness it has a hard edge. */
export function falloffStops(softness: number, strength: number): GradientStop[] {
  const fadeStart = clamp01(1 - softness)
  if (fadeStart > 0.995) {
    return [
      { position: 0, opacity: strength },
      { position: 0.995, opacity: strength },
      { position: 1, opacity: 0 },
    ]
  }
  return Array.from({ length: FALLOFF_STEPS + 1 }, (_, index) => {
    const part = index / FALLOFF_STEPS
    return {
      position: fadeStart + (1 - fadeStart) * part,
      opacity: strength * (1 - smoothstep(0, 1, part)),
    }
  })
}

/** The gradient of the lens around its middle. */
function falloff(
  context: CanvasRenderingContext2D,
  { x, y }: Point,
  radius: number,
  stops: readonly GradientStop[],
) {
  const gradient = context.createRadialGradient(x, y, 0, x, y, radius)
  for (const { position, opacity } of stops) gradient.addColorStop(position, `rgb(0 0 0 / ${opacity})`)
  return gradient
}

/**
 * Takes away what has been drawn under the lens, and puts the letters' outlines there. These are cut out on `scratch`, a canvas of
 * their own, before. The lens is given in CSS pixels, and drawn in those of the display.
 */
export function drawReveal(
  pen: Pen,
  scratch: CanvasRenderingContext2D,
  letters: readonly GlyphState[],
  lens: Point,
  strength: number,
  { reach, softness }: TechTextSettings,
) {
  const { context, ratio, bleed } = pen
  const { canvas } = context
  const radius = reach * ratio
  const middle = { x: lens.x * ratio, y: lens.y * ratio }

  // The part of the lens that lies on the canvas, which reaches out of the container by `bleed` on each side.
  const left = Math.max(-bleed, Math.floor(middle.x - radius))
  const top = Math.max(-bleed, Math.floor(middle.y - radius))
  const width = Math.min(canvas.width - bleed, Math.ceil(middle.x + radius)) - left
  const height = Math.min(canvas.height - bleed, Math.ceil(middle.y + radius)) - top
  if (width <= 0 || height <= 0) return

  context.save()
  context.globalAlpha = 1
  context.globalCompositeOperation = 'destination-out'
  context.fillStyle = falloff(context, middle, radius, falloffStops(softness, strength))
  context.fillRect(left, top, width, height)
  context.restore()

  const { canvas: sheet } = scratch
  if (sheet.width < width) sheet.width = width
  if (sheet.height < height) sheet.height = height
  scratch.save()
  scratch.clearRect(0, 0, sheet.width, sheet.height)
  scratch.translate(-left, -top)
  for (const { dashes, offset } of letters) place({ ...pen, context: scratch }, dashes, offset, 1)
  // Of the outlines only what lies under the lens stays.
  scratch.globalAlpha = 1
  scratch.globalCompositeOperation = 'destination-in'
  scratch.fillStyle = falloff(scratch, middle, radius, falloffStops(softness, 1))
  scratch.fillRect(left, top, width, height)
  scratch.restore()

  context.globalAlpha = strength
  context.drawImage(sheet, 0, 0, width, height, left, top, width, height)
}
