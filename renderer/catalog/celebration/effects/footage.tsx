/** The picture of Mr. Wobbo on his way: as it is, with its colours apart, or as a broken recording. */
import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react'
import footage from '../footage.webp'
import { random } from '../player/random'
import { useStage } from '../player/stage'
import { Fill, LEAST_SPLIT } from './text'
import { PALETTE } from './theme'

export const CELEBRATION_GIF = footage

interface GifProps {
  scale?: number
  mirror?: boolean
  position?: string
  filter?: string
  style?: CSSProperties
}

/**
 * Mirroring negates the horizontal scale only. `style` comes last, so a `transform` in it replaces
 * both the scale and the mirroring.
 */
export function Gif({ scale = 1, mirror = false, position = 'center', filter, style }: GifProps) {
  return (
    <img
      src={CELEBRATION_GIF}
      alt=""
      draggable={false}
      decoding="sync"
      style={{
        position: 'absolute',
        inset: 0,
        width: '100%',
        height: '100%',
        objectFit: 'cover',
        objectPosition: position,
        transform: `scale(${mirror ? -scale : scale}, ${scale})`,
        filter,
        ...style,
      }}
    />
  )
}

/** With its red and its cyan apart by `split` pixels. */
export function ChromaticGif({ split, ...gif }: GifProps & { split: number }) {
  if (split < LEAST_SPLIT) return <Gif {...gif} />
  // Multiplying by a pure colour keeps only its channels: (200, 100, 50) becomes (0, 100, 50)
  // under cyan and (200, 0, 0) under red. The isolation keeps the multiplying from reaching what
  // lies behind this layer.
  const only = (color: string, style?: CSSProperties) => (
    <Fill style={{ isolation: 'isolate', ...style }}>
      <Gif {...gif} />
      <Fill style={{ background: color, mixBlendMode: 'multiply' }} />
    </Fill>
  )
  // The two layers share no channel, so screening red over cyan gives the true colours wherever
  // both show the same, and fringes at edges.
  return (
    <Fill style={{ isolation: 'isolate', background: PALETTE.black }}>
      {only('#00ffff')}
      {only('#ff0000', { mixBlendMode: 'screen', transform: `translateX(${split}px)` })}
    </Fill>
  )
}

/** Keeps the work small on large screens. */
const MOST_PIXELS = 2_600_000
const BLOCK_COLORS = [PALETTE.magenta, PALETTE.cyan, PALETTE.white, PALETTE.yellow]

/** Where the bands of a torn picture begin and end. */
export function bandEdges(seed: string, bucket: number, slices: number, height: number): number[] {
  // Weights start at 0.3, so no band gets a vanishing share. There must be at least one slice, as
  // `reduce` throws on an empty list.
  const weights = Array.from({ length: slices }, (_, i) => 0.3 + random(`${seed}-band-${bucket}-${i}`))
  const total = weights.reduce((a, b) => a + b)
  let sum = 0
  // Rounding the running sum, not each band, keeps errors from adding up and the edges in order.
  // Weights of 0.5 and 0.75 over a height of 100 give 0, 40, 100.
  const edges = weights.map(weight => {
    sum += weight
    return Math.round((sum / total) * height)
  })
  return [0, ...edges.slice(0, -1), height]
}

/** The picture as it fills the canvas: whole, and only its red and its cyan. */
type Prints = Record<'plain' | 'red' | 'cyan', HTMLCanvasElement>

/**
 * Scales like `object-fit: cover`: the larger ratio wins and the surplus is cut evenly. A 400 ×
 * 300 picture on 800 × 450 is drawn at 800 × 600, starting at -75. The picture must have loaded,
 * because its natural size is a divisor.
 */
function print(picture: HTMLImageElement, width: number, height: number, color?: string): HTMLCanvasElement {
  const layer = document.createElement('canvas')
  layer.width = width
  layer.height = height
  const context = layer.getContext('2d')
  if (!context) return layer
  const scale = Math.max(width / picture.naturalWidth, height / picture.naturalHeight)
  const drawnWidth = picture.naturalWidth * scale
  const drawnHeight = picture.naturalHeight * scale
  context.drawImage(picture, (width - drawnWidth) / 2, (height - drawnHeight) / 2, drawnWidth, drawnHeight)
  if (color) {
    context.globalCompositeOperation = 'multiply'
    context.fillStyle = color
    context.fillRect(0, 0, width, height)
  }
  return layer
}

interface Glitch {
  seed: string
  /** From 0 to about 1. */
  amount: number
  /** How far red and cyan are apart, in pixels. */
  tear: number
  invert: boolean
  slices?: number
}

/**
 * Paints from back to front: bands, colour split, blocks, inversion. The context is used again for
 * the next frame, so blend mode and opacity must be back at their defaults by the end.
 */
function drawGlitch(
  context: CanvasRenderingContext2D,
  prints: Prints,
  frame: number,
  { seed, amount, tear, invert, slices = 14 }: Glitch,
) {
  const { width, height } = context.canvas
  // Every two frames, the picture breaks in another way.
  const bucket = Math.floor(frame / 2)
  // The key keeps the draws apart, and the bucket holds them for two frames: 10 and 11 both use
  // bucket 5.
  const draw = (key: string) => random(`${seed}-${key}-${bucket}`)
  // Shifted bands leave bare strips at the sides, which would otherwise show the frame before.
  context.fillStyle = PALETTE.black
  context.fillRect(0, 0, width, height)

  const edges = bandEdges(seed, bucket, slices, height)
  for (let i = 0; i < slices; i++) {
    const top = edges[i]!
    const tall = edges[i + 1]! - top
    if (!tall) continue
    // One roll decides both: below 0.5 a band stays put, from 0.5 it shifts by up to 14% of the
    // width either way, and above 0.88 it is stretched as well. At a width of 1000 and an amount
    // of 1, a stretched band is 1180 wide and starts 90 further left, which keeps it centred on
    // its shift.
    const roll = draw(`roll-${i}`)
    const shift = roll >= 0.5 ? (draw(`shift-${i}`) - 0.5) * 0.28 * width * amount : 0
    const stretch = roll > 0.88 ? 1 + 0.18 * amount : 1
    context.drawImage(
      prints.plain,
      0,
      top,
      width,
      tall,
      shift - ((stretch - 1) * width) / 2,
      top,
      width * stretch,
      tall,
    )
  }

  if (tear > 0) {
    // Between 0.6 and 1.4 times the tear, red to the right and cyan as far to the left.
    const offset = tear * (0.6 + 0.8 * draw('tear'))
    context.globalCompositeOperation = 'screen'
    context.globalAlpha = 0.9
    context.drawImage(prints.red, offset, 0)
    context.drawImage(prints.cyan, -offset, 0)
    context.globalCompositeOperation = 'source-over'
  }

  // An amount of 1 gives seven blocks, 0.5 gives four, and the colours repeat after the fourth.
  for (let i = 0; i < Math.round(7 * amount); i++) {
    context.globalAlpha = 0.5 + 0.4 * draw(`ba-${i}`)
    context.fillStyle = BLOCK_COLORS[i % BLOCK_COLORS.length]!
    context.fillRect(
      draw(`bx-${i}`) * width,
      draw(`by-${i}`) * height,
      (0.04 + 0.3 * draw(`bw-${i}`)) * width,
      (0.004 + 0.03 * draw(`bh-${i}`)) * height,
    )
  }
  // The inversion must cover at full strength, and so must the black of the next frame.
  context.globalAlpha = 1

  if (invert) {
    context.globalCompositeOperation = 'difference'
    context.fillStyle = PALETTE.white
    context.fillRect(0, 0, width, height)
    context.globalCompositeOperation = 'source-over'
  }
}

/**
 * The image loads the picture and shows it until the canvas above has something drawn on it.
 */
export function GlitchGif({ tear, ...glitch }: Glitch) {
  const { frame, width, height } = useStage()
  const canvas = useRef<HTMLCanvasElement>(null)
  const picture = useRef<HTMLImageElement>(null)
  const prints = useRef<Prints>(null)
  // Only the new render counts, not the value: it runs the effect again once the picture is there.
  const [, setLoaded] = useState(false)
  // At 1920 × 1080 and a device ratio of 2, the limit lowers the ratio to about 1.12 and the
  // canvas to 2150 × 1209.
  const ratio = Math.min(window.devicePixelRatio || 1, Math.sqrt(MOST_PIXELS / (width * height)))
  const pixels = [Math.round(width * ratio), Math.round(height * ratio)] as const

  // Without a dependency list this runs after every render, and before the browser paints, so a
  // resized and thereby emptied canvas isn't seen blank.
  useLayoutEffect(() => {
    const context = canvas.current?.getContext('2d')
    const image = picture.current
    // A picture that failed to load is `complete` too, but has no natural width.
    if (!context || !image?.complete || !image.naturalWidth) return
    // A canvas shows an animated picture's first moment only, so its prints serve for every frame.
    if (prints.current?.plain.width !== pixels[0] || prints.current.plain.height !== pixels[1]) {
      prints.current = {
        plain: print(image, ...pixels),
        red: print(image, ...pixels, '#ff0000'),
        cyan: print(image, ...pixels, '#00ffff'),
      }
    }
    // The tear is given in the stage's pixels and drawn in the canvas's.
    drawGlitch(context, prints.current, frame, { ...glitch, tear: tear * ratio })
  })

  const cover: CSSProperties = {
    position: 'absolute',
    inset: 0,
    width: '100%',
    height: '100%',
    objectFit: 'cover',
  }
  return (
    <Fill style={{ background: PALETTE.black }}>
      <img
        ref={picture}
        src={CELEBRATION_GIF}
        alt=""
        draggable={false}
        onLoad={() => setLoaded(true)}
        style={cover}
      />
      <canvas ref={canvas} width={pixels[0]} height={pixels[1]} style={cover} />
    </Fill>
  )
}
