// What a brand consists of, and what a user's brand kit lacks. The form says that before a run, and the run decides by it.

import type { BrandColor, BrandKit, IdentityTask } from '../../stages/design/identity/records'

export const BRAND_LIMITS = {
  // In characters.
  brandName: 80,
  line: 160,
  input: 4000,
  family: 40,
  colorName: 30,
  // How many there may be.
  colors: 8,
  tone: 6,
  constraints: 8,
} as const

export const BRAND_ROLES = ['Primary', 'Accent', 'Text', 'Surface', 'Success', 'Warning'] as const
const NEEDED_ROLES = ['Primary', 'Text', 'Surface']

// Luminances, as `luminance` gives them: a color below `DARK` is dark, and one above `LIGHT` is light.
export const DARK = 0.2
export const LIGHT = 0.7
/** A color above this luminance can't be seen on white. */
export const NEAR_WHITE = 0.8

/** A color in its full form: "#2fa", "2FA" and "#22ffaa" are "#22FFAA". Null: the value is no color. */
export function hexOf(value: unknown): string | null {
  const digits = typeof value === 'string' ? /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(value.trim())?.[1] : null
  if (!digits) return null
  const sixDigits = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return `#${sixDigits.toUpperCase()}`
}

export type Rgb = [red: number, green: number, blue: number]

/** Each part is a number from 0 to 255. */
export const rgbOf = (hex: string): Rgb =>
  [1, 3, 5].map(start => Number.parseInt(hex.slice(start, start + 2), 16)) as Rgb

/** Red, green and blue, each from 0 to 1. */
const fractionsOf = (hex: string) => rgbOf(hex).map(part => part / 255)

/** How bright a color is, as WCAG 2 measures it: black is 0, white is 1. */
export function luminance(hex: string): number {
  const [red = 0, green = 0, blue = 0] = fractionsOf(hex).map(part =>
    part <= 0.03928 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4,
  )
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** From 0 for a gray to 1 for a pure color. */
function saturation(hex: string): number {
  const parts = fractionsOf(hex)
  const strongest = Math.max(...parts)
  return strongest === 0 ? 0 : (strongest - Math.min(...parts)) / strongest
}

const isSameRole = (one: string, other: string) => one.trim().toLowerCase() === other.trim().toLowerCase()

export const hasRole = (colors: readonly Pick<BrandColor, 'role'>[], role: string): boolean =>
  colors.some(color => isSameRole(color.role, role))

/**
 * The valid colors, with the main roles given to colors without one where the user has left them open: the darkest is for
 * text, the lightest for surfaces, and the strongest is the brand's own.
 */
export function withRoles(colors: readonly BrandColor[]): BrandColor[] {
  const result = colors
    .filter(({ hex }) => /^#[\da-f]{6}$/i.test(hex))
    .map(color => ({ ...color, role: color.role.trim() }))

  /** Gives the role to the fitting color that measures most, unless a color has it already. */
  function giveRole(role: string, measure: (hex: string) => number, fits: (hex: string) => boolean): void {
    if (hasRole(result, role)) return
    const [first, ...others] = result.filter(color => !color.role && fits(color.hex))
    if (!first) return
    let best = first
    for (const color of others) {
      if (measure(color.hex) > measure(best.hex)) best = color
    }
    best.role = role
  }

  const darkness = (hex: string) => -luminance(hex)
  giveRole('Text', darkness, hex => luminance(hex) < DARK)
  giveRole('Surface', luminance, hex => luminance(hex) > LIGHT)
  giveRole('Primary', saturation, () => true)
  return result
}

export type BrandGap = 'logo' | 'colors' | 'fonts'

/** What counts of a brand kit here. Of the logos, only whether there are any. */
type KitParts = Pick<BrandKit, 'colors' | 'headingFont' | 'bodyFont' | 'notes'> & {
  logo: unknown
  logoDark: unknown
}

export function brandGaps({
  logo,
  colors,
  headingFont,
  bodyFont,
}: Omit<KitParts, 'logoDark' | 'notes'>): BrandGap[] {
  const roles = withRoles(colors)
  const isMissing: Record<BrandGap, boolean> = {
    logo: !logo,
    colors: !NEEDED_ROLES.every(role => hasRole(roles, role)),
    fonts: !headingFont || !bodyFont,
  }
  return (Object.keys(isMissing) as BrandGap[]).filter(gap => isMissing[gap])
}

export function kitIsEmpty({ logo, logoDark, colors, headingFont, bodyFont, notes }: KitParts): boolean {
  const hasLogo = Boolean(logo || logoDark)
  const hasFont = Boolean(headingFont || bodyFont)
  return !hasLogo && !hasFont && !colors.length && !notes.trim()
}

/** What a run has to do: propose directions for a new brand, complete the user's own kit, or take it as it is. */
export function identityTask(kit: KitParts | null, { hasFeedback }: { hasFeedback: boolean }): IdentityTask {
  if (!kit?.logo) return 'directions'
  return brandGaps(kit).length || hasFeedback ? 'complete' : 'as_is'
}
