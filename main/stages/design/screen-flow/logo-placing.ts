// Puts the approved logo into the design document, as components that the agent only has to use.

import { createHash } from 'node:crypto'
import { type LogoShapes, logoShapes } from './logo-shapes'

const HEIGHT = 40

export interface PlacedLogo {
  /** Ids of the components. */
  color: string
  inverse: string | null
  /** Of both, in pixels. */
  width: number
  height: number
}

interface Pen {
  /**
   * The script ends by printing "PLOVIN:" and JSON. An implementation has to strip that mark and
   * parse the rest, because `placeLogo` reads the ids straight from the result.
   */
  execute<T>(script: string): Promise<T>
}

/** Null: the logo has something that only the agent can rebuild. One that is in the document already stays as it is. */
export async function placeLogo(pen: Pen, svg: string, inverse: string | null): Promise<PlacedLogo | null> {
  // This comes before any script runs, so a logo that is refused leaves the document untouched.
  const logo = logoShapes(svg)
  if (!logo) return null
  // An inverse that can't be taken apart doesn't stop the placing: its variant is left out, and
  // the result has null for it.
  const onDark = inverse === null ? null : logoShapes(inverse)
  const [, , boxWidth, boxHeight] = logo.viewBox
  // The height is fixed and the width follows the view box: 256 by 128 gives 40 * 256 / 128 = 80.
  // A box of 1 by 100 would round to 0, hence the minimum of 1. The inverse gets this size too,
  // even if its own box has other proportions.
  const size = { width: Math.max(1, Math.round((HEIGHT * boxWidth) / boxHeight)), height: HEIGHT }
  const variants = [
    variantOf('color', 'Logo', svg, logo, size),
    ...(inverse !== null && onDark ? [variantOf('inverse', 'Logo · Inverse', inverse, onDark, size)] : []),
  ]
  const placed = await pen.execute<{ color?: string; inverse?: string }>(scriptFor(variants, size))
  // The script reports only the variants it was given. An inverse from an earlier call may still
  // be in the document while this says null.
  return placed.color ? { color: placed.color, inverse: placed.inverse ?? null, ...size } : null
}

interface Size {
  width: number
  height: number
}

/**
 * The digest is of the SVG's text, not of its shapes, so even a change of whitespace has the
 * component drawn again. Each path fills the whole component and keeps the logo's own view box,
 * which is what scales the path data.
 */
const variantOf = (variant: string, name: string, svg: string, logo: LogoShapes, size: Size) => ({
  name,
  metadata: {
    type: 'plovin-logo',
    variant,
    sha: createHash('sha256').update(svg).digest('hex').slice(0, 16),
  },
  paths: logo.shapes.map(({ d, fill, evenodd }, at) => ({
    type: 'path',
    name: `${name} shape ${at + 1}`,
    x: 0,
    y: 0,
    ...size,
    viewBox: logo.viewBox,
    geometry: d,
    fill,
    ...(evenodd && { fillRule: 'evenodd' }),
  })),
})

/**
 * The script finds an earlier component by `type` and `variant` in its metadata, not by its name,
 * so both must stay the same between releases. With an equal digest it is skipped. With another
 * one only its children, size and metadata are replaced, and its id survives for whatever refers
 * to it.
 */
const scriptFor = (variants: ReturnType<typeof variantOf>[], size: Size) => `
const size = ${JSON.stringify(size)};
const top = [];
Get(null, node => { top.push(node); return false; });
const placed = {};
for (const { name, metadata, paths } of ${JSON.stringify(variants)}) {
  const old = top.find(node => node.metadata?.type === metadata.type && node.metadata.variant === metadata.variant);
  placed[metadata.variant] = old?.id;
  if (old?.metadata.sha === metadata.sha) continue;
  if (old) {
    for (const child of Get(old.id, { depth: 1 }).children ?? []) Delete(child.id);
    Update(old.id, { ...size, metadata });
  } else {
    const place = FindEmptySpace({ ...size, direction: "top", padding: 80 });
    placed[metadata.variant] = Insert(null, { type: "frame", name, reusable: true, layout: "none", ...place, ...size, metadata });
  }
  for (const path of paths) Insert(placed[metadata.variant], path);
}
Print("PLOVIN:" + JSON.stringify(placed));`
