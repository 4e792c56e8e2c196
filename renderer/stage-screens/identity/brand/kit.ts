/** What the user has of a brand, while they put it together: what a run gets of it, and what that run will do. */
import { type BrandGap, brandGaps, identityTask, kitIsEmpty } from '../../../../main/core/bridge/brand'
import type {
  BrandFont,
  BrandKit,
  IdentityTask,
  KitInput,
  LogoInput,
  PickedLogo,
} from '../../../../main/stages/design/identity/records'

export interface LogoEntry {
  /** Stands for a file that the user has just picked. Null: the stage has this logo already. */
  token: string | null
  logo: PickedLogo
}

export interface KitDraft extends Omit<BrandKit, 'logo' | 'logoDark'> {
  logo: LogoEntry | null
  logoDark: LogoEntry | null
}

/** "0f7287" gives "#0F7287". Null unless all six digits were typed. */
export const fullHex = (typed: string): string | null => {
  const digits = /^#?([\da-f]{6})$/i.exec(typed)?.[1]
  return digits ? `#${digits.toUpperCase()}` : null
}

const entryOf = (logo: PickedLogo | null | undefined): LogoEntry | null =>
  logo ? { token: null, logo } : null

export const kitDraftOf = (kit: BrandKit | null): KitDraft => ({
  logo: entryOf(kit?.logo),
  logoDark: entryOf(kit?.logoDark),
  colors: kit?.colors ?? [],
  headingFont: kit?.headingFont ?? null,
  bodyFont: kit?.bodyFont ?? null,
  notes: kit?.notes ?? '',
})

const logoInput = (entry: LogoEntry | null): LogoInput =>
  entry && (entry.token ? { token: entry.token } : { keep: true })

function fontInput(font: BrandFont | null): BrandFont | null {
  const family = font?.family.trim()
  return font && family ? { family, weight: font.weight } : null
}

/** What a run gets of the kit. Null when there is nothing in it. */
export function kitInputOf(draft: KitDraft): KitInput | null {
  const input: KitInput = {
    logo: logoInput(draft.logo),
    logoDark: logoInput(draft.logoDark),
    colors: draft.colors.flatMap(color => {
      const hex = fullHex(color.hex)
      return hex ? [{ ...color, hex }] : []
    }),
    headingFont: fontInput(draft.headingFont),
    bodyFont: fontInput(draft.bodyFont),
    notes: draft.notes.trim(),
  }
  return kitIsEmpty(input) ? null : input
}

/** What a run without feedback would do with this kit. */
export const draftTask = (draft: KitDraft): IdentityTask =>
  identityTask(kitInputOf(draft), { hasFeedback: false })

export const kitChanged = (draft: KitDraft, kit: BrandKit | null) =>
  JSON.stringify(kitInputOf(draft)) !== JSON.stringify(kitInputOf(kitDraftOf(kit)))

const gapsText = (gaps: readonly BrandGap[]) => gaps.join(' and ')

/** A sentence on what the next run will make of the kit. */
export function kitOutcome(draft: KitDraft, engine: string): string {
  const input = kitInputOf(draft)
  if (!input) return `Nothing here yet: ${engine} designs the whole identity.`
  const gaps = brandGaps(input)
  if (!gaps.length) return 'Complete: Plovin uses your kit as it is, nothing is generated.'

  /** "colors and fonts" */
  const gapsBesideLogo = gapsText(gaps.filter(gap => gap !== 'logo'))
  if (!gaps.includes('logo')) {
    return `${engine} fills in the ${gapsBesideLogo}; what you gave stays as it is.`
  }
  const fillingIn = gapsBesideLogo && ` and fills in the ${gapsBesideLogo}`
  return `No logo: ${engine} designs three logo directions${fillingIn} around what you gave.`
}
