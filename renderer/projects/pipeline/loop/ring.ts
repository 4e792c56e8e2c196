/**
 * Where the loop's stages stand on their ring. Everything is placed in a view of fixed size, y downwards, that scales
 * with the room there is.
 */

/** The view's width and height, and the centre of the ring in it. */
export const VIEW_W = 800
export const VIEW_H = 632
export const CX = 400
export const CY = 316
/** From the centre to the middle of each stage's circle. */
export const RADIUS = 215
/** The two circles in the middle, around the iteration's number. */
export const GLOW_R = 114
export const CORE_R = 96
/** From the centre of a stage to the near edge of its label. */
const LABEL_GAP = 34

/** In degrees: 0 points to the right. */
const TOP_ANGLE = -90

interface RingPoint {
  x: number
  y: number
  angle: number
}

const round = (value: number) => Math.round(value * 100) / 100

const onCircle = (angle: number, radius: number) => {
  const radians = (angle * Math.PI) / 180
  return { x: Math.cos(radians) * radius, y: Math.sin(radians) * radius }
}

/** Where each of `count` stages stands, relative to the centre: evenly on the ring, clockwise from the top. */
export function ringPositions(count: number, radius: number): RingPoint[] {
  const pointCount = Math.max(0, Math.floor(count || 0))
  return Array.from({ length: pointCount }, (_, index) => {
    const angle = TOP_ANGLE + (360 * index) / pointCount
    const { x, y } = onCircle(angle, radius)
    // Rounding can give -0. Adding 0 makes it a plain 0.
    return { x: round(x) + 0, y: round(y) + 0, angle }
  })
}

/** The clockwise arc between two angles, as the path of a drawing. */
export function arcPath(cx: number, cy: number, radius: number, fromAngle: number, toAngle: number): string {
  const pointAt = (angle: number) => {
    const { x, y } = onCircle(angle, radius)
    return `${round(cx + x)} ${round(cy + y)}`
  }
  const sweep = (((toAngle - fromAngle) % 360) + 360) % 360
  const largeArcFlag = sweep > 180 ? 1 : 0
  return `M ${pointAt(fromAngle)} A ${radius} ${radius} 0 ${largeArcFlag} 1 ${pointAt(toAngle)}`
}

const percent = (part: number, whole: number) => `${(Math.round((part / whole) * 10_000) / 100).toFixed(2)}%`
export const pctX = (x: number) => percent(x, VIEW_W)
export const pctY = (y: number) => percent(y, VIEW_H)

type Side = 'right' | 'left' | 'top' | 'bottom'

/** The side of a stage on which its label has room. */
export function sideOf(x: number, y: number): Side {
  if (x > CX + 1) return 'right'
  if (x < CX - 1) return 'left'
  return y < CY ? 'top' : 'bottom'
}

/** The two edges of the picture that a label keeps its distance to, with that distance. */
export function labelStyle(side: Side, x: number, y: number): Partial<Record<Side, string>> {
  switch (side) {
    case 'right':
      return { left: pctX(x + LABEL_GAP), top: pctY(y) }
    case 'left':
      return { right: pctX(VIEW_W - (x - LABEL_GAP)), top: pctY(y) }
    case 'top':
      return { left: pctX(x), bottom: pctY(VIEW_H - (y - LABEL_GAP)) }
    default:
      return { left: pctX(x), top: pctY(y + LABEL_GAP) }
  }
}
