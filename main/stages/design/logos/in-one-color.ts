// Finds out whether the user's own logo stays recognizable in a single color, and draws it anew for that where it wouldn't.

import { vectorize } from './trace'
import { renderSvg, silhouetteOf } from './tracing/decode'
import { runLogoJob } from './tracing/thread'

/** The drawing that takes the logo's place in one color. Null: the logo itself will do. "lost": nothing would show what it shows. */
export async function drawingForOneColor(svg: string): Promise<string | null | 'lost'> {
  const separated = await runLogoJob('separate', svg)
  if (separated) return separated.svg

  // The shapes can't be told apart, as with a picture or a pattern in the logo. So they are traced from how it looks.
  const picture = await renderSvg(svg)
  const traced = picture && (await vectorize(picture))
  const shape = picture && traced === 'differs' ? await silhouetteOf(picture) : null
  const drawing = shape ? await vectorize(shape) : traced
  if (!drawing || drawing === 'differs') return 'lost'
  const separatedTrace = await runLogoJob('separate', drawing.svg)
  return separatedTrace ? (separatedTrace.svg ?? drawing.svg) : 'lost'
}
