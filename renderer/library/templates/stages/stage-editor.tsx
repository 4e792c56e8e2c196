/** Every setting of a template's stage. What is chosen here counts when the template is saved. */

import { useId } from 'react'
import { GATE_MODES } from '../../../../common/stage-kinds'
import type { StageMode, TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import { ATTEMPT_OPTIONS, GATE_META, gateDescription, modeOptions } from '../../../projects/template-model'
import { Field, Input, RadioCard, Select } from '../../../ui/kit'
import { EditorFoot } from './editor-foot'
import { inSight } from './in-sight'
import { StageTools } from './stage-tools'
import styles from './stages.module.css'

interface StageEditorProps {
  stage: TemplateStage
  index: number
  total: number
  editable: boolean
  toolStatus: ToolStatuses
  onChange: (patch: StagePatch) => void
  onRemove: () => void
  onCollapse: () => void
}

const STANDARD = ''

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
  const gates = useId()
  const disabled = !editable
  const modes = modeOptions(stage.kind)
  const chosen = modes.find(({ mode }) => mode === (stage.mode ?? null)) ?? modes[0]
  return (
    <div ref={inSight} className={styles.editor}>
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
      {chosen && (
        <div className={styles.mode}>
          <Field label="What it does">
            <Select
              value={chosen.mode ?? STANDARD}
              disabled={disabled}
              onChange={event => onChange({ mode: (event.target.value || null) as StageMode | null })}
            >
              {modes.map(({ mode, label }) => (
                <option key={label} value={mode ?? STANDARD}>
                  {label}
                </option>
              ))}
            </Select>
          </Field>
          <p className={styles.modeNote}>{chosen.note}</p>
        </div>
      )}
      <StageTools
        stage={stage}
        editable={editable}
        toolStatus={toolStatus}
        onChange={tools => onChange({ tools })}
      />
      <div className={styles.group}>
        <h4 id={gates} className={styles.heading}>
          After this stage
        </h4>
        <div role="radiogroup" aria-labelledby={gates} className={styles.cards}>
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

export type StagePatch = Partial<Omit<TemplateStage, 'id' | 'kind'>>
