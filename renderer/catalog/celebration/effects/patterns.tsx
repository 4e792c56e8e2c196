/** What comics are printed with: dots, bursts, speed lines; and the lines and the grain of an old screen. */
import { type CSSProperties, useMemo } from 'react'
import { random } from '../player/random'
import { useStage } from '../player/stage'
import { Fill } from './text'

type Point = readonly [x: number, y: number]

interface HalftoneProps {
  color: string
  /** How far the dots are apart, in pixels. */
  cell: number
  /** A dot's radius, as a part of that. */
  dot?: number
  opacity?: number
  /** Pixels a frame. */
  drift?: Point
  mask?: string
  style?: CSSProperties
}

export function Halftone({
  color,
  cell,
  dot = 0.3,
  opacity = 1,
  drift = [0, 0],
  mask,
  style,
}: HalftoneProps) {
  const { frame } = useStage()
  const radius = cell * dot
  return (
    <Fill
      style={{
        backgroundImage: `radial-gradient(circle, ${color} ${radius}px, transparent ${radius + 0.7}px)`,
        backgroundSize: `${cell}px ${cell}px`,
        backgroundPosition: `${frame * drift[0]}px ${frame * drift[1]}px`,
        maskImage: mask,
        opacity,
        pointerEvents: 'none',
        ...style,
      }}
    />
  )
}

function starCorners(spikes: number, inner: number, jitter: number, seed: string): string {
  const corner = (i: number) => {
    const odd = i % 2 === 1
    const radius = (odd ? inner : 1) * (1 + (random(`${seed}-${i}`) - 0.5) * jitter * (odd ? 0.4 : 1))
    const angle = (i * Math.PI) / spikes
    return `${(Math.cos(angle) * radius).toFixed(4)},${(Math.sin(angle) * radius).toFixed(4)}`
  }
  return Array.from({ length: 2 * spikes }, (_, i) => corner(i)).join(' ')
}

interface ImpactBurstProps {
  size: number
  color: string
  stroke?: string
  strokeWidth?: number
  spikes?: number
  /** How far the inner corners are from the middle, as a part of the outer ones' distance. */
  inner?: number
  /** How uneven the spikes are, from 0. */
  jitter?: number
  seed?: string
  rotate?: number
  /** The pattern's middle, as parts of what it lies in. */
  at?: Point
  transform?: string
  style?: CSSProperties
}

export function ImpactBurst({
  size,
  color,
  stroke,
  strokeWidth = 0,
  spikes = 24,
  inner = 0.62,
  jitter = 0.35,
  seed = 'burst',
  rotate = 0,
  at = [0.5, 0.5],
  transform = '',
  style,
}: ImpactBurstProps) {
  const corners = useMemo(() => starCorners(spikes, inner, jitter, seed), [spikes, inner, jitter, seed])
  return (
    <svg
      aria-hidden="true"
      viewBox="-1.25 -1.25 2.5 2.5"
      style={{
        position: 'absolute',
        left: `${at[0] * 100}%`,
        top: `${at[1] * 100}%`,
        width: size,
        height: size,
        margin: -size / 2,
        overflow: 'visible',
        pointerEvents: 'none',
        transform: `${transform} rotate(${rotate}deg)`,
        ...style,
      }}
    >
      <polygon
        points={corners}
        fill={color}
        stroke={stroke}
        strokeWidth={strokeWidth}
        strokeLinejoin="miter"
        vectorEffect="non-scaling-stroke"
      />
    </svg>
  )
}

/** The most lines that may pass a point of the screen in a second: more of them flicker. */
const MAX_FLASHES_PER_SECOND = 3

/** Lines and gaps in degrees, so that whole ones fill the circle. */
export function snapPeriod(line: number, gap: number) {
  const period = 360 / Math.max(1, Math.round(360 / (line + gap)))
  return { period, line: (line * period) / (line + gap) }
}

interface SpeedLinesProps {
  color: string
  line?: number
  gap?: number
  /** Degrees a frame. */
  speed?: number
  opacity?: number
  /** The radius of the clear middle, as a part of the smaller side. */
  hole?: number
  centre?: Point
}

export function SpeedLines({
  color,
  line = 1.4,
  gap = 3.6,
  speed = 1,
  opacity = 1,
  hole = 0,
  centre: [x, y] = [0.5, 0.5],
}: SpeedLinesProps) {
  const { frame, fps, width, height, vmin } = useStage()
  const first = snapPeriod(line, gap)
  const second = snapPeriod(0.55 * line, 1.9 * gap)
  const fastest = MAX_FLASHES_PER_SECOND / fps / (1 / first.period + 0.7 / second.period)
  const turn = frame * Math.sign(speed) * Math.min(Math.abs(speed), fastest)
  const reach = 2.04 * Math.hypot(Math.max(x, 1 - x) * width, Math.max(y, 1 - y) * height)
  const disc = (lines: typeof first, angle: number, strength: number) => (
    <div
      style={{
        position: 'absolute',
        left: x * width - reach / 2,
        top: y * height - reach / 2,
        width: reach,
        height: reach,
        borderRadius: '50%',
        background: `repeating-conic-gradient(${color} 0deg ${lines.line}deg, transparent ${lines.line + 0.06}deg ${lines.period - 0.06}deg, ${color} ${lines.period}deg)`,
        opacity: strength,
        transform: `rotate(${angle}deg)`,
      }}
    />
  )
  const mask = hole
    ? `radial-gradient(circle at ${x * 100}% ${y * 100}%, transparent ${hole * vmin}px, black ${1.7 * hole * vmin}px)`
    : undefined
  return (
    <Fill style={{ opacity, maskImage: mask, pointerEvents: 'none' }}>
      {disc(first, turn, 1)}
      {disc(second, 7 - 0.7 * turn, 0.55)}
    </Fill>
  )
}

/** The width and height of the noise, in pixels. */
const TILE = 96

/** Grey noise as a picture's address, or nothing where nothing can be drawn. */
function grainTile(): string {
  if (typeof document === 'undefined') return ''
  const canvas = document.createElement('canvas')
  canvas.width = TILE
  canvas.height = TILE
  const context = canvas.getContext('2d')
  if (!context) return ''
  const pixels = context.createImageData(TILE, TILE)
  for (let i = 0; i < TILE * TILE; i++) {
    const grey = Math.round(random(`grain-${i}`) * 255)
    pixels.data.set([grey, grey, grey, 255], i * 4)
  }
  context.putImageData(pixels, 0, 0)
  return canvas.toDataURL()
}

interface ScanlinesProps {
  /** How dark the lines are, and how strong the noise is, from 0 to 1. */
  lines?: number
  noise?: number
  /** A band of light that rolls down the picture. */
  band?: boolean
}

export function Scanlines({ lines = 0.3, noise = 0.1, band = true }: ScanlinesProps) {
  const { frame, vmin } = useStage()
  const grain = useMemo(grainTile, [])
  const thickness = Math.max(1.5, 0.0035 * vmin)
  const offset = (axis: string) => Math.floor(random(`${axis}-${frame}`) * TILE)
  return (
    <>
      <Fill
        style={{
          background: `repeating-linear-gradient(rgb(0 0 0 / ${lines}) 0 ${thickness}px, transparent ${thickness}px ${2 * thickness}px)`,
          pointerEvents: 'none',
        }}
      />
      {noise > 0 && grain && (
        <Fill
          style={{
            background: `url(${grain}) ${offset('gx')}px ${offset('gy')}px / ${2 * TILE}px ${2 * TILE}px`,
            opacity: noise,
            mixBlendMode: 'overlay',
            pointerEvents: 'none',
          }}
        />
      )}
      {band && (
        <div
          style={{
            position: 'absolute',
            left: 0,
            right: 0,
            top: `${((0.9 * frame) % 130) - 15}%`,
            height: '14%',
            background: 'linear-gradient(transparent, rgb(255 255 255 / 0.16), transparent)',
            pointerEvents: 'none',
          }}
        />
      )}
    </>
  )
}
