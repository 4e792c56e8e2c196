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
import { inSight } from '../stages/in-sight'
import { KindItems } from '../stages/kind-items'
import { type StageEvents, TemplateStageRow } from '../stages/stage-row'
import styles from './phase-editor.module.css'
import { StageSelect } from './stage-select'

interface PhaseEditorProps {
  phase: LoopPhase
  nextPhaseName: string | null
  /** All of the template. */
  stages: readonly TemplateStage[]
  editable: boolean
  /** A loop keeps its last phase. */
  removable: boolean
  toolStatus: ToolStatuses
  expandedStage: string | null
  stageEvents: StageEvents
  onPatch: (patch: Partial<Pick<LoopPhase, 'name' | 'onFailure'>>) => void
  onAddStage: (kind: StageKind) => void
  onRemove: () => void
  onCollapse: () => void
}

export function PhaseEditor(props: PhaseEditorProps) {
  const { phase, editable, removable, onPatch, onRemove, onCollapse } = props
  return (
    <div ref={inSight} className={styles.editor}>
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
        held={removable ? undefined : 'A loop needs at least one phase'}
        onRemove={onRemove}
        onCollapse={onCollapse}
      />
    </div>
  )
}

function Stages({
  phase,
  stages,
  editable,
  toolStatus,
  expandedStage,
  stageEvents,
  onAddStage,
}: PhaseEditorProps) {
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

function Failure({ phase, nextPhaseName, stages, editable, stageEvents, onPatch }: PhaseEditorProps) {
  const id = useId()
  const { action, returnToStageId, maxAttempts } = phase.onFailure
  const returns = action === 'return'
  const candidates = returnCandidates(phase, stages)
  const usual = candidates.at(-1)?.id ?? null
  // Once the work does return, only what was picked counts: a stage that is merely shown would not be saved.
  const target = returns ? returnToStageId : usual
  const attempts = maxAttempts ?? PHASE_DEFAULT_ATTEMPTS
  const last = stages.find(stage => stage.id === phase.stageIds.at(-1))

  const setRule = (rule: FailureRule) => onPatch({ onFailure: rule })
  const choose = (next: FailureRule['action']) =>
    setRule(
      next === 'return'
        ? { action: next, returnToStageId: target ?? usual, maxAttempts: attempts }
        : { action: next, returnToStageId: null, maxAttempts: null },
    )
  const notes = {
    return: candidates.length
      ? FAILURE_META.return.note(target ? stageLabel(stages, target) : 'the stage you choose')
      : 'No stage comes before this phase',
    pause: FAILURE_META.pause.note(''),
    continue: FAILURE_META.continue.note(''),
  }
  return (
    <section className={styles.group}>
      <h4 id={`${id}-title`} className={styles.heading}>
        If the checks fail
      </h4>
      <div role="radiogroup" aria-labelledby={`${id}-title`} className={styles.cards}>
        {FAILURE_ORDER.map(option => (
          <RadioCard
            key={option}
            name={`failure-${phase.id}`}
            title={failureTitle(option, nextPhaseName)}
            description={notes[option]}
            checked={option === action}
            disabled={!editable || (option === 'return' && !candidates.length)}
            onChange={() => choose(option)}
          />
        ))}
      </div>
      <div className={styles.selects}>
        <Field label="Return to">
          {returns ? (
            <StageSelect
              options={candidates}
              stages={stages}
              value={target}
              disabled={!editable}
              onPick={stageId =>
                setRule({ action: 'return', returnToStageId: stageId, maxAttempts: attempts })
              }
            />
          ) : (
            <Nothing />
          )}
        </Field>
        <Field label="Max attempts">
          {returns ? (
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
            <Nothing />
          )}
        </Field>
        <Field label="After this phase">
          {last ? (
            <Select
              value={last.gate}
              disabled={!editable}
              onChange={event => stageEvents.onChange(last.id, { gate: event.target.value as GateMode })}
            >
              {GATE_MODES.map(gate => (
                <option key={gate} value={gate}>
                  {GATE_META[gate].option}
                </option>
              ))}
            </Select>
          ) : (
            <Nothing>Add a stage first</Nothing>
          )}
        </Field>
      </div>
    </section>
  )
}

const Nothing = ({ children = '—' }: { children?: string }) => (
  <Select disabled>
    <option>{children}</option>
  </Select>
)
