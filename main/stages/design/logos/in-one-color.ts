// Keeps the drawing of a logo of the user's own when all of it gets one color.

import { vectorize } from './trace'
import { pictureOf, shapeOf } from './tracing/decode'
import { inThread } from './tracing/thread'

/** A drawing to be recolored in its place. Null: the logo itself can be. "lost": nothing would show its drawing. */
export async function inOneColor(svg: string): Promise<string | null | 'lost'> {
  const told = await inThread('separate', svg)
  if (told) return told.svg
  const picture = await pictureOf(svg)
  const traced = picture && (await vectorize(picture))
  const shape = picture && traced === 'differs' ? await shapeOf(picture) : null
  const drawing = shape ? await vectorize(shape) : traced
  if (!drawing || drawing === 'differs') return 'lost'
  const again = await inThread('separate', drawing.svg)
  return again ? (again.svg ?? drawing.svg) : 'lost'
}
