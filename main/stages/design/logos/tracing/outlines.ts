// Traces a mark or a logo: finds its colors in the pixels of a picture, and draws the outlines of each color as a layer. That takes half a
// second and more, so it is done in a thread of its own.

import tracer, { type Outline } from 'imagetracerjs'
import type { Rgb } from '../../../../core/bridge/brand'
import { curvesOf, type Point, type Segment } from './curves'
import { finerLabels } from './finer'
import { type Labels, labelPixels } from './labels'
import { backgroundOf, colorsOf } from './palette'
import type { Picture } from './pixels'

interface TraceJob extends Picture {
  /** The hexes that an image model was to draw the mark in. Null for a logo of the user's, whose colors have to be found. */
  colors: readonly string[] | null
  /** The color that it stands on. Null: the one that most of the picture's border has. */
  ground: Rgb | null
}

export interface TracedMark {
  /** The length of the longer side. */
  size: number
  width: number
  height: number
  /** `d`: the path data of all shapes in that color. */
  layers: { hex: string; d: string }[]
  /** The whole picture in the mark's coordinates, as a view box. */
  frame: [x: number, y: number, width: number, height: number]
}

const MARK_SIZE = 256
/** On each side, as a share of the longer side. */
const PADDING = 0.08
/** In pixels. */
const SMALLEST_PICTURE = 16
/** A small picture is traced in steps finer than its pixels, until it has so many along its longer side. */
const LARGE_PICTURE = 1100
/** Larger ones may have small letters, too. They are traced in so many steps for each pixel, as long as their longer side has no more than this. */
const FINE_STEPS = 4
const LARGEST_FINE = 2200
/** In points along the edge. Shorter outlines are noise. */
const SHORTEST_OUTLINE = 16
/** A mark that covers a larger share of the picture is none. */
const MOST_MARKED = 0.95
/** In characters. Longer paths come from a photograph, or from noise. */
const LONGEST_PATHS = 1_000_000

/** In pixels. A shape that is shorter than this is a speck. */
const SPECK_LENGTH = 4
/** In characters. A shape with more path data is no speck. */
const LONGEST_SPECK = 500
const FEW_SPECKS = 10
/** A share of all shapes. */
const MOST_SPECKS = 1 / 6
/** In pixels. A shape that is longer than this, and thinner than one pixel, is a sliver: the edge of another color. */
const SLIVER_LENGTH = 8
const FEW_SLIVERS = 2

/** A mark, whose colors are known, gets a square view box, and a logo keeps its shape. Null: nothing clear can be seen. */
export function traceJob(job: TraceJob): { mark: TracedMark; colors: readonly string[] } | null {
  if (Math.min(job.width, job.height) < SMALLEST_PICTURE) return null
  const ground = job.ground ?? backgroundOf(job)
  const colors = job.colors ?? colorsOf(job, ground)
  if (!colors.length) return null

  const isMark = job.colors !== null
  const mark =
    (isMark ? null : traceFinely(job, ground, colors)) ??
    trace(labelPixels(job, ground, colors), colors, { isSquare: isMark })
  if (!mark) return null
  const length = mark.layers.reduce((sum, { d }) => sum + d.length, 0)
  return length <= LONGEST_PATHS ? { mark, colors } : null
}

/** Traces in steps that are finer than pixels, as fine as there is time for. Null: that would only show noise. */
function traceFinely(picture: Picture, ground: Rgb, colors: readonly string[]): TracedMark | null {
  for (let times = stepsFor(picture); times > 1; times = Math.floor(times / 2)) {
    const finer = finerLabels(picture, ground, colors, times)
    const mark = finer && trace(finer, colors, { isSquare: false })
    if (mark && !hasSpecks(mark, picture.width)) return mark
  }
  return null
}

/**
 * Whether there are many tiny shapes. In JPEG pictures, the edges of letters may look like another shade of the logo in places. `width`: that of the
 * picture.
 */
function hasSpecks({ layers, frame }: TracedMark, width: number): boolean {
  const [, , frameWidth] = frame
  const shapes = layers.flatMap(({ d }) => d.split('M').slice(1))
  const sizes = shapes.map(shape => {
    if (shape.length > LONGEST_SPECK) return { thickness: Infinity, length: Infinity }
    const numbers = shape.match(/-?[\d.]+/g)!.map(Number)
    const [thickness = 0, length = 0] = [0, 1]
      .map(axis => {
        const places = numbers.filter((_, index) => index % 2 === axis)
        return ((Math.max(...places) - Math.min(...places)) * width) / frameWidth
      })
      .sort((one, other) => one - other)
    return { thickness, length }
  })
  const specks = sizes.filter(({ length }) => length < SPECK_LENGTH)
  const slivers = sizes.filter(({ thickness, length }) => thickness < 1 && length > SLIVER_LENGTH)
  return slivers.length > FEW_SLIVERS || specks.length > Math.max(FEW_SPECKS, shapes.length * MOST_SPECKS)
}

/** How many steps each pixel has along its side. */
function stepsFor({ width, height }: Picture): number {
  const longer = Math.max(width, height)
  const stepsOfSmall = Math.floor(LARGE_PICTURE / longer)
  const stepsOfLarge = Math.min(FINE_STEPS, Math.floor(LARGEST_FINE / longer))
  return Math.max(stepsOfSmall, stepsOfLarge)
}

/** Draws the outlines of all colors. Null: there are none, or the mark would cover the whole picture. */
function trace(
  { labels, width, height }: Labels,
  colors: readonly string[],
  { isSquare }: { isSquare: boolean },
): TracedMark | null {
  const marked = labels.reduce((count, label) => count + Number(label > 0), 0)
  if (!marked || marked > width * height * MOST_MARKED) return null

  const layers = colors.map((hex, index) => {
    const edges = tracer.pathscan(edgesOf({ labels, width, height }, index + 1), SHORTEST_OUTLINE)
    return { hex, outlines: tracer.internodes(edges, { rightangleenhance: false }) }
  })
  const shapes = layers.flatMap(({ outlines }) => outlines.filter(isShape))
  if (!shapes.length) return null

  // What is drawn stands in the middle of the view box, with the padding around it.
  const { left, top, right, bottom } = boxAround(shapes)
  const longer = Math.max(right - left, bottom - top)
  const padding = 2 * PADDING * longer
  const markWidth = (isSquare ? longer : right - left) + padding
  const markHeight = (isSquare ? longer : bottom - top) + padding
  const scale = MARK_SIZE / Math.max(markWidth, markHeight)
  const startX = (left + right - markWidth) / 2
  const startY = (top + bottom - markHeight) / 2

  const textOf = ({ x, y }: Point) => `${rounded((x - startX) * scale)} ${rounded((y - startY) * scale)}`
  const paths = layers.map(({ hex, outlines }) => {
    const shapesOfColor = outlines.filter(isShape)
    return { hex, d: shapesOfColor.map(outline => pathData(outline, outlines, textOf)).join('') }
  })
  return {
    size: MARK_SIZE,
    width: Math.round(markWidth * scale),
    height: Math.round(markHeight * scale),
    frame: [-startX * scale, -startY * scale, width * scale, height * scale],
    layers: paths.filter(({ d }) => d),
  }
}

/** The box around what is drawn. The mark isn't moved by a speck of noise in a corner, which has no outline. */
function boxAround(shapes: readonly Outline[]) {
  const box = { left: Infinity, top: Infinity, right: 0, bottom: 0 }
  for (const { boundingbox } of shapes) {
    const [left, top, right, bottom] = boundingbox
    box.left = Math.min(box.left, left)
    box.top = Math.min(box.top, top)
    box.right = Math.max(box.right, right)
    box.bottom = Math.max(box.bottom, bottom)
  }
  return box
}

/**
 * The edges of a color in the form that the tracing library takes: for each corner between pixels, the sum of 1, 2, 4 and 8 for those of the
 * four pixels around it that have the color.
 */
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

/**
 * The path of an outline and its holes, which are among `allOutlines`. Holes run the other way round, which is what makes them holes. `textOf` writes
 * a point in the mark's coordinates.
 */
function pathData(outline: Outline, allOutlines: Outline[], textOf: (point: Point) => string): string {
  const closedPath = (segments: Segment[]) => {
    const lines = segments.map(({ control, to }) =>
      control ? `Q${textOf(control)} ${textOf(to)}` : `L${textOf(to)}`,
    )
    return `M${textOf(segments[0]!.from)}${lines.join('')}Z`
  }
  const holes = outline.holechildren.map(index => {
    const segments = curvesOf(allOutlines[index]!.points)
    return closedPath(segments.toReversed().map(({ from, control, to }) => ({ from: to, control, to: from })))
  })
  return closedPath(curvesOf(outline.points)) + holes.join('')
}
