// What a brand consists of and what is missing in it. The form says it before a run, and the run decides by it.

import type { BrandColor, BrandKit, IdentityTask } from '../../stages/design/identity/records'

/** In characters, but for the number of colors. */
export const BRAND_LIMITS = {
  brandName: 80,
  line: 160,
  input: 4000,
  family: 40,
  colorName: 30,
  colors: 8,
  tone: 6,
  constraints: 8,
} as const

export const BRAND_ROLES = ['Primary', 'Accent', 'Text', 'Surface', 'Success', 'Warning'] as const
const NEEDED_ROLES = ['Primary', 'Text', 'Surface']

/** By their relative luminance. */
export const DARK = 0.2
export const LIGHT = 0.7
/** Nothing that is to be seen on white is drawn in it. */
export const NEAR_WHITE = 0.8

/** "#2fa", "2FA" and "#22ffaa" are "#22FFAA". */
export function hexOf(value: unknown): string | null {
  const digits = typeof value === 'string' ? /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(value.trim())?.[1] : null
  if (!digits) return null
  return `#${(digits.length === 3 ? digits.replace(/./g, '$&$&') : digits).toUpperCase()}`
}

export type Rgb = [red: number, green: number, blue: number]

/** Each from 0 to 255. */
export const rgbOf = (hex: string): Rgb =>
  [1, 3, 5].map(at => Number.parseInt(hex.slice(at, at + 2), 16)) as Rgb

const channels = (hex: string) => rgbOf(hex).map(part => part / 255)

/** As WCAG 2 measures it: black is 0, white is 1. */
export function luminance(hex: string): number {
  const [red = 0, green = 0, blue = 0] = channels(hex).map(part =>
    part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4,
  )
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

function saturation(hex: string): number {
  const parts = channels(hex)
  const most = Math.max(...parts)
  return most === 0 ? 0 : (most - Math.min(...parts)) / most
}

const sameRole = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()

export const hasRole = (colors: readonly Pick<BrandColor, 'role'>[], role: string): boolean =>
  colors.some(color => sameRole(color.role, role))

/** What the user left open: the darkest is for text, the lightest for surfaces, the strongest is the brand's own. */
export function withRoles(colors: readonly BrandColor[]): BrandColor[] {
  const all = colors
    .filter(({ hex }) => /^#[\da-f]{6}$/i.test(hex))
    .map(color => ({ ...color, role: color.role.trim() }))
  const give = (role: string, measure: (hex: string) => number, fits: (hex: string) => boolean) => {
    if (hasRole(all, role)) return
    const free = all.filter(color => !color.role && fits(color.hex))
    const [best, ...others] = free
    if (!best) return
    others.reduce((first, next) => (measure(next.hex) > measure(first.hex) ? next : first), best).role = role
  }
  give(
    'Text',
    hex => -luminance(hex),
    hex => luminance(hex) < DARK,
  )
  give('Surface', luminance, hex => luminance(hex) > LIGHT)
  give('Primary', saturation, () => true)
  return all
}

export type BrandGap = 'logo' | 'colors' | 'fonts'

type Given = Pick<BrandKit, 'colors' | 'headingFont' | 'bodyFont' | 'notes'> & {
  logo: unknown
  logoDark: unknown
}

export function brandGaps({
  logo,
  colors,
  headingFont,
  bodyFont,
}: Omit<Given, 'logoDark' | 'notes'>): BrandGap[] {
  const roles = withRoles(colors)
  const isMissing: Record<BrandGap, boolean> = {
    logo: !logo,
    colors: !NEEDED_ROLES.every(role => hasRole(roles, role)),
    fonts: !headingFont || !bodyFont,
  }
  return (Object.keys(isMissing) as BrandGap[]).filter(gap => isMissing[gap])
}

export const kitIsEmpty = ({ logo, logoDark, colors, headingFont, bodyFont, notes }: Given): boolean =>
  !logo && !logoDark && !colors.length && !headingFont && !bodyFont && !notes.trim()

/** What a run has to do for such a kit. */
export function identityTask(kit: Given | null, hasFeedback: boolean): IdentityTask {
  if (!kit?.logo) return 'directions'
  return brandGaps(kit).length || hasFeedback ? 'complete' : 'as_is'
}
