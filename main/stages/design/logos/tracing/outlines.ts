// Finds a mark in the pixels of a picture and draws its outlines, one layer for each color. Takes half a second, so it has a
// thread of its own.

import tracer, { type Outline } from 'imagetracerjs'
import type { Rgb } from '../../../../core/bridge/brand'
import { curvesOf, type Point, type Segment } from './curves'
import { finerLabels } from './finer'
import { type Labels, labelPixels } from './labels'
import { backgroundOf, colorsOf } from './palette'
import type { Picture } from './pixels'

interface TraceJob extends Picture {
  /** Null: nobody has named them. */
  colors: readonly string[] | null
  /** Null: whatever is most of its border. */
  ground: Rgb | null
}

export interface TracedMark {
  /** The length of the longer side. */
  size: number
  width: number
  height: number
  layers: { hex: string; d: string }[]
  /** Where the edges of the picture are: a view box. */
  frame: [x: number, y: number, width: number, height: number]
}

const SIZE = 256
const PADDING = 0.08
const SMALLEST_PICTURE = 16
/** In steps finer than its pixels, a small picture is made as large as this. */
const LARGE = 1100
/** Larger ones have small letters, too: in as many steps as this, or up to such a size, they keep their shape. */
const FINE = 4
const LARGEST = 2200
/** In points of its edge: what is shorter is noise. */
const SHORTEST = 16
const MOST_OF_IT = 0.95
/** In pixels. */
const SPECK = 4
const LONGEST_SPECK = 500
/** In pixels: what is as long and thinner than one is the edge of another color. */
const SLIVER = 8
const FEW_SLIVERS = 2
const FEW_SPECKS = 10
/** The share of specks among all shapes. */
const MOST_SPECKS = 1 / 6
/** In characters: it is a photograph, or noise. */
const LONGEST_PATHS = 1_000_000

/** A mark whose colors are known stands in a square; a logo keeps its shape. Null when there is nothing clear to see. */
export function traceJob(job: TraceJob): { mark: TracedMark; colors: readonly string[] } | null {
  if (Math.min(job.width, job.height) < SMALLEST_PICTURE) return null
  const ground = job.ground ?? backgroundOf(job)
  const colors = job.colors ?? colorsOf(job, ground)
  if (!colors.length) return null
  const mark =
    (job.colors ? null : finelyTraced(job, ground, colors)) ??
    trace(labelPixels(job, ground, colors), colors, job.colors !== null)
  const length = mark?.layers.reduce((sum, { d }) => sum + d.length, 0) ?? 0
  return mark && length <= LONGEST_PATHS ? { mark, colors } : null
}

/** As finely as there is time for, but for noise. */
function finelyTraced(picture: Picture, ground: Rgb, colors: readonly string[]): TracedMark | null {
  for (let times = stepsFor(picture); times > 1; times = Math.floor(times / 2)) {
    const finer = finerLabels(picture, ground, colors, times)
    const mark = finer && trace(finer, colors, false)
    if (mark && !hasSpecks(mark, picture.width)) return mark
  }
  return null
}

/** In JPEG pictures, the edges of letters and shapes may look like another shade of the logo in places. */
function hasSpecks({ layers, frame }: TracedMark, width: number): boolean {
  const shapes = layers.flatMap(({ d }) => d.split('M').slice(1))
  const sizes = shapes.map(shape => {
    if (shape.length > LONGEST_SPECK) return [Infinity, Infinity]
    const places = shape.match(/-?[\d.]+/g)!.map(Number)
    const sides = [0, 1].map(part => {
      const along = places.filter((_, at) => at % 2 === part)
      return ((Math.max(...along) - Math.min(...along)) * width) / frame[2]
    })
    return sides.toSorted((one, other) => one - other)
  }) as [thick: number, long: number][]
  const specks = sizes.filter(([, long]) => long < SPECK)
  const slivers = sizes.filter(([thick, long]) => thick < 1 && long > SLIVER)
  return slivers.length > FEW_SLIVERS || specks.length > Math.max(FEW_SPECKS, shapes.length * MOST_SPECKS)
}

/** Along each side of a pixel. */
function stepsFor({ width, height }: Picture): number {
  const longer = Math.max(width, height)
  return Math.max(Math.floor(LARGE / longer), Math.min(FINE, Math.floor(LARGEST / longer)))
}

function trace(
  { labels, width, height }: Labels,
  colors: readonly string[],
  square: boolean,
): TracedMark | null {
  const marked = labels.reduce((count, label) => count + Number(label > 0), 0)
  if (!marked || marked > width * height * MOST_OF_IT) return null

  const layers = colors.map((hex, index) => {
    const edges = tracer.pathscan(edgesOf({ labels, width, height }, index + 1), SHORTEST)
    return { hex, outlines: tracer.internodes(edges, { rightangleenhance: false }) }
  })
  const shapes = layers.flatMap(({ outlines }) => outlines.filter(isShape))
  if (!shapes.length) return null

  // Only what is drawn counts: a speck of noise in a corner doesn't move the mark.
  const boxes = shapes.map(({ boundingbox }) => boundingbox)
  const [left, top] = [0, 1].map(side =>
    boxes.reduce((least, box) => Math.min(least, box[side]!), Infinity),
  ) as [number, number]
  const [right, bottom] = [2, 3].map(side => boxes.reduce((most, box) => Math.max(most, box[side]!), 0)) as [
    number,
    number,
  ]
  const longer = Math.max(right - left, bottom - top)
  const padding = 2 * PADDING * longer
  const wide = (square ? longer : right - left) + padding
  const high = (square ? longer : bottom - top) + padding
  const scale = SIZE / Math.max(wide, high)
  const x0 = (left + right - wide) / 2
  const y0 = (top + bottom - high) / 2
  const place = ({ x, y }: Point) => `${rounded((x - x0) * scale)} ${rounded((y - y0) * scale)}`
  return {
    size: SIZE,
    width: Math.round(wide * scale),
    height: Math.round(high * scale),
    frame: [-x0 * scale, -y0 * scale, width * scale, height * scale],
    layers: layers
      .map(({ hex, outlines }) => ({
        hex,
        d: outlines
          .filter(isShape)
          .map(outline => pathData(outline, outlines, place))
          .join(''),
      }))
      .filter(({ d }) => d),
  }
}

/** What the tracer walks along: of each corner of a pixel, which of the four around it have the color. */
function edgesOf({ labels, width, height }: Labels, color: number): Int8Array[] {
  const rows = Array.from({ length: height + 2 }, () => new Int8Array(width + 2))
  for (let y = 0; y < height; y++) {
    const above = rows[y + 1]!
    const below = rows[y + 2]!
    for (let x = 0; x < width; x++) {
      if (labels[y * width + x] !== color) continue
      above[x + 1]! += 4
      above[x + 2]! += 8
      below[x + 1]! += 2
      below[x + 2]! += 1
    }
  }
  return rows
}

const isShape = ({ isholepath }: Outline) => !isholepath

const rounded = (length: number) => String(Math.round(length * 10) / 10)

/** An outline's holes run the other way round, which is what makes them holes. */
function pathData(outline: Outline, all: Outline[], place: (point: Point) => string): string {
  const closed = (segments: Segment[]) => {
    const lines = segments.map(({ control, to }) =>
      control ? `Q${place(control)} ${place(to)}` : `L${place(to)}`,
    )
    return `M${place(segments[0]!.from)}${lines.join('')}Z`
  }
  const holes = outline.holechildren.map(index => {
    const segments = curvesOf(all[index]!.points)
    return closed(segments.reverse().map(({ from, control, to }) => ({ from: to, control, to: from })))
  })
  return closed(curvesOf(outline.points)) + holes.join('')
}
