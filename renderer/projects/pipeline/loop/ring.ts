/**
 * Where the loop's stages stand on their ring. Everything is placed in a view of fixed size, y downwards, that scales
 * with the room there is.
 */
export const VIEW_W = 800
export const VIEW_H = 632
export const CX = 400
export const CY = 316
export const RADIUS = 215
export const GLOW_R = 114
export const CORE_R = 96
/** From the centre of a stage to the near edge of its label. */
const LABEL_GAP = 34

const TOP = -90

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

/** Evenly around the centre, clockwise from the top. */
export function ringPositions(count: number, radius: number): RingPoint[] {
  const points = Math.max(0, Math.floor(count || 0))
  return Array.from({ length: points }, (_, index) => {
    const angle = TOP + (360 * index) / points
    const { x, y } = onCircle(angle, radius)
    // Adding nothing makes a plain zero of a negative one.
    return { x: round(x) + 0, y: round(y) + 0, angle }
  })
}

/** The clockwise arc between two angles, as the path of a drawing. */
export function arcPath(cx: number, cy: number, radius: number, fromAngle: number, toAngle: number): string {
  const end = (angle: number) => {
    const { x, y } = onCircle(angle, radius)
    return `${round(cx + x)} ${round(cy + y)}`
  }
  const sweep = (((toAngle - fromAngle) % 360) + 360) % 360
  return `M ${end(fromAngle)} A ${radius} ${radius} 0 ${sweep > 180 ? 1 : 0} 1 ${end(toAngle)}`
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

/** The two edges that hold a label in its place. */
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
