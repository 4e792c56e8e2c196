// Finds out whether the user's own logo stays recognizable in a single color, and draws it anew for that where it wouldn't.

import { vectorize } from './trace'
import { renderSvg, silhouetteOf } from './tracing/decode'
import { runLogoJob } from './tracing/thread'

/** The drawing that takes the logo's place in one color. Null: the logo itself will do. "lost": nothing would show what it shows. */
export async function drawingForOneColor(svg: string): Promise<string | null | 'lost'> {
  const separated = await runLogoJob('separate', svg)
  // Its `svg` is null when the logo itself will do.
  if (separated) return separated.svg

  // The shapes can't be told apart, as with a picture or a pattern in the logo. So they are traced from how it looks.
  const picture = await renderSvg(svg)
  const traced = picture && (await vectorize(picture))
  // "differs": plain shapes wouldn't look like the logo, as with a gradient. Then all that isn't clear or white becomes one black shape.
  const shape = picture && traced === 'differs' ? await silhouetteOf(picture) : null
  const drawing = shape ? await vectorize(shape) : traced
  if (!drawing || drawing === 'differs') return 'lost'
  const separatedTrace = await runLogoJob('separate', drawing.svg)
  // Without an `svg` of its own, the traced drawing will do as it is.
  return separatedTrace ? (separatedTrace.svg ?? drawing.svg) : 'lost'
}
