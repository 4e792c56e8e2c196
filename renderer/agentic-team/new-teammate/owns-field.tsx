/** Lets the user choose which stages a teammate owns. */
import { useId } from 'react'
import { STAGE_KINDS } from '../../../common/stage-kinds'
import type { StagesOwned } from '../../../main/team/records'
import { pad2, usualStage } from '../../ui/format'
import { Checkbox } from '../../ui/kit'
import styles from './new-teammate.module.css'

/**
 * Stages are numbered from 1, not by their index: three kinds would give 1, 2, 3.
 */
const STAGES = STAGE_KINDS.map((_, index) => index + 1)

/**
 * Returns a new array and leaves `owned` alone, as it is form state. Stage 2 added to [1, 4] gives
 * [1, 2, 4]; taken out again, [1, 4].
 */
function withStage(owned: readonly number[], stage: number, isOwned: boolean): number[] {
  // Without the compare function, numbers are sorted as text, and 10 would come before 2.
  if (isOwned) return [...owned, stage].sort((a, b) => a - b)
  return owned.filter(each => each !== stage)
}

interface OwnsFieldProps {
  owns: StagesOwned
  onChange: (owns: StagesOwned) => void
}

/**
 * Ticking "All stages" drops the single choices; unticking it begins with an empty list, not with
 * every stage ticked. Ticking each stage by hand gives a list of numbers, which isn't turned into
 * 'all'.
 */
export function OwnsField({ owns, onChange }: OwnsFieldProps) {
  const id = useId()
  return (
    <fieldset aria-labelledby={id} className={styles.group}>
      <span className={styles.head}>
        <span id={id} className={styles.label}>
          Owns
        </span>
        <span className={styles.hint}>{owns === 'all' ? 'All stages' : owns.map(pad2).join(' · ')}</span>
      </span>
      <div className={styles.boxes}>
        <Checkbox
          label="All stages"
          checked={owns === 'all'}
          onChange={event => onChange(event.target.checked ? 'all' : [])}
        />
        {owns !== 'all' &&
          STAGES.map(stage => (
            <Checkbox
              key={stage}
              label={usualStage(stage)}
              checked={owns.includes(stage)}
              onChange={event => onChange(withStage(owns, stage, event.target.checked))}
            />
          ))}
      </div>
    </fieldset>
  )
}
