// Puts the approved logo into the design document, as components that the agent only has to use.

import { createHash } from 'node:crypto'
import { type LogoComponent, logoComponents, type OpenPen } from '../../pen-dev'
import { type LogoShapes, logoShapes } from './shapes'

/** Of the placed logo, in pixels. */
const HEIGHT = 40

export interface PlacedLogo {
  /** The id of the component with the logo in color. */
  color: string
  /** The id of the one for dark backgrounds. Null: the agent has to do without. */
  inverse: string | null
  /** The size of both components, in pixels. */
  width: number
  height: number
}

/**
 * `svg` and `inverse`: the logo in color, and the one for dark backgrounds. Where the document has the same logo already, it stays as it is;
 * another one is replaced. Null: it has something that only the agent can rebuild.
 */
export async function placeLogo(
  pen: Pick<OpenPen, 'execute'>,
  svg: string,
  inverse: string | null,
): Promise<PlacedLogo | null> {
  const logo = logoShapes(svg)
  if (!logo) return null
  const onDark = inverse === null ? null : logoShapes(inverse)
  const [, , boxWidth, boxHeight] = logo.viewBox
  const size = { width: Math.max(1, Math.round((HEIGHT * boxWidth) / boxHeight)), height: HEIGHT }
  const variants = [
    variantOf('color', 'Logo', svg, logo, size),
    ...(inverse !== null && onDark ? [variantOf('inverse', 'Logo · Inverse', inverse, onDark, size)] : []),
  ]
  const placed = await pen.execute<{ color?: string; inverse?: string }>(logoComponents(variants, size))
  return placed.color ? { color: placed.color, inverse: placed.inverse ?? null, ...size } : null
}

interface Size {
  width: number
  height: number
}

const variantOf = (
  variant: string,
  name: string,
  svg: string,
  logo: LogoShapes,
  size: Size,
): LogoComponent => ({
  name,
  metadata: {
    type: 'plovin-logo',
    variant,
    sha: createHash('sha256').update(svg).digest('hex').slice(0, 16),
  },
  paths: logo.shapes.map(({ d, fill, evenodd }, index) => ({
    type: 'path',
    name: `${name} shape ${index + 1}`,
    x: 0,
    y: 0,
    ...size,
    viewBox: logo.viewBox,
    geometry: d,
    fill,
    ...(evenodd && { fillRule: 'evenodd' }),
  })),
})
