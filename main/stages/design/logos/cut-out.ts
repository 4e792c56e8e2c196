// Which parts of a traced mark have to stay open when all of it gets one color: a triangle on a disc would be gone.

interface Layer {
  d: string
}

type Point = readonly [x: number, y: number]

/** How far apart two outlines may be that were drawn along the same edge. */
const SAME_EDGE = 1.5
/** Of a part's corners, those that lie on the other color. */
const MOST = 0.6
/** In characters: each corner is held against each edge. */
const LONGEST = 100_000

/** Without the parts that lie within a larger color: it has holes in their places. */
export function cutOut<L extends Layer>(layers: readonly L[]): readonly L[] {
  if (layers.reduce((length, { d }) => length + d.length, 0) > LONGEST) return layers
  const drawn = layers.map(({ d }) => partsOf(d).map(part => ({ d: part, rings: ringsOf(part) })))
  const sizes = drawn.map(parts => parts.reduce((sum, { rings }) => sum + areaOf(rings), 0))
  return layers.flatMap((layer, at) => {
    const holes = drawn.flatMap((parts, other) =>
      sizes[other]! > sizes[at]! ? parts.flatMap(({ rings }) => rings.slice(1)) : [],
    )
    const kept = drawn[at]!.filter(({ rings: [outline = []] }) => {
      const beside = outline.filter(point => holes.some(hole => isBeside(point, hole)))
      return beside.length < outline.length * MOST
    })
    const d = kept.map(part => part.d).join('')
    return d ? [{ ...layer, d }] : []
  })
}

/** An outline with its holes, which run the other way round. */
function partsOf(d: string): string[] {
  const parts: string[] = []
  let turn = 0
  for (const ring of d.match(/M[^M]+/g) ?? []) {
    const way = Math.sign(signedArea(pointsOf(ring)))
    turn ||= way
    if (way === turn || !parts.length) parts.push(ring)
    else parts[parts.length - 1] += ring
  }
  return parts
}

const ringsOf = (part: string) => (part.match(/M[^M]+/g) ?? []).map(pointsOf)

/** The ends of its lines and curves, and the middles of the curves. */
function pointsOf(ring: string): Point[] {
  const points: Point[] = []
  for (const [, letter, rest = ''] of ring.matchAll(/([MLQ])([^MLQZ]*)/g)) {
    const [x = 0, y = 0, endX = x, endY = y] = rest.split(/[\s,]+/).map(Number)
    const last = points.at(-1)
    if (letter === 'Q' && last) points.push([(last[0] + 2 * x + endX) / 4, (last[1] + 2 * y + endY) / 4])
    points.push([endX, endY])
  }
  return points
}

const signedArea = (points: readonly Point[]): number =>
  points.reduce((sum, [x, y], at) => {
    const [nextX, nextY] = points[(at + 1) % points.length]!
    return sum + (x * nextY - nextX * y) / 2
  }, 0)

const areaOf = (rings: readonly Point[][]) => Math.abs(rings.reduce((sum, ring) => sum + signedArea(ring), 0))

const isBeside = ([x, y]: Point, ring: readonly Point[]): boolean =>
  ring.some(([fromX, fromY], at) => {
    const [toX, toY] = ring[(at + 1) % ring.length]!
    const [wide, high] = [toX - fromX, toY - fromY]
    const along = ((x - fromX) * wide + (y - fromY) * high) / (wide ** 2 + high ** 2 || 1)
    const place = Math.min(1, Math.max(0, along))
    return Math.hypot(x - fromX - place * wide, y - fromY - place * high) <= SAME_EDGE
  })
