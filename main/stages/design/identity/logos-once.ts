// A logo of the user's own may have a megabyte, and many events of the log speak of it. The log has it once, and the events
// name it by its digest.

import type { RunLogChunk } from '../../../session/records'
import { digestOf } from '../../common/documents'
import { eventLine } from '../event-line'
import type { BrandKit, LogoDirection } from './records'

/** Logos by their names in the log. */
export type KnownLogos = Record<string, string>

/**
 * `nameOf` gives the name that stands for a logo in an event. `lines` collects the logos that the log doesn't have yet: they have to be
 * written before that event.
 */
function logoNamer(logos: KnownLogos) {
  const lines: RunLogChunk[] = []
  const nameOf = <T extends string | null | undefined>(svg: T): T => {
    if (!svg) return svg
    const name = `sha256:${digestOf(svg)}`
    if (!(name in logos)) lines.push(eventLine({ type: 'logo', name, svg }))
    logos[name] = svg
    return name as T
  }
  return { lines, nameOf }
}

export function kitForLog(kit: BrandKit | null, logos: KnownLogos) {
  const { lines, nameOf } = logoNamer(logos)
  const logoOf = (logo: BrandKit['logo']) =>
    logo && { ...logo, svg: nameOf(logo.svg), ...(logo.oneColor && { oneColor: nameOf(logo.oneColor) }) }
  return { lines, kit: kit && { ...kit, logo: logoOf(kit.logo), logoDark: logoOf(kit.logoDark) } }
}

export function directionForLog(direction: LogoDirection, logos: KnownLogos) {
  const { lines, nameOf } = logoNamer(logos)
  const { svg, svgDark, svgOneColor } = direction
  // Only the user's own logo is an SVG. The layers of a traced mark stay in the event itself.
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

/** The logo behind a name. What the log doesn't know as a name is taken for the logo itself. */
const logoNamed = <T extends string | null | undefined>(name: T, logos: KnownLogos): T =>
  (name ? (logos[name] ?? name) : name) as T

export function kitFromLog(kit: BrandKit | null, logos: KnownLogos): BrandKit | null {
  const logoOf = (logo: BrandKit['logo']) =>
    logo && {
      ...logo,
      svg: logoNamed(logo.svg, logos),
      ...(logo.oneColor && { oneColor: logoNamed(logo.oneColor, logos) }),
    }
  return kit && { ...kit, logo: logoOf(kit.logo), logoDark: logoOf(kit.logoDark) }
}

export function directionFromLog(direction: LogoDirection, logos: KnownLogos): LogoDirection {
  const { svg, svgDark, svgOneColor } = direction
  if (svg === undefined) return direction
  return {
    ...direction,
    svg: logoNamed(svg, logos),
    svgDark: logoNamed(svgDark, logos),
    ...(svgOneColor && { svgOneColor: logoNamed(svgOneColor, logos) }),
  }
}
