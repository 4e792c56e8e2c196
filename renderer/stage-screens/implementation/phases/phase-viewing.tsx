/** A strip that says that the shown phase isn’t the one that is worked on, with the ways back to it and to others. */
import { ChevronLeft, ChevronRight, History } from 'lucide-react'
import type { PhaseView, Stage06View } from '../../../../main/stages/build/phases/records'
import { Button, Icon, type KitIcon } from '../../../ui/kit'
import { canOpen, phaseNumbered, phaseTitle } from '../words'
import styles from './phases.module.css'
import { recordOf } from './state'

interface PhaseViewingProps {
  state: Stage06View
  phase: PhaseView
  /** The phase that the agent works on, or did last. */
  home: number | null
  onSelect: (phase: number) => void
  onBack: () => void
}

export function PhaseViewing({ state, phase, home, onSelect, onBack }: PhaseViewingProps) {
  const openPhases = state.phases.filter(canOpen)
  // Looks the phase up by identity, so it must be the very object from state.phases. A copy would
  // give -1: no previous phase, and the first open one as the next.
  const index = openPhases.indexOf(phase)
  const words = `Viewing ${phaseTitle(phase)} · ${recordOf(phase)}`
  // A merged home phase is still offered as the way back, but no longer called current. Without a
  // home there is no such button.
  const isHomePhaseMerged = phaseNumbered(state, home)?.status === 'merged'
  // The steps skip phases that can’t be opened. With 1, 2 and 4 open, the next after 2 is 4;
  // before 1 and after 4 the index finds undefined.
  return (
    <div role="status" className={styles.viewing}>
      <Icon icon={History} size={13} className={styles.past} />
      <span title={words} className={styles.record}>
        {words}
      </span>
      <Step icon={ChevronLeft} label="Previous phase" to={openPhases[index - 1]} onSelect={onSelect} />
      <Step icon={ChevronRight} label="Next phase" to={openPhases[index + 1]} onSelect={onSelect} />
      {home !== null && (
        <Button variant="link" onClick={onBack}>
          Back to phase {home}
          {!isHomePhaseMerged && ' (current)'}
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

/**
 * Without a target the button stays in its place, disabled and without a title, so the strip
 * doesn’t shift at either end.
 */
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
