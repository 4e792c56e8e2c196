/** Draws one frame. */
import { drawAssembling, ensureCells } from './assembly'
import { drawReveal } from './lens'
import type { GlyphState } from './letters'
import { drawFilling, drawLines, fillingAt, lineGrowth, linesLeft } from './metrics'
import { type Pen, place } from './pen'
import type { Scene } from './scene'
import { drawSelection } from './selection'
import type { TechTextSettings } from './settings'

const HOME = { x: 0, y: 0 }

export function paint(pen: Pen, scratch: CanvasRenderingContext2D, scene: Scene, settings: TechTextSettings) {
  const { context } = pen
  const { letters, word, progress, frame } = scene
  context.setTransform(1, 0, 0, 1, pen.bleed, pen.bleed)
  context.clearRect(-pen.bleed, -pen.bleed, context.canvas.width, context.canvas.height)

  for (const { dashes, offset } of letters) {
    const distance = Math.hypot(offset.x, offset.y)
    if (distance > 1) place(pen, dashes, HOME, Math.min(1, distance / 24) * 0.55)
  }
  if (progress < 1 && settings.intro === 'metrics') {
    drawLines(pen, word, settings.labels, linesLeft(progress), index => lineGrowth(index, progress))
  } else if (scene.guides > 0.005) {
    drawLines(pen, word, settings.labels, 0.6 * scene.guides, () => 1)
  }

  for (const [index, letter] of letters.entries()) {
    if (progress === 1 || !drawIntro(pen, scene, settings.intro, letter, index)) drawLetter(pen, letter)
  }

  if (scene.presence > 0.001) drawReveal(pen, scratch, letters, scene.lens, scene.presence, settings)
  drawSelection(pen, frame, letters[frame.index], scene.pulse, settings)
}

function drawLetter(pen: Pen, { fill, dashes, offset, outline, shown }: GlyphState) {
  if (shown < 0.001) return
  if (outline < 0.999) place(pen, fill, offset, (1 - outline) * shown)
  if (outline > 0.001) place(pen, dashes, offset, outline * shown)
}

/** Draws a letter that an intro is still making, and says whether there was one to draw. */
function drawIntro(
  pen: Pen,
  { word, letters, progress }: Scene,
  intro: TechTextSettings['intro'],
  letter: GlyphState,
  index: number,
): boolean {
  if (intro === 'metrics') {
    const filling = fillingAt(progress, index / Math.max(1, letters.length - 1))
    if (!filling.full) drawFilling(pen, letter, word.bands, filling)
    return !filling.full
  }
  if (intro === 'assemble') {
    const cells = ensureCells(letter, word, pen.ratio)
    if (progress < letter.assembled) drawAssembling(pen, letter, cells, progress)
    return progress < letter.assembled
  }
  return false
}
