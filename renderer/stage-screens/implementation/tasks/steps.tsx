/** The steps into which the agent has divided its task. */
import { Check, CircleDashed, LoaderCircle } from 'lucide-react'
import type { StepChip } from '../../../../main/stages/build/phases/records'
import { cx, Icon, type KitIcon } from '../../../ui/kit'
import styles from './tasks.module.css'

const ICON: Record<StepChip['status'], KitIcon> = { done: Check, active: LoaderCircle, pending: CircleDashed }

/**
 * An `active` step spins only while `live`. Otherwise it gets the circle of a pending step, so
 * that interrupted work doesn’t seem to go on; its `data-status` stays `active`.
 */
export function Steps({ steps, live }: { steps: readonly StepChip[]; live: boolean }) {
  // CurrentFix passes its steps unchecked, so an empty list has to be handled here.
  if (!steps.length) return null
  return (
    <ul aria-label="Steps" className={styles.steps}>
      {steps.map(({ key, label, status }) => (
        <li key={key} title={label} data-status={status} className={styles.step}>
          <Icon
            icon={status === 'active' && !live ? CircleDashed : ICON[status]}
            size={12}
            className={cx(status === 'active' && live && styles.spin)}
          />
          <span className={styles.stepLabel}>{label}</span>
        </li>
      ))}
    </ul>
  )
}
