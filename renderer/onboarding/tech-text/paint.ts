/** Draws one frame: the guide lines, the letters or what an intro shows of them, the lens and the selection. */
import { drawAssembling, ensureCells } from './assembly'
import { drawReveal } from './lens'
import type { GlyphState } from './letters'
import { drawFilling, drawLines, fillingAt, lineGrowth, linesAlpha } from './metrics'
import { type Pen, place } from './pen'
import type { Scene } from './scene'
import { drawSelection } from './selection'
import type { TechTextSettings } from './settings'

const NO_OFFSET = { x: 0, y: 0 }

/** `scratch` is a canvas that isn't on the page. What the lens shows is put together there. */
export function paint(pen: Pen, scratch: CanvasRenderingContext2D, scene: Scene, settings: TechTextSettings) {
  const { context } = pen
  const { letters, word, introProgress, frame } = scene
  context.setTransform(1, 0, 0, 1, pen.bleed, pen.bleed)
  context.clearRect(-pen.bleed, -pen.bleed, context.canvas.width, context.canvas.height)

  // A letter that is away leaves its outline at its place.
  for (const { dashes, offset } of letters) {
    const distance = Math.hypot(offset.x, offset.y)
    if (distance > 1) place(pen, dashes, NO_OFFSET, Math.min(1, distance / 24) * 0.55)
  }

  if (introProgress < 1 && settings.intro === 'metrics') {
    drawLines(pen, word, {
      hasLabels: settings.labels,
      alpha: linesAlpha(introProgress),
      growthOf: index => lineGrowth(index, introProgress),
    })
  } else if (scene.guidesStrength > 0.005) {
    drawLines(pen, word, {
      hasLabels: settings.labels,
      alpha: 0.6 * scene.guidesStrength,
      growthOf: () => 1,
    })
  }

  for (const [index, letter] of letters.entries()) {
    const isInIntro = introProgress < 1 && drawIntro(pen, scene, settings.intro, letter, index)
    if (!isInIntro) drawLetter(pen, letter)
  }

  if (scene.lensStrength > 0.001) {
    drawReveal(pen, scratch, letters, scene.lens, scene.lensStrength, settings)
  }
  drawSelection(pen, frame, letters[frame.index], scene.clock, settings)
}

function drawLetter(pen: Pen, { fill, dashes, offset, outline, shown }: GlyphState) {
  if (shown < 0.001) return
  if (outline < 0.999) place(pen, fill, offset, (1 - outline) * shown)
  if (outline > 0.001) place(pen, dashes, offset, outline * shown)
}

/** Draws a letter that the intro is still making. Answers false for one that is finished, which isn't drawn here. */
function drawIntro(
  pen: Pen,
  { word, letters, introProgress }: Scene,
  intro: TechTextSettings['intro'],
  letter: GlyphState,
  index: number,
): boolean {
  if (intro === 'metrics') {
    const filling = fillingAt(introProgress, index / Math.max(1, letters.length - 1))
    if (!filling.isFull) drawFilling(pen, letter, word.bands, filling)
    return !filling.isFull
  }
  if (intro === 'assemble') {
    const cells = ensureCells(letter, word, pen.ratio)
    const isAssembling = introProgress < letter.assembled
    if (isAssembling) drawAssembling(pen, letter, cells, introProgress)
    return isAssembling
  }
  return false
}
