/** Rows of two values that belong together, such as a port inside and one outside. */
import { Plus, Trash2 } from 'lucide-react'
import { Fragment, type ReactNode, useState } from 'react'
import { Button, Input } from '../../../ui/kit'
import { FieldGroup } from './field-group'
import styles from './fields.module.css'

interface Side<Key extends string> {
  key: Key
  head: string
  /** With the row's place behind it. */
  id: string
  name: string
  /** For the first row, then for every other. */
  placeholders: readonly [string, string?]
}

interface PairsFieldProps<Key extends string> {
  label: string
  /** What a row is. */
  item: string
  sides: readonly [Side<Key>, Side<Key>]
  between?: string
  max: number
  value: readonly Record<Key, string>[]
  onChange: (rows: Record<Key, string>[]) => void
  /** The row that "Add" makes. */
  blank: Record<Key, string>
  /** What is kept of a text that is typed. */
  clean?: (text: string) => string
  numeric?: boolean
  disabled?: boolean
  hint: ReactNode
}

export function PairsField<Key extends string>(props: PairsFieldProps<Key>) {
  const { label, item, sides, between, max: most, value, onChange, blank, disabled, hint } = props
  const { clean = text => text, numeric = false } = props
  const [added, setAdded] = useState<number | null>(null)
  const [first] = sides
  return (
    <FieldGroup
      label={label}
      htmlFor={value.length ? `${first.id}-0` : undefined}
      note={hint}
      disabled={disabled}
    >
      {value.length > 0 && (
        <div className={styles.pairs}>
          {sides.map(({ head }) => (
            <span key={head} className={styles.head}>
              {head}
            </span>
          ))}
          {value.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a row is its place
            <Fragment key={index}>
              {sides.map(({ key, id, name, placeholders }, side) => (
                <Fragment key={key}>
                  {side > 0 && (
                    <span aria-hidden className={styles.between}>
                      {between}
                    </span>
                  )}
                  <Input
                    id={`${id}-${index}`}
                    aria-label={`${name} ${index + 1}`}
                    mono
                    autoFocus={side === 0 && index === added}
                    inputMode={numeric ? 'numeric' : undefined}
                    autoComplete="off"
                    spellCheck={false}
                    placeholder={placeholders[index ? 1 : 0] ?? placeholders[0]}
                    value={row[key]}
                    onChange={event =>
                      onChange(value.with(index, { ...row, [key]: clean(event.target.value) }))
                    }
                  />
                </Fragment>
              ))}
              <Button
                variant="ghost"
                icon={Trash2}
                aria-label={`Remove ${item} ${index + 1}`}
                title={`Remove ${item} ${index + 1}`}
                onClick={() => onChange(value.toSpliced(index, 1))}
              />
            </Fragment>
          ))}
        </div>
      )}
      <Button
        size="sm"
        icon={Plus}
        className={styles.add}
        disabled={value.length >= most}
        onClick={() => {
          setAdded(value.length)
          onChange([...value, blank])
        }}
      >
        Add {item}
      </Button>
    </FieldGroup>
  )
}
