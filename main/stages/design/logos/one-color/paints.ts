// Judges the paints of a logo: whether they are as light as paper, and whether they only shade what is under them.

import { rgbOf } from '../../../../core/bridge/brand'
import { hexOfColor } from '../colors'
import { type Drawing, type DrawnShape, shareOf } from '../svg/look'
import { elementsOf, everyElement, type SvgTree, targetOf } from '../svg/tree'
import { PAPER } from '../tracing/pixels'
import { isLight } from '../variants'

/** Below such an opacity, a paint shades what is under it and draws nothing of its own. */
const FAINT_OPACITY = 0.35
/** A gradient only shades, too, when the mean opacity of its stops is below this. */
const FAINT_GRADIENT = 0.5
/** How many gradients may take their stops from each other. */
const MOST_STEPS = 9

/** Whether a color is that of the ground. Yellow is as light as paper, but a part of the drawing. */
export const isPaper = (hex: string): boolean => isLight(hex) && Math.min(...rgbOf(hex)) >= PAPER

/** Whether the color, or the whole gradient, is that of the ground. */
export function isLightPaint(paint: string, drawing: Drawing): boolean {
  const stops = stopsOf(paint, drawing)
  if (!stops) return isPaper(hexOfColor(paint) ?? '#000000')
  return stops.every(stop => isLightPaint(stop['stop-color'] ?? 'black', drawing))
}

export function isFaint(paint: string, opacity: number, drawing: Drawing): boolean {
  const stops = stopsOf(paint, drawing)
  if (!stops) return opacity < FAINT_OPACITY
  const total = stops.reduce((sum, stop) => sum + shareOf(stop['stop-opacity'] ?? '1'), 0)
  return (opacity * total) / stops.length < FAINT_GRADIENT
}

/** Whether a gradient goes from a dark color to that of the ground. In one color, it would be no gradient any more. */
export const fadesToLight = ({ root }: SvgTree, drawing: Drawing): boolean =>
  everyElement(root).some(({ name, attributes: { id } }) => {
    const stops = name.endsWith('Gradient') && id ? stopsOf(`url(#${id})`, drawing) : null
    const lights = stops?.map(stop => isLightPaint(stop['stop-color'] ?? 'black', drawing))
    return new Set(lights).size > 1
  })

/** The stops of a gradient. Null: the paint is a color. Throws for a pattern. */
function stopsOf(paint: string, drawing: Drawing): DrawnShape['look'][] | null {
  const id = /^url\(#([^)]*)\)/.exec(paint)?.[1]
  if (id === undefined) return null
  let gradient = drawing.ids.get(id)
  for (let steps = 0; gradient && !elementsOf(gradient).length && steps < MOST_STEPS; steps++) {
    gradient = drawing.ids.get(targetOf(gradient))
  }
  if (!gradient?.name.endsWith('Gradient')) throw new Error('A paint is no color.')
  return elementsOf(gradient).map(drawing.ownLook)
}
