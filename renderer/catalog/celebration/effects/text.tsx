/** Boxes and display text with hard outlines. */
import type { CSSProperties, ReactNode } from 'react'
import { DISPLAY_FONT, PALETTE } from './theme'

interface BoxProps {
  style?: CSSProperties
  children?: ReactNode
}

/**
 * Fills the nearest positioned ancestor and clips what sticks out; `style` can override each of
 * these defaults.
 */
export function Fill({ style, children }: BoxProps) {
  return <div style={{ position: 'absolute', inset: 0, overflow: 'hidden', ...style }}>{children}</div>
}

interface DisplayProps extends BoxProps {
  size: number
  color?: string
  stroke?: string
  strokeWidth?: number
  /** Hard copies behind the text. */
  shadows?: readonly (readonly [x: number, y: number, color: string])[]
  skew?: number
  rotate?: number
  weight?: number
  font?: string
  letterSpacing?: CSSProperties['letterSpacing']
  lineHeight?: number
  vertical?: boolean
  caps?: boolean
}

/**
 * Without any turn there is no transform at all, so no stacking context is made for nothing. The
 * skew is applied first, then the rotation.
 */
const turned = (skew: number, rotate: number) =>
  skew || rotate ? `rotate(${rotate}deg) skewX(${skew}deg)` : undefined

export function Display({
  size,
  color = PALETTE.white,
  stroke,
  strokeWidth = 0,
  shadows,
  skew = 0,
  rotate = 0,
  weight = 800,
  font = DISPLAY_FONT,
  letterSpacing = '-0.02em',
  lineHeight = 0.95,
  vertical = false,
  caps = true,
  style,
  children,
}: DisplayProps) {
  // The outline needs both a colour and a width. A shadow of [4, 6, 'red'] becomes "4px 6px 0
  // red", without blur, and the first in the list lies on top. A `transform` in `style` replaces
  // skew and rotation.
  return (
    <div
      style={{
        color,
        fontFamily: font,
        fontSize: size,
        fontWeight: weight,
        letterSpacing,
        lineHeight,
        whiteSpace: 'nowrap',
        // The outline lies under the letters, so it doesn't eat into them.
        ...(stroke &&
          strokeWidth > 0 && { WebkitTextStroke: `${strokeWidth}px ${stroke}`, paintOrder: 'stroke fill' }),
        textShadow: shadows?.map(([x, y, shade]) => `${x}px ${y}px 0 ${shade}`).join(', '),
        textTransform: caps ? 'uppercase' : undefined,
        ...(vertical && { writingMode: 'vertical-rl', textOrientation: 'upright' }),
        transform: turned(skew, rotate),
        ...style,
      }}
    >
      {children}
    </div>
  )
}

/** Below this many pixels a split of the colours can't be seen. */
export const LEAST_SPLIT = 0.5

/** Text whose red and cyan have come apart. */
export function ChromaticText({
  split,
  skew = 0,
  rotate = 0,
  style,
  ...text
}: DisplayProps & { split: number }) {
  if (split < LEAST_SPLIT) return <Display {...text} skew={skew} rotate={rotate} style={style} />
  // The copies move in opposite ways: with a split of 10, red goes 10 left and 3.5 down, cyan 10
  // right and 3.5 up. They are hidden from assistive technology, so the text is read once.
  const ghost = (color: string, way: number) => (
    <div
      aria-hidden
      style={{
        position: 'absolute',
        inset: 0,
        transform: `translate(${way * split}px, ${-0.35 * way * split}px)`,
      }}
    >
      <Display {...text} color={color} stroke={undefined} shadows={undefined} />
    </div>
  )
  // Skew, rotation and `style` go to the wrapper alone; passed on to the texts, they would apply
  // twice. The last copy gives the wrapper its size, as the ghosts are out of the flow, and its
  // own positioning puts it above them.
  return (
    <div style={{ position: 'relative', transform: turned(skew, rotate), ...style }}>
      {ghost(PALETTE.red, -1)}
      {ghost(PALETTE.cyan, 1)}
      <div style={{ position: 'relative' }}>
        <Display {...text} />
      </div>
    </div>
  )
}

interface BannerProps extends BoxProps {
  background?: string
  color?: string
  skew?: number
  padding?: CSSProperties['padding']
}

/**
 * The skew slants the children along with the box. Padding in `em` grows with the font size, and a
 * `transform` in `style` replaces the skew.
 */
export function Banner({
  background = PALETTE.ink,
  color = PALETTE.white,
  skew = -12,
  padding = '0.15em 0.6em',
  style,
  children,
}: BannerProps) {
  return (
    <div
      style={{
        display: 'inline-block',
        background,
        color,
        padding,
        whiteSpace: 'nowrap',
        transform: `skewX(${skew}deg)`,
        ...style,
      }}
    >
      {children}
    </div>
  )
}
