// The brand that the user has already, on its way from the screen, which sends unchecked input, to the agent's prompt.

import { BRAND_LIMITS, hexOf, kitIsEmpty, withRoles } from '../../../core/bridge/brand'
import { fail, ok, type Result } from '../../../core/result'
import { fence, isObject, oneLine } from '../../common/text'
import { pickedLogo } from '../logos'
import type { BrandColor, BrandFont, BrandKit, IdentityTask, PickedLogo } from './records'

/** A picture as the user picked it, to be kept beside the logo that was made of it. */
export interface LogoUpload {
  name: 'logo' | 'logo-dark'
  bytes: Uint8Array
  /** ".png" */
  ext: string
}

/** Reads the kit that a screen has sent. `lastKit`, that of the last run, has the logos that the user keeps. Null: there is none. */
export function cleanKit(
  raw: unknown,
  lastKit: BrandKit | null,
): Result<{ kit: BrandKit | null; uploads: LogoUpload[] }> {
  if (!isObject(raw)) return ok({ kit: null, uploads: [] })
  const uploads: LogoUpload[] = []

  /** Null: the user has given no such logo. Undefined: they have, and its file is gone. */
  const logoOf = (field: 'logo' | 'logoDark', name: LogoUpload['name']): PickedLogo | null | undefined => {
    const input = raw[field] ?? null
    if (!isObject(input)) return input === null ? null : undefined
    if (input.keep === true) return lastKit?.[field] ?? undefined
    const picked = typeof input.token === 'string' ? pickedLogo(input.token) : null
    // Of a vector file only the cleaned text goes into the repository: the file itself may hold scripts.
    if (picked?.logo.from === 'raster') uploads.push({ name, bytes: picked.bytes, ext: picked.ext })
    return picked?.logo
  }

  const logo = logoOf('logo', 'logo')
  const logoDark = logoOf('logoDark', 'logo-dark')
  if (logo === undefined || logoDark === undefined) {
    return fail('validation_failed', 'Upload the logo again: Plovin no longer has that file.')
  }

  const kit: BrandKit = {
    logo,
    logoDark,
    colors: colorsOf(raw.colors),
    headingFont: fontOf(raw.headingFont),
    bodyFont: fontOf(raw.bodyFont),
    notes: typeof raw.notes === 'string' ? raw.notes.trim().slice(0, BRAND_LIMITS.input) : '',
  }
  return ok(kitIsEmpty(kit) ? { kit: null, uploads: [] } : { kit, uploads })
}

function colorsOf(value: unknown): BrandColor[] {
  const colors = new Map<string, BrandColor>()
  for (const color of Array.isArray(value) ? value.filter(isObject) : []) {
    const hex = hexOf(color.hex)
    if (!hex || colors.has(hex)) continue
    const name = oneLine(color.name, BRAND_LIMITS.colorName)
    colors.set(hex, { name, role: oneLine(color.role, BRAND_LIMITS.colorName), hex })
  }
  return [...colors.values()].slice(0, BRAND_LIMITS.colors)
}

function fontOf(value: unknown): BrandFont | null {
  const { family, weight } = isObject(value) ? value : {}
  const name = familyOf(family)
  return name === null ? null : { family: name, weight: weightOf(weight, 400) }
}

/** The name of a font family. Null unless it can stand everywhere without quotes. */
export function familyOf(value: unknown): string | null {
  const family = oneLine(value, BRAND_LIMITS.family)
  return /^[a-z\d][a-z\d ]*$/i.test(family) ? family : null
}

/** Rounded to the nearest hundred, as 700. `otherwise` is taken for what is no weight. */
export function weightOf(value: unknown, otherwise: number): number {
  const weight = Math.round(Number(value) / 100) * 100
  return weight >= 100 && weight <= 900 ? weight : otherwise
}

const fontLine = (font: BrandFont | null) => (font ? `${font.family} ${font.weight}` : 'not given')

/** What the agent is told of the brand. */
export function kitLines(kit: BrandKit, task: IdentityTask): string[] {
  const colors = withRoles(kit.colors).map(
    ({ name, role, hex }) => `  - ${name || hex} · ${role || 'no role given'} · ${hex}`,
  )
  return [
    task === 'complete' && kit.logo ? logoLine(kit.logo) : '- Logo: none yet — design the marks.',
    colors.length ? ['- Colors:', ...colors].join('\n') : '- Colors: none given',
    `- Heading font: ${fontLine(kit.headingFont)}`,
    `- Body font: ${fontLine(kit.bodyFont)}`,
    ...(kit.notes.trim() ? [`- Notes from the user about the brand:\n${fence('notes', kit.notes)}`] : []),
  ]
}

function logoLine({ from, colors }: PickedLogo): string {
  const details = [
    from === 'raster' && 'the file as uploaded is next to it',
    colors.length > 0 && `it is drawn in ${colors.join(', ')}`,
  ].filter(Boolean)
  const aside = details.length ? ` (${details.join('; ')})` : ''
  return `- Logo: the user’s own — .vask/identity/brand/logo.svg${aside}. Read it.`
}
