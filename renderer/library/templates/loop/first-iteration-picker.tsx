/** Picks the documents that are approved once and then kept, so that their stages don't run again. */

import { ChevronDown } from 'lucide-react'
import { firstIterationIds, isDocumentStage } from '../../../../common/pipelines'
import type { TemplateLoop, TemplateStage } from '../../../../main/session/records'
import {
  firstIterationSummary,
  planPairs,
  splitPlanPair,
  stageLabel,
  toggleFirstIteration,
} from '../../../projects/template-model'
import { counted } from '../../../ui/format'
import { Checkbox, cx, Icon, Popover } from '../../../ui/kit'
import styles from './loop-settings.module.css'

export interface LoopSettingsProps {
  stages: readonly TemplateStage[]
  loop: TemplateLoop
  editable: boolean
  onChange: (patch: Partial<TemplateLoop>) => void
}

export function FirstIterationPicker({ id, ...choice }: LoopSettingsProps & { id: string }) {
  const summary = firstIterationSummary(choice.stages, choice.loop)
  return (
    <Popover
      align="right"
      aria-label="First iteration only"
      className={styles.panel}
      trigger={({ open, toggle }) => (
        <button
          id={id}
          type="button"
          title={summary}
          aria-haspopup="dialog"
          aria-expanded={open}
          className={cx(styles.trigger, !choice.editable && styles.readOnly)}
          onClick={toggle}
        >
          <span className={styles.summary}>{summary}</span>
          <Icon icon={ChevronDown} />
        </button>
      )}
    >
      {() => <Choices {...choice} />}
    </Popover>
  )
}

function Choices({ stages, loop, editable, onChange }: LoopSettingsProps) {
  const kept = firstIterationIds(loop, stages)
  const documents = stages.filter(isDocumentStage)
  return (
    // biome-ignore lint/a11y/useSemanticElements: the frame of a set of fields is no flex box everywhere
    <div role="group" aria-label="First iteration only stages" className={styles.choices}>
      <p className={styles.note}>
        Approved in the first iteration, then kept approved. Unmarked stages run again in every iteration.
      </p>
      {documents.map(({ id, artifactName }) => (
        <Checkbox
          key={id}
          label={stageLabel(stages, id)}
          description={artifactName.trim()}
          checked={kept.includes(id)}
          disabled={!editable}
          onChange={event => onChange(toggleFirstIteration(loop, stages, id, event.target.checked))}
        />
      ))}
      {documents.length === 0 && (
        <p className={styles.note}>No document stages: every stage runs in every iteration.</p>
      )}
      <PlanNote stages={stages} loop={loop} />
      {documents.length > 0 && <OthersNote count={stages.length - documents.length} />}
    </div>
  )
}

function PlanNote({ stages, loop }: Pick<LoopSettingsProps, 'stages' | 'loop'>) {
  if (!planPairs(stages).length) return null
  const split = splitPlanPair(loop, stages)
  if (!split) {
    return (
      <p className={styles.note}>
        Features and Phase breakdown go together: the plan covers what each iteration adds.
      </p>
    )
  }
  const [features, plan] = split.map((id: TemplateStage['id']) => stageLabel(stages, id))
  return (
    <p className={cx(styles.note, styles.warning)}>
      {features} and {plan} must go together: mark both or neither. The plan covers what each iteration adds.
    </p>
  )
}

const OthersNote = ({ count }: { count: number }) =>
  count > 0 && (
    <p className={styles.note}>
      The other {counted(count, 'stage')} {count === 1 ? 'runs' : 'run'} in every iteration.
    </p>
  )
