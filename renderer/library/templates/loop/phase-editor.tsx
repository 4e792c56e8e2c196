/** The form that a phase opens into: its name, its stages, and what happens when its checks fail or pass. */
import { Plus } from 'lucide-react'
import { useId } from 'react'
import { PHASE_DEFAULT_ATTEMPTS } from '../../../../common/pipelines'
import { GATE_MODES } from '../../../../common/stage-kinds'
import type { GateMode, StageKind, TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import {
  FAILURE_META,
  FAILURE_ORDER,
  type FailureRule,
  failureTitle,
  GATE_META,
  type LoopPhase,
  PHASE_ATTEMPT_OPTIONS,
  returnCandidates,
  stageLabel,
} from '../../../projects/template-model'
import { Field, Input, MenuButton, RadioCard, Select } from '../../../ui/kit'
import { EditorFoot } from '../stages/editor-foot'
import { scrollIntoSight } from '../stages/in-sight'
import { KindItems } from '../stages/kind-items'
import { type StageEvents, TemplateStageRow } from '../stages/stage-row'
import styles from './phase-editor.module.css'
import { StageSelect } from './stage-select'

/**
 * Draws the form of an open phase in parts: the name, the list of stages, the failure rule and a
 * foot to remove or collapse it. It keeps no state. Edits leave by two ways, as a patch of the
 * phase for its name and failure rule, or through the stage events for what belongs to a stage,
 * and come back as new props. What comes after a phase looks like a setting of the phase but is
 * stored as the gate of its last stage, so it takes the second way.
 */
interface PhaseEditorProps {
  phase: LoopPhase
  /**
   * Null for the last phase. It serves the titles of the failure options.
   */
  nextPhaseName: string | null
  /** All stages of the template. */
  stages: readonly TemplateStage[]
  editable: boolean
  /** False for the only phase, since a loop needs one. */
  removable: boolean
  toolStatus: ToolStatuses
  /**
   * The stage whose row is open, or null. As a single id, it allows one open stage at a time.
   */
  expandedStage: string | null
  stageEvents: StageEvents
  /**
   * The type leaves out the id and the list of stages, so this form can't rewrite either of them
   * by a patch.
   */
  onPatch: (patch: Partial<Pick<LoopPhase, 'name' | 'onFailure'>>) => void
  onAddStage: (kind: StageKind) => void
  onRemove: () => void
  onCollapse: () => void
}

export function PhaseEditor(props: PhaseEditorProps) {
  const { phase, editable, removable, onPatch, onRemove, onCollapse } = props
  // React hands the element to the ref when the form mounts, which is when the phase opens, since
  // its row draws the form only while open. An inline function would be a new ref on each draw and
  // be called again while the user types.
  return (
    <div ref={scrollIntoSight} className={styles.editor}>
      <div className={styles.naming}>
        <Field label="Phase name">
          <Input
            placeholder="Test"
            value={phase.name}
            disabled={!editable}
            onChange={event => onPatch({ name: event.target.value })}
          />
        </Field>
        <p className={styles.caption}>
          A phase is a span of stages that share what happens when they fail and what comes after them.
        </p>
      </div>
      <Stages {...props} />
      <Failure {...props} />
      <EditorFoot
        editable={editable}
        label="Remove phase"
        removeBlock={removable ? undefined : 'A loop needs at least one phase'}
        onRemove={onRemove}
        onCollapse={onCollapse}
      />
    </div>
  )
}

/**
 * Walks all stages of the template instead of the phase's ids, because a row needs its index in
 * the template and the total. The rows therefore come in template order: of stages A, B, C and D,
 * a phase with C and D draws the indexes 2 and 3 of 4. An id that matches no stage draws nothing.
 */
function Stages({
  phase,
  stages,
  editable,
  toolStatus,
  expandedStage,
  stageEvents,
  onAddStage,
}: PhaseEditorProps) {
  // Stands in for a blank name inside running text, hence the lower case. A name of mere spaces
  // counts as blank too.
  const name = phase.name.trim() || 'this phase'
  return (
    <section className={styles.group}>
      <header className={styles.head}>
        <h4 className={styles.heading}>Stages in this phase</h4>
        {editable && (
          <MenuButton variant="ghost" size="sm" icon={Plus} label="Add stage here" align="right">
            <KindItems onPick={onAddStage} />
          </MenuButton>
        )}
      </header>
      {phase.stageIds.length ? (
        <ul aria-label={`Stages of ${name}`} className={styles.stages}>
          {stages.map(
            (stage, index) =>
              phase.stageIds.includes(stage.id) && (
                <li key={stage.id}>
                  <TemplateStageRow
                    stage={stage}
                    index={index}
                    total={stages.length}
                    expanded={stage.id === expandedStage}
                    editable={editable}
                    toolStatus={toolStatus}
                    {...stageEvents}
                  />
                </li>
              ),
          )}
        </ul>
      ) : (
        <p className={styles.empty}>No stages in this phase yet.</p>
      )}
      <p className={styles.caption}>Artifacts from this phase are kept only while the loop stays in {name}</p>
    </section>
  )
}

/** What happens when the phase's checks fail, and what comes after the phase when they pass. */
function Failure({ phase, nextPhaseName, stages, editable, stageEvents, onPatch }: PhaseEditorProps) {
  const titleId = `${useId()}-title`
  const { action, returnToStageId, maxAttempts } = phase.onFailure
  const isReturning = action === 'return'
  // The stages that this phase may return to. When there are none, the option to return is
  // disabled below.
  const candidates = returnCandidates(phase, stages)
  // The last candidate is the usual one: of 01, 02 and 03 it is 03. Without candidates it is null.
  const usualId = candidates.at(-1)?.id ?? null
  // Before the user chooses to return, the usual stage is only suggested. After that, what they have picked counts.
  const targetId = isReturning ? returnToStageId : usualId
  // The other actions store null here, so a phase that is switched to returning starts with the
  // default number.
  const attempts = maxAttempts ?? PHASE_DEFAULT_ATTEMPTS

  // Sends the rule as one value. Whoever calls this has to give all of its keys, or spread the
  // current rule first, so that changing the attempts doesn't lose the stage.
  const setRule = (rule: FailureRule) => onPatch({ onFailure: rule })
  // Keeps the keys of the rule in step: a return has a stage and a number of attempts, while the
  // other actions clear both. Going from return to pause and back therefore forgets the earlier
  // pick and takes the usual stage and the default attempts again.
  function chooseAction(newAction: FailureRule['action']) {
    if (newAction === 'return') {
      // For a phase that didn't return so far, the target already is the usual stage. The fallback
      // counts when the current rule returns but has no stage.
      setRule({ action: newAction, returnToStageId: targetId ?? usualId, maxAttempts: attempts })
    } else {
      setRule({ action: newAction, returnToStageId: null, maxAttempts: null })
    }
  }

  // Before a return is chosen, this names the suggested stage, so the card tells where a return
  // would lead.
  const targetLabel = targetId ? stageLabel(stages, targetId) : 'the stage you choose'
  // Only the first of these notes names a stage.
  const notes = {
    return: candidates.length ? FAILURE_META.return.note(targetLabel) : 'No stage comes before this phase',
    pause: FAILURE_META.pause.note(''),
    continue: FAILURE_META.continue.note(''),
  }
  // The radio name carries the phase's id, so radios of different phases can't become one group. A
  // rule that returns stays checked even when no candidates are left and its card is disabled. The
  // selects for stage and attempts keep their place under the other actions, with a dash in them.
  // The attempts are read with Number because a select gives back text.
  return (
    <section className={styles.group}>
      <h4 id={titleId} className={styles.heading}>
        If the checks fail
      </h4>
      <div role="radiogroup" aria-labelledby={titleId} className={styles.cards}>
        {FAILURE_ORDER.map(option => (
          <RadioCard
            key={option}
            name={`failure-${phase.id}`}
            title={failureTitle(option, nextPhaseName)}
            description={notes[option]}
            checked={option === action}
            disabled={!editable || (option === 'return' && !candidates.length)}
            onChange={() => chooseAction(option)}
          />
        ))}
      </div>
      <div className={styles.selects}>
        <Field label="Return to">
          {isReturning ? (
            <StageSelect
              options={candidates}
              stages={stages}
              value={targetId}
              disabled={!editable}
              onPick={stageId =>
                setRule({ action: 'return', returnToStageId: stageId, maxAttempts: attempts })
              }
            />
          ) : (
            <EmptySelect />
          )}
        </Field>
        <Field label="Max attempts">
          {isReturning ? (
            <Select
              value={attempts}
              disabled={!editable}
              onChange={event => setRule({ ...phase.onFailure, maxAttempts: Number(event.target.value) })}
            >
              {PHASE_ATTEMPT_OPTIONS.map(count => (
                <option key={count}>{count}</option>
              ))}
            </Select>
          ) : (
            <EmptySelect />
          )}
        </Field>
        <Field label="After this phase">
          <GateSelect phase={phase} stages={stages} editable={editable} stageEvents={stageEvents} />
        </Field>
      </div>
    </section>
  )
}

type GateSelectProps = Pick<PhaseEditorProps, 'phase' | 'stages' | 'editable' | 'stageEvents'>

/** What comes after a phase is decided by the gate of its last stage. */
function GateSelect({ phase, stages, editable, stageEvents }: GateSelectProps) {
  // The phase's own list decides which stage is last, so its ids have to be in running order. For
  // an empty phase the id is undefined, which matches no stage.
  const lastStage = stages.find(stage => stage.id === phase.stageIds.at(-1))
  if (!lastStage) return <EmptySelect>Add a stage first</EmptySelect>
  // The pick changes the stage, not the phase, so the stage's own row shows the same gate
  // afterwards.
  return (
    <Select
      value={lastStage.gate}
      disabled={!editable}
      onChange={event => stageEvents.onChange(lastStage.id, { gate: event.target.value as GateMode })}
    >
      {GATE_MODES.map(gate => (
        <option key={gate} value={gate}>
          {GATE_META[gate].option}
        </option>
      ))}
    </Select>
  )
}

/**
 * Holds the place of a select that has nothing to choose from. Its text has to be an option, since
 * that is what a select can show.
 */
const EmptySelect = ({ children = '—' }: { children?: string }) => (
  <Select disabled>
    <option>{children}</option>
  </Select>
)
