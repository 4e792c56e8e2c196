/** Rows of two values that belong together, such as a port inside and one outside. */
import { Plus, Trash2 } from 'lucide-react'
import { Fragment, type ReactNode, useState } from 'react'
import { Button, Input } from '../../../ui/kit'
import { FieldGroup } from './field-group'
import styles from './fields.module.css'

/** One of the two columns. */
interface Side<Key extends string> {
  /** The field of a row that stands in this column. */
  key: Key
  head: string
  /** The ids of its inputs begin with it, as "port-host" of "port-host-0". */
  id: string
  /** Names its inputs for assistive technology, together with the row's number. */
  name: string
  /** The placeholder of the first row, and that of every other if it differs. */
  placeholders: readonly [string, string?]
}

interface PairsFieldProps<Key extends string> {
  label: string
  /** What one row is called, as in "Add port". */
  item: string
  sides: readonly [Side<Key>, Side<Key>]
  /** A sign between the two values, as "→". */
  between?: string
  max: number
  value: readonly Record<Key, string>[]
  onChange: (rows: Record<Key, string>[]) => void
  /** The row that "Add" makes. */
  blank: Record<Key, string>
  /** Takes out of a typed text what can't belong there. */
  clean?: (text: string) => string
  numeric?: boolean
  disabled?: boolean
  hint: ReactNode
}

export function PairsField<Key extends string>(props: PairsFieldProps<Key>) {
  const { label, item, sides, between, max, value, onChange, blank, disabled, hint } = props
  const { clean = text => text, numeric = false } = props
  /** The index of the row that was added last: its first input takes the focus. */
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
        disabled={value.length >= max}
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
