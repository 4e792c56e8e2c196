/** A soft round lens under which the letters show as their outlines. */
import type { GlyphState } from './letters'
import { clamp01, smoothstep } from './motion'
import { type Pen, place } from './pen'
import type { TechTextSettings } from './settings'
import type { Point } from './word'

const FALLOFF_STEPS = 8

/** How opaque the lens is from its middle (0) to its rim (1). */
export function falloffStops(softness: number, strength: number): [position: number, opacity: number][] {
  const inner = clamp01(1 - softness)
  if (inner > 0.995) {
    return [
      [0, strength],
      [0.995, strength],
      [1, 0],
    ]
  }
  return Array.from({ length: FALLOFF_STEPS + 1 }, (_, index) => {
    const part = index / FALLOFF_STEPS
    return [inner + (1 - inner) * part, strength * (1 - smoothstep(0, 1, part))]
  })
}

function falloff(
  context: CanvasRenderingContext2D,
  { x, y }: Point,
  radius: number,
  stops: [number, number][],
) {
  const gradient = context.createRadialGradient(x, y, 0, x, y, radius)
  for (const [position, opacity] of stops) gradient.addColorStop(position, `rgb(0 0 0 / ${opacity})`)
  return gradient
}

export function drawReveal(
  pen: Pen,
  scratch: CanvasRenderingContext2D,
  letters: readonly GlyphState[],
  lens: Point,
  presence: number,
  { reach, softness }: TechTextSettings,
) {
  const { context, ratio, bleed } = pen
  const { canvas } = context
  const radius = reach * ratio
  const x = lens.x * ratio
  const y = lens.y * ratio
  const left = Math.max(-bleed, Math.floor(x - radius))
  const top = Math.max(-bleed, Math.floor(y - radius))
  const width = Math.min(canvas.width - bleed, Math.ceil(x + radius)) - left
  const height = Math.min(canvas.height - bleed, Math.ceil(y + radius)) - top
  if (width <= 0 || height <= 0) return

  context.save()
  context.globalAlpha = 1
  context.globalCompositeOperation = 'destination-out'
  context.fillStyle = falloff(context, { x, y }, radius, falloffStops(softness, presence))
  context.fillRect(left, top, width, height)
  context.restore()

  const { canvas: sheet } = scratch
  if (sheet.width < width) sheet.width = width
  if (sheet.height < height) sheet.height = height
  scratch.save()
  scratch.clearRect(0, 0, sheet.width, sheet.height)
  scratch.translate(-left, -top)
  for (const { dashes, offset } of letters) place({ ...pen, context: scratch }, dashes, offset, 1)
  scratch.globalAlpha = 1
  scratch.globalCompositeOperation = 'destination-in'
  scratch.fillStyle = falloff(scratch, { x, y }, radius, falloffStops(softness, 1))
  scratch.fillRect(left, top, width, height)
  scratch.restore()
  context.globalAlpha = presence
  context.drawImage(sheet, 0, 0, width, height, left, top, width, height)
}
