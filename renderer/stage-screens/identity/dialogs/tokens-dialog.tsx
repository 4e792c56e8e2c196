/** The colors, typefaces and measures of a direction, to be changed by hand. */
import { type ReactNode, useState } from 'react'
import { BRAND_LIMITS } from '../../../../main/core/bridge/brand'
import type { Failure } from '../../../../main/core/result'
import type {
  BrandColor,
  DesignTokens,
  ShownDirection,
} from '../../../../main/stages/design/identity/records'
import { Input } from '../../../ui/kit'
import { ActionDialog } from '../../common'
import { ColorPicker } from '../brand/color-picker'
import { WeightSelect } from '../brand/weight-select'
import styles from './dialogs.module.css'
import {
  areSameTokens,
  areValidTokens,
  isHex,
  normalizeHex,
  pixelsOf,
  trimmedTokens,
  withNewHex,
} from './tokens'

/** For the spacing grid and the corner radius. */
const MOST_PIXELS = 32

interface TokensDialogProps {
  /**
   * May change while the dialog is open, since it is looked up anew in the stage's state. The
   * draft below doesn't follow such a change.
   */
  direction: ShownDirection
  /** Answers why the tokens were refused, or null. */
  onSave: (tokens: DesignTokens) => Promise<Failure | null>
  onClose: () => void
}

export function TokensDialog({ direction, onSave, onClose }: TokensDialogProps) {
  // `ink` is the picker's last resort, for a color that has no counterpart among the initial ones.
  const { id, ink } = direction
  /** The tokens as they were when the dialog opened. */
  const [initialTokens] = useState(direction.tokens)
  // The draft holds texts just as they are typed, even half a hex. They are trimmed and normalized
  // only on the way to `onSave`.
  const [tokens, setTokens] = useState(initialTokens)
  // The merge is shallow: a change to one color has to bring the whole `colors` list, which is why
  // the rows use `with(index, …)`. No color is added or removed here, so an index means the same
  // color in the draft and in `initialTokens`.
  const set = (change: Partial<DesignTokens>) => setTokens({ ...tokens, ...change })
  // Two comparisons with different bases: saving is off while the draft equals what the direction
  // has now, whereas `unsaved` asks whether it differs from what the dialog opened with. Saving
  // also needs a name and a full hex for every color, and both fonts filled in.
  return (
    <ActionDialog
      title={`Edit tokens · Direction ${id}`}
      subtitle="The logo files and styleguide.md follow these values. Approving saves them."
      width={600}
      labels={['Save tokens', 'Saving…']}
      disabled={!areValidTokens(tokens) || areSameTokens(tokens, direction.tokens)}
      unsaved={!areSameTokens(tokens, initialTokens)}
      run={() => onSave(trimmedTokens(tokens))}
      onClose={onClose}
    >
      <Section label="Color">
        {tokens.colors.map((color, index) => (
          <ColorRow
            // biome-ignore lint/suspicious/noArrayIndexKey: a color is its place
            key={index}
            color={color}
            fallback={initialTokens.colors[index]?.hex ?? ink}
            onChange={change => set({ colors: tokens.colors.with(index, { ...color, ...change }) })}
          />
        ))}
      </Section>
      <Section label="Typography" hint="Google Fonts family names.">
        <TypefaceRow
          label="Heading"
          font={tokens.headingFont}
          weight={tokens.headingWeight}
          onFont={headingFont => set({ headingFont })}
          onWeight={headingWeight => set({ headingWeight })}
        />
        <TypefaceRow
          label="Body"
          font={tokens.bodyFont}
          weight={tokens.bodyWeight}
          onFont={bodyFont => set({ bodyFont })}
          onWeight={bodyWeight => set({ bodyWeight })}
        />
      </Section>
      <div className={styles.beside}>
        <Section label="Spacing grid">
          <Px label="Spacing grid" value={tokens.spacing} onChange={spacing => set({ spacing })} />
        </Section>
        <Section label="Corner radius">
          <Px label="Corner radius" value={tokens.radius} onChange={radius => set({ radius })} />
        </Section>
      </div>
    </ActionDialog>
  )
}

/**
 * The legend names the group for assistive technology, and the hint is read as part of it.
 */
const Section = ({ label, hint, children }: { label: string; hint?: string; children: ReactNode }) => (
  <fieldset className={styles.section}>
    <legend className={styles.legend}>
      {label}
      {hint && <span className={styles.hint}> {hint}</span>}
    </legend>
    <div className={styles.rows}>{children}</div>
  </fieldset>
)

interface ColorRowProps {
  /**
   * Its hex may be unfinished, such as "#AAB", so it is checked before the picker gets it.
   */
  color: BrandColor
  /** What the picker shows while the typed hex is no color. */
  fallback: string
  /**
   * Takes only the fields that change; the dialog lays them over the color. A new hex may bring a
   * new name too: a color called "#AABBCC" after its hex is renamed along with it, while one
   * called "Coral" keeps its name.
   */
  onChange: (change: Partial<BrandColor>) => void
}

/**
 * Typing stores the raw text, and leaving the field normalizes it. While "abc" is typed, the
 * picker shows the fallback and saving is off, yet the field isn't marked invalid, because the
 * mark judges the normalized form. On blur it becomes "#AABBCC", and the picker follows. A text
 * such as "xyz" becomes "#XYZ" and stays marked.
 */
const ColorRow = ({ color, color: { name, role, hex }, fallback, onChange }: ColorRowProps) => (
  <div className={styles.row}>
    <ColorPicker
      value={isHex(hex) ? hex : fallback}
      title="Pick a color"
      aria-label={`${name} color`}
      onPick={picked => onChange(withNewHex(color, picked))}
    />
    <Input
      aria-label="Name"
      placeholder="Name"
      maxLength={BRAND_LIMITS.colorName}
      className={styles.wide}
      value={name}
      onChange={event => onChange({ name: event.target.value })}
    />
    <Input
      aria-label="Role"
      placeholder="Role"
      maxLength={BRAND_LIMITS.colorName}
      className={styles.wide}
      value={role}
      onChange={event => onChange({ role: event.target.value })}
    />
    <Input
      mono
      aria-label="Hex"
      maxLength={7}
      spellCheck={false}
      invalid={!isHex(normalizeHex(hex))}
      className={styles.narrow}
      value={hex}
      onChange={event => onChange(withNewHex(color, event.target.value))}
      onBlur={() => onChange(withNewHex(color, normalizeHex(hex)))}
    />
  </div>
)

interface FaceProps {
  label: string
  /**
   * A blank name keeps the tokens from being saved. Spaces around it are allowed while typing and
   * are cut when saving.
   */
  font: string
  /**
   * Need not be one of the usual weights: 450 would be offered as an extra option before them.
   */
  weight: number
  onFont: (font: string) => void
  onWeight: (weight: number) => void
}

/**
 * The label is visible only in the placeholder of an empty font field, so it goes into the
 * accessible names: "Heading" gives "Heading font" and "Heading weight".
 */
const TypefaceRow = ({ label, font, weight, onFont, onWeight }: FaceProps) => (
  <div className={styles.row}>
    <Input
      aria-label={`${label} font`}
      placeholder={`${label} font`}
      maxLength={BRAND_LIMITS.family}
      className={styles.wide}
      value={font}
      onChange={event => onFont(event.target.value)}
    />
    <WeightSelect
      aria-label={`${label} weight`}
      className={styles.narrow}
      value={weight}
      onWeight={onWeight}
    />
  </div>
)

interface PxProps {
  label: string
  value: number
  /**
   * Always gets a whole number from 0 to `MOST_PIXELS`. `min` and `max` don't stop anyone from
   * typing beyond them, so each input is clamped: "40" gives 32, "-3" gives 0, "7.6" gives 8 and
   * an emptied field gives 0.
   */
  onChange: (value: number) => void
}

/** A field for a number of pixels. */
const Px = ({ label, value, onChange }: PxProps) => (
  <Input
    type="number"
    min={0}
    max={MOST_PIXELS}
    aria-label={label}
    trailing="px"
    value={value}
    onChange={event => onChange(pixelsOf(event.target.value, MOST_PIXELS))}
  />
)
