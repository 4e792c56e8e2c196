/** A typeface by the name that it has among the public web fonts, and its weight. */
import { useId } from 'react'
import { BRAND_LIMITS } from '../../../../main/core/bridge/brand'
import type { BrandFont } from '../../../../main/stages/design/identity/records'
import { Field, Input } from '../../../ui/kit'
import styles from './brand.module.css'
import { WeightSelect } from './weight-select'

interface FontFieldProps {
  label: string
  value: BrandFont | null
  fallbackWeight: number
  onChange: (value: BrandFont | null) => void
}

export function FontField({ label, value, fallbackWeight, onChange }: FontFieldProps) {
  const id = useId()
  const weight = value?.weight ?? fallbackWeight
  const type = (typed: string) => {
    const family = typed.replace(/[^A-Za-z0-9 ]/g, '')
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
        onChange={event => type(event.target.value)}
      />
    </Field>
  )
}
