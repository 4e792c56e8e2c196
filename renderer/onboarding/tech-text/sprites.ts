/** Each letter's two pictures, solid and outlined, which are drawn once and then only placed. */
import type { TechTextSettings } from './settings'
import type { LetterPlace } from './word'

export interface GlyphSprite {
  /** As many pixels as the display has there. */
  image: HTMLCanvasElement
  /** In CSS pixels from the container's corner. */
  left: number
  top: number
}

export function drawSprites(
  { char, x, box }: LetterPlace,
  baseline: number,
  { strokeWidth, lineStyle, dashLength, dashGap }: TechTextSettings,
  { font, ink, ratio }: { font: string; ink: string; ratio: number },
): { fill: GlyphSprite; dashes: GlyphSprite } {
  // The outline lies outside of the letter.
  const margin = Math.ceil(strokeWidth * 2 + 4)
  const left = Math.floor((box.x1 - margin) * ratio)
  const top = Math.floor((box.y1 - margin) * ratio)
  const sprite = (draw: (context: CanvasRenderingContext2D) => void): GlyphSprite => {
    const image = document.createElement('canvas')
    image.width = Math.ceil((box.x2 + margin) * ratio) - left
    image.height = Math.ceil((box.y2 + margin) * ratio) - top
    const context = image.getContext('2d')
    if (context) {
      context.setTransform(ratio, 0, 0, ratio, -left, -top)
      context.font = font
      context.fillStyle = ink
      context.strokeStyle = ink
      draw(context)
    }
    return { image, left: left / ratio, top: top / ratio }
  }

  return {
    fill: sprite(context => context.fillText(char, x, baseline)),
    dashes: sprite(context => {
      context.lineWidth = strokeWidth * 2
      context.lineJoin = 'round'
      if (lineStyle !== 'solid') context.setLineDash([Math.max(1, dashLength), Math.max(1, dashGap)])
      context.strokeText(char, x, baseline)
      // Only the half of the line outside of the letter stays.
      context.globalCompositeOperation = 'destination-out'
      context.fillText(char, x, baseline)
    }),
  }
}
