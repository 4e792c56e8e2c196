/** Asks for a typeface, by its name at Google Fonts, and for its weight. */
import { useId } from 'react'
import { BRAND_LIMITS } from '../../../../main/core/bridge/brand'
import type { BrandFont } from '../../../../main/stages/design/identity/records'
import { Field, Input } from '../../../ui/kit'
import styles from './brand.module.css'
import { WeightSelect } from './weight-select'

/**
 * Edits a typeface and its weight as one value that the caller holds, where null means that none
 * was chosen. Both controls report through `onChange`, and the weight can be changed only while
 * there is a typeface.
 */
interface FontFieldProps {
  label: string
  value: BrandFont | null
  /** The weight of a typeface that was only just typed. */
  fallbackWeight: number
  onChange: (value: BrandFont | null) => void
}

export function FontField({ label, value, fallbackWeight, onChange }: FontFieldProps) {
  const id = useId()
  // Without a typeface the fallback is shown, and the first typed character takes it along: 700
  // for a heading font.
  const weight = value?.weight ?? fallbackWeight
  const changeFamily = (typed: string) => {
    // 'Open-Sans!' becomes 'OpenSans'. Spaces stay, also at the end, since otherwise a name of two
    // words couldn’t be typed.
    const family = typed.replace(/[^A-Za-z0-9 ]/g, '')
    // Clearing the name drops the weight with it, so the next name starts from the fallback again.
    onChange(family ? { family, weight } : null)
  }
  return (
    <Field
      label={label}
      action={
        <WeightSelect
          id={id}
          aria-label={`${label} weight`}
          disabled={!value}
          className={styles.weight}
          value={weight}
          onWeight={picked => value && onChange({ ...value, weight: picked })}
        />
      }
    >
      <Input
        maxLength={BRAND_LIMITS.family}
        placeholder="Google Fonts family (blank: suggested)"
        value={value?.family ?? ''}
        onChange={event => changeFamily(event.target.value)}
      />
    </Field>
  )
}
