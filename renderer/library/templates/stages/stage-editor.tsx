/** The form with every setting of a template's stage. It only changes the draft: nothing is stored before that is saved. */

import { useId } from 'react'
import { GATE_MODES } from '../../../../common/stage-kinds'
import type { StageMode, TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import { ATTEMPT_OPTIONS, GATE_META, gateDescription, modeOptions } from '../../../projects/template-model'
import { Field, Input, RadioCard, Select } from '../../../ui/kit'
import { EditorFoot } from './editor-foot'
import { scrollIntoSight } from './in-sight'
import { StageTools } from './stage-tools'
import styles from './stages.module.css'

interface StageEditorProps {
  stage: TemplateStage
  /**
   * Counts from 0. Together with `total` it goes to `gateDescription` alone, so what a gate says
   * can depend on where the stage stands.
   */
  index: number
  total: number
  editable: boolean
  toolStatus: ToolStatuses
  /**
   * Gets a patch with the one field that its control edits. The retry select reads its value as
   * text, so it converts that to a number first, to keep `maxAttempts` numeric.
   */
  onChange: (patch: StagePatch) => void
  onRemove: () => void
  onCollapse: () => void
}

/** Stands for the standard mode, which is null, as the value of an option. */
const STANDARD = ''

/**
 * Keeps no state of its own: the controls show what `stage` holds, and a change goes up as a patch
 * and comes back through the props. A parent that ignored a patch would leave the field at its old
 * value.
 */
export function StageEditor({
  stage,
  index,
  total,
  editable,
  toolStatus,
  onChange,
  onRemove,
  onCollapse,
}: StageEditorProps) {
  // Ties the heading to the radio group. The id differs per mounted form, so two open rows don't
  // name each other's groups; the radios' `name` holds the stage's id for the same reason.
  const gatesId = useId()
  const disabled = !editable
  // The ref is a function of the module, so React calls it when the form appears and not on later
  // draws. An inline arrow would be a new ref on every draw and scroll the list at each keystroke.
  return (
    <div ref={scrollIntoSight} className={styles.editor}>
      <div className={styles.fields}>
        <Field label="Stage name">
          <Input
            placeholder="Testing"
            value={stage.name}
            disabled={disabled}
            onChange={event => onChange({ name: event.target.value })}
          />
        </Field>
        <Field label="Artifact">
          <Input
            mono
            spellCheck={false}
            placeholder="test-report.md"
            value={stage.artifactName}
            disabled={disabled}
            onChange={event => onChange({ artifactName: event.target.value })}
          />
        </Field>
        <Field label="Retry on failure">
          <Select
            value={stage.maxAttempts}
            disabled={disabled}
            onChange={event => onChange({ maxAttempts: Number(event.target.value) })}
          >
            {ATTEMPT_OPTIONS.map(({ value, label }) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
      </div>
      <ModeField stage={stage} disabled={disabled} onChange={mode => onChange({ mode })} />
      <StageTools
        stage={stage}
        editable={editable}
        toolStatus={toolStatus}
        onChange={tools => onChange({ tools })}
      />
      <div className={styles.group}>
        <h4 id={gatesId} className={styles.heading}>
          After this stage
        </h4>
        <div role="radiogroup" aria-labelledby={gatesId} className={styles.cards}>
          {GATE_MODES.map(gate => (
            <RadioCard
              key={gate}
              name={`gate-${stage.id}`}
              icon={GATE_META[gate].icon}
              title={GATE_META[gate].option}
              description={gateDescription(gate, stage, index, total)}
              checked={gate === stage.gate}
              disabled={disabled}
              onChange={() => onChange({ gate })}
            />
          ))}
        </div>
      </div>
      <EditorFoot editable={editable} label="Remove stage" onRemove={onRemove} onCollapse={onCollapse} />
    </div>
  )
}

interface ModeFieldProps {
  stage: TemplateStage
  disabled: boolean
  onChange: (mode: StageMode | null) => void
}

/** Draws nothing for a stage that can only work in one way. */
function ModeField({ stage, disabled, onChange }: ModeFieldProps) {
  const options = modeOptions(stage.kind)
  // A stage may lack `mode` or hold null; both are compared as null. A mode that isn't among the
  // options of this kind shows the first option, which changes the display but sends no patch.
  const chosen = options.find(({ mode }) => mode === (stage.mode ?? null)) ?? options[0]
  // Reached with nothing chosen only if the list is empty, since `options[0]` covers the other
  // cases.
  if (!chosen) return null
  return (
    <div className={styles.mode}>
      <Field label="What it does">
        <Select
          value={chosen.mode ?? STANDARD}
          disabled={disabled}
          onChange={event => onChange((event.target.value || null) as StageMode | null)}
        >
          {options.map(({ mode, label }) => (
            <option key={label} value={mode ?? STANDARD}>
              {label}
            </option>
          ))}
        </Select>
      </Field>
      <p className={styles.modeNote}>{chosen.note}</p>
    </div>
  )
}

/**
 * Holds just the fields to change, as in `{ maxAttempts: 3 }`. `{ mode: null }` isn't the same as
 * leaving `mode` out: it asks for the standard mode. The id and kind are left out because the id
 * names the stage in the row's events, and the kind decides which modes and notes fit.
 */
export type StagePatch = Partial<Omit<TemplateStage, 'id' | 'kind'>>
