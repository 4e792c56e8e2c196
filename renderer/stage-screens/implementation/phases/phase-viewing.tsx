/** Says that another phase is on show than the one that is worked on, and leads back. */
import { ChevronLeft, ChevronRight, History } from 'lucide-react'
import type { PhaseView, Stage06View } from '../../../../main/stages/build/phases/records'
import { Button, Icon, type KitIcon } from '../../../ui/kit'
import { canOpen, phaseNumbered, phaseTitle } from '../words'
import styles from './phases.module.css'
import { recordOf } from './state'

interface PhaseViewingProps {
  state: Stage06View
  phase: PhaseView
  /** Where the work is. */
  home: number | null
  onSelect: (phase: number) => void
  onBack: () => void
}

export function PhaseViewing({ state, phase, home, onSelect, onBack }: PhaseViewingProps) {
  const open = state.phases.filter(canOpen)
  const at = open.indexOf(phase)
  const words = `Viewing ${phaseTitle(phase)} · ${recordOf(phase)}`
  const merged = phaseNumbered(state, home)?.status === 'merged'
  return (
    <div role="status" className={styles.viewing}>
      <Icon icon={History} size={13} className={styles.past} />
      <span title={words} className={styles.record}>
        {words}
      </span>
      <Step icon={ChevronLeft} label="Previous phase" to={open[at - 1]} onSelect={onSelect} />
      <Step icon={ChevronRight} label="Next phase" to={open[at + 1]} onSelect={onSelect} />
      {home !== null && (
        <Button variant="link" onClick={onBack}>
          Back to phase {home}
          {!merged && ' (current)'}
        </Button>
      )}
    </div>
  )
}

interface StepProps {
  icon: KitIcon
  label: string
  to: PhaseView | undefined
  onSelect: (phase: number) => void
}

const Step = ({ icon, label, to, onSelect }: StepProps) => (
  <Button
    variant="ghost"
    size="sm"
    icon={icon}
    aria-label={label}
    disabled={!to}
    title={to && `${label}: ${phaseTitle(to)}`}
    onClick={() => to && onSelect(to.number)}
  />
)
