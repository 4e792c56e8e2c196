/** What the dialogs of more than one environment’s setup have: rows with a switch, warnings, and paths as people type them. */
import { type ReactNode, useId } from 'react'
import { Switch } from '../../../ui/kit'
import styles from './fields.module.css'

interface SwitchRowProps {
  label: string
  note: string
  checked: boolean
  onChange: (checked: boolean) => void
}

export function SwitchRow({ label, note, checked, onChange }: SwitchRowProps) {
  const id = useId()
  return (
    <div className={styles.switch}>
      <div>
        <span className={styles.switchName}>{label}</span>
        <p id={id} className={styles.note}>
          {note}
        </p>
      </div>
      <Switch label={label} aria-describedby={id} checked={checked} onChange={onChange} />
    </div>
  )
}

export const Warning = ({ children }: { children: ReactNode }) => (
  <span data-tone="warning" className={styles.warning}>
    {children}
  </span>
)

/** The paths in a field that takes several, with spaces, commas or new lines between them. */
export const pathsOf = (text: string): string[] => text.split(/[\s,]+/).filter(Boolean)
