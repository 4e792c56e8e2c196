/** Two options side by side, of which one is chosen. */
import { useId } from 'react'
import { RadioCard } from '../../ui/kit'
import styles from './import.module.css'

/**
 * The option type T is inferred from what the caller passes, so `onChange` can only report one of
 * the values that `options` offers.
 */
interface ChoiceOfTwoProps<T extends string> {
  label: string
  options: { value: T; title: string; description: string }[]
  value: T
  onChange: (value: T) => void
  disabled?: boolean
}

export function ChoiceOfTwo<T extends string>({
  label,
  options,
  value,
  onChange,
  disabled,
}: ChoiceOfTwoProps<T>) {
  // One id does two jobs. It ties the label to the group for screen readers, and it is the `name`
  // that both cards share. As `useId` gives each rendered group its own, two groups in one dialog
  // don't get mixed up.
  const id = useId()
  return (
    <div role="radiogroup" aria-labelledby={id} className={styles.choice}>
      <span id={id} className={styles.label}>
        {label}
      </span>
      <div className={styles.two}>
        {options.map(option => (
          <RadioCard
            key={option.value}
            name={id}
            title={option.title}
            description={option.description}
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
          />
        ))}
      </div>
    </div>
  )
}
