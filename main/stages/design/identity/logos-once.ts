// A logo of the user's own may have a megabyte, and many events of the log speak of it. The log has it once, and the events
// name it by its digest.

import type { RunLogChunk } from '../../../session/records'
import { digestOf } from '../../common/documents'
import { eventLine } from '../event-line'
import type { BrandKit, LogoDirection } from './records'

/** Logos by their names in the log. */
export type KnownLogos = Record<string, string>

/** Gives the names that stand for logos in an event, and in `lines` what has to stand before it: that is known then. */
function namer(known: KnownLogos) {
  const lines: RunLogChunk[] = []
  const nameOf = <T extends string | null | undefined>(svg: T): T => {
    if (!svg) return svg
    const name = `sha256:${digestOf(svg)}`
    if (!(name in known)) lines.push(eventLine({ type: 'logo', name, svg }))
    known[name] = svg
    return name as T
  }
  return { lines, nameOf }
}

export function kitForLog(kit: BrandKit | null, known: KnownLogos) {
  const { lines, nameOf } = namer(known)
  const logoOf = (logo: BrandKit['logo']) =>
    logo && { ...logo, svg: nameOf(logo.svg), ...(logo.oneColor && { oneColor: nameOf(logo.oneColor) }) }
  return { lines, kit: kit && { ...kit, logo: logoOf(kit.logo), logoDark: logoOf(kit.logoDark) } }
}

export function directionForLog(direction: LogoDirection, known: KnownLogos) {
  const { lines, nameOf } = namer(known)
  const { svg, svgDark, svgOneColor } = direction
  if (svg === undefined) return { lines, direction }
  return {
    lines,
    direction: {
      ...direction,
      svg: nameOf(svg),
      svgDark: nameOf(svgDark),
      ...(svgOneColor && { svgOneColor: nameOf(svgOneColor) }),
    },
  }
}

const logoNamed = <T extends string | null | undefined>(name: T, known: KnownLogos): T =>
  (name ? (known[name] ?? name) : name) as T

export function kitFromLog(kit: BrandKit | null, known: KnownLogos): BrandKit | null {
  const logoOf = (logo: BrandKit['logo']) =>
    logo && {
      ...logo,
      svg: logoNamed(logo.svg, known),
      ...(logo.oneColor && { oneColor: logoNamed(logo.oneColor, known) }),
    }
  return kit && { ...kit, logo: logoOf(kit.logo), logoDark: logoOf(kit.logoDark) }
}

export const directionFromLog = (direction: LogoDirection, known: KnownLogos): LogoDirection =>
  direction.svg === undefined
    ? direction
    : {
        ...direction,
        svg: logoNamed(direction.svg, known),
        svgDark: logoNamed(direction.svgDark, known),
        ...(direction.svgOneColor && { svgOneColor: logoNamed(direction.svgOneColor, known) }),
      }
