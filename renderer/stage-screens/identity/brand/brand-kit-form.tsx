/** What the user has of a brand already: it is kept, and only the rest is generated. */
import { Plus, X } from 'lucide-react'
import { BRAND_LIMITS, BRAND_ROLES } from '../../../../main/core/bridge/brand'
import type { BrandColor } from '../../../../main/stages/design/identity/records'
import { Button, Field, Input, Select, Textarea } from '../../../ui/kit'
import type { LoadedStage03 } from '../use-stage03'
import styles from './brand.module.css'
import { ColorPicker } from './color-picker'
import { FontField } from './font-field'
import { fullHex, type KitDraft, kitOutcome } from './kit'
import { LogoField } from './logo-field'

/**
 * Edits a brand kit without keeping any state of its own: each field reports its change, `set`
 * merges it into the draft, and the caller gets the whole new draft. Colors are held just as
 * typed, and `fullHex` decides which of them are complete. They can be added one by one or taken
 * from the picked logo, up to a common limit. The sentence at the end is worked out from the same
 * draft, so it follows each change.
 */
const SHOWN_LOGO_COLORS = 4
/**
 * A color input can’t be empty, so the picker shows this while a row has no complete hex. It isn’t
 * written to the draft.
 */
const BLACK = '#000000'

interface BrandKitFormProps {
  handle: Pick<LoadedStage03, 'pickLogo'>
  draft: KitDraft
  onDraft: (draft: KitDraft) => void
  /** The name of the agent that generates what is missing. */
  engine: string
}

export function BrandKitForm({ handle, draft, onDraft, engine }: BrandKitFormProps) {
  // Builds on the draft of the present render. Two calls in one event would both start from it and
  // the second would undo the first, so fields that change together belong in one call.
  const set = (change: Partial<KitDraft>) => onDraft({ ...draft, ...change })
  return (
    <div className={styles.form}>
      <LogoField
        handle={handle}
        label="Logo"
        hint="SVG, or PNG/JPEG on a plain background"
        value={draft.logo}
        onChange={logo => set({ logo })}
      />
      <LogoField
        handle={handle}
        dark
        label="Logo for dark backgrounds"
        hint="Optional — else a white version is made from the logo"
        value={draft.logoDark}
        onChange={logoDark => set({ logoDark })}
      />
      <Colors
        colors={draft.colors}
        onColors={colors => set({ colors })}
        logoColors={draft.logo?.logo.colors ?? []}
      />
      <FontField
        label="Heading font"
        fallbackWeight={700}
        value={draft.headingFont}
        onChange={headingFont => set({ headingFont })}
      />
      <FontField
        label="Body font"
        fallbackWeight={400}
        value={draft.bodyFont}
        onChange={bodyFont => set({ bodyFont })}
      />
      <Field label="Notes">
        <Textarea
          rows={3}
          maxLength={BRAND_LIMITS.input}
          placeholder="Guidelines, do’s and don’ts, the feel you want…"
          value={draft.notes}
          onChange={event => set({ notes: event.target.value })}
        />
      </Field>
      <p role="status" className={styles.outcome}>
        {kitOutcome(draft, engine)}
      </p>
    </div>
  )
}

interface ColorsProps {
  colors: readonly BrandColor[]
  /**
   * Takes the complete new list, not a single color.
   */
  onColors: (colors: BrandColor[]) => void
  /** The colors of the picked logo, which are offered as long as the list lacks them. */
  logoColors: readonly string[]
}

/**
 * The list belongs to the draft and is never changed in place: `with` and `toSpliced` return
 * copies, which go to `onColors`.
 */
function Colors({ colors, onColors, logoColors }: ColorsProps) {
  // Compared in their full form, so a typed '0f7287' counts as the logo’s '#0F7287'.
  const listedColors = new Set(colors.map(({ hex }) => fullHex(hex)))
  // If the logo has '#0F7287' and '#FFFFFF' and the first is listed already, only '#FFFFFF' is
  // still offered.
  const offeredColors = logoColors.filter(hex => !listedColors.has(fullHex(hex)))
  // Rows that are still empty count too, as they take up a place in the list.
  const hasRoom = colors.length < BRAND_LIMITS.colors
  const add = (hexes: readonly string[]) => {
    const addedColors = hexes.map(hex => ({ name: '', role: '', hex }))
    // Cuts off what exceeds the limit: with two places left and five logo colors, the first two
    // are added. The rows that were there come first and so are kept.
    onColors([...colors, ...addedColors].slice(0, BRAND_LIMITS.colors))
  }

  return (
    <fieldset className={styles.group}>
      <legend className={styles.legend}>Colors</legend>
      {colors.map((color, index) => (
        <ColorRow
          // biome-ignore lint/suspicious/noArrayIndexKey: a color is its place
          key={index}
          color={color}
          number={index + 1}
          onChange={change => onColors(colors.with(index, { ...color, ...change }))}
          onRemove={() => onColors(colors.toSpliced(index, 1))}
        />
      ))}
      {hasRoom && (
        <Button variant="link" icon={Plus} onClick={() => add([''])}>
          Add color
        </Button>
      )}
      {hasRoom && offeredColors.length > 0 && (
        <Button variant="link" onClick={() => add(offeredColors)}>
          <span className={styles.dots}>
            {offeredColors.slice(0, SHOWN_LOGO_COLORS).map(hex => (
              <span key={hex} style={{ background: hex }} className={styles.dot} />
            ))}
          </span>
          Use the logo’s colors
        </Button>
      )}
    </fieldset>
  )
}

interface ColorRowProps {
  color: BrandColor
  /**
   * The place in the list, counted from 1. It tells the rows apart in the labels for screen
   * readers.
   */
  number: number
  /**
   * Gets only the changed field; the list merges it into the color, so a new hex leaves the role
   * alone.
   */
  onChange: (change: Partial<BrandColor>) => void
  onRemove: () => void
}

function ColorRow({ color: { hex, role }, number, onChange, onRemove }: ColorRowProps) {
  // Null while the hex is incomplete. '#0F72' thus shows black in the picker and marks the text
  // field as invalid, while an empty field isn’t marked.
  const validHex = fullHex(hex)
  return (
    <div className={styles.color}>
      <ColorPicker
        value={validHex ?? BLACK}
        aria-label={`Color ${number}`}
        onPick={picked => onChange({ hex: picked })}
      />
      <Input
        mono
        maxLength={7}
        spellCheck={false}
        placeholder="#"
        invalid={hex !== '' && !validHex}
        aria-label={`Hex of color ${number}`}
        className={styles.hex}
        value={hex}
        onChange={event => onChange({ hex: event.target.value.trim() })}
      />
      <Select
        aria-label={`Role of color ${number}`}
        className={styles.role}
        value={role}
        onChange={event => onChange({ role: event.target.value })}
      >
        <option value="">Role: auto</option>
        {rolesWith(role).map(name => (
          <option key={name} value={name}>
            {name}
          </option>
        ))}
      </Select>
      <Button size="sm" variant="ghost" icon={X} aria-label="Remove color" onClick={onRemove} />
    </div>
  )
}

/** The roles to choose from. The color’s present role is among them, even if it is none of the usual ones. */
function rolesWith(current: string): readonly string[] {
  // The wider type lets `includes` be asked about any string, whatever exact names the constant is
  // typed with.
  const roles: readonly string[] = BRAND_ROLES
  // A role outside the usual ones is put last; without an option of its own the select couldn’t
  // show it. The empty role isn’t added, as “Role: auto” already stands for it.
  return current === '' || roles.includes(current) ? roles : [...roles, current]
}
