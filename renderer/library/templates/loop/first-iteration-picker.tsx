/** Lets the user choose the stages that run in the first iteration only: their documents are approved once and then kept. */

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

/**
 * Shared by the controls that change the loop's settings. The loop refers to stages by id, so the
 * stages have to come along for labels and order.
 */
export interface LoopSettingsProps {
  stages: readonly TemplateStage[]
  loop: TemplateLoop
  editable: boolean
  /**
   * Takes only the fields that change; the owner of the draft merges them into the loop.
   */
  onChange: (patch: Partial<TemplateLoop>) => void
}

/**
 * The id goes to the trigger button, and all other props pass through to the choices. The trigger
 * still opens when `editable` is false, so that a reader can see what is chosen; only the
 * checkboxes are disabled.
 */
export function FirstIterationPicker({ id, ...settings }: LoopSettingsProps & { id: string }) {
  // Used as text and as title, so the whole summary can be read even where the button is too
  // narrow for it.
  const summary = firstIterationSummary(settings.stages, settings.loop)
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
          className={cx(styles.trigger, !settings.editable && styles.readOnly)}
          onClick={toggle}
        >
          <span className={styles.summary}>{summary}</span>
          <Icon icon={ChevronDown} />
        </button>
      )}
    >
      {() => <Choices {...settings} />}
    </Popover>
  )
}

/**
 * Keeps no state of its own: a tick goes out through `onChange` and comes back as a new `loop`,
 * which also updates the summary on the trigger.
 */
function Choices({ stages, loop, editable, onChange }: LoopSettingsProps) {
  const chosenIds = firstIterationIds(loop, stages)
  // Only document stages can be chosen. The others are merely counted below: ten stages with five
  // documents leave "The other 5 stages".
  const documents = stages.filter(isDocumentStage)
  // One tick can change more than one box, because `toggleFirstIteration` returns the patch for
  // the whole choice: marking Features marks Phase breakdown too. Without document stages, one
  // note says that every stage runs again, and the count of the others is left out so as not to
  // say it twice.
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
          checked={chosenIds.includes(id)}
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

/** Says that the feature list and the build plan belong together, as a warning when only one of them is chosen. */
function PlanNote({ stages, loop }: Pick<LoopSettingsProps, 'stages' | 'loop'>) {
  // Without such a pair among the stages there is nothing to explain.
  if (!planPairs(stages).length) return null
  // Ticking keeps the two together, but a loop can arrive here with only one of them marked. Then
  // the warning names both stages by their current labels.
  const splitPair = splitPlanPair(loop, stages)
  if (!splitPair) {
    return (
      <p className={styles.note}>
        Features and Phase breakdown go together: the plan covers what each iteration adds.
      </p>
    )
  }
  // The pair comes as ids, with the features first and the plan second, and the sentence depends
  // on that order.
  const [features, plan] = splitPair.map((id: TemplateStage['id']) => stageLabel(stages, id))
  return (
    <p className={cx(styles.note, styles.warning)}>
      {features} and {plan} must go together: mark both or neither. The plan covers what each iteration adds.
    </p>
  )
}

/**
 * The comparison matters: `count && …` would make React print a 0 when all stages are documents.
 * The verb follows the count, "runs" for 1 and "run" for 5.
 */
const OthersNote = ({ count }: { count: number }) =>
  count > 0 && (
    <p className={styles.note}>
      The other {counted(count, 'stage')} {count === 1 ? 'runs' : 'run'} in every iteration.
    </p>
  )
