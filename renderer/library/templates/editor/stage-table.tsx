/** The stages of a template that runs once, in their order. */
import { Copy, Plus } from 'lucide-react'
import { useState } from 'react'
import type { PipelineTemplate, TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import {
  duplicateStage,
  moveStage,
  newStage,
  newStageId,
  patchStage,
  removeStage,
  stageLabel,
  type TemplateDraft,
  withStages,
} from '../../../projects/template-model'
import { useStable } from '../../../ui/data'
import { Foot, MenuButton, MenuItem, MenuLabel, Pane, PaneBody, PaneHead } from '../../../ui/kit'
import { KindItems } from '../stages/kind-items'
import type { StagePatch } from '../stages/stage-editor'
import { TemplateStageRow } from '../stages/stage-row'
import stageStyles from '../stages/stages.module.css'
import { useRowDrag } from './row-drag'
import styles from './template-editor.module.css'

interface StageTableProps {
  draft: TemplateDraft
  editable: boolean
  toolStatus: ToolStatuses
  /** Whose stages can be copied. */
  others: readonly PipelineTemplate[]
  onChange: (draft: TemplateDraft) => void
}

export function StageTable({ draft, editable, toolStatus, others, onChange }: StageTableProps) {
  const { stages } = draft
  const [expanded, setExpanded] = useState<string | null>(null)

  function open(next: TemplateDraft, stageId: string | null) {
    onChange(next)
    setExpanded(stageId)
  }
  const add = (stage: TemplateStage) => open(withStages(draft, [...stages, stage]), stage.id)
  const move = (from: number, to: number) => onChange(moveStage(draft, from, to))

  const events = {
    onToggle: useStable((id: string) => setExpanded(expanded === id ? null : id)),
    onChange: useStable((id: string, patch: StagePatch) => onChange(patchStage(draft, id, patch))),
    onDuplicate: useStable((id: string) => {
      const copy = duplicateStage(draft, id)
      open(copy.draft, copy.stageId)
    }),
    onMove: useStable((id: string, delta: number) => {
      const from = stages.findIndex(stage => stage.id === id)
      move(from, from + delta)
    }),
    onRemove: useStable((id: string) => {
      onChange(removeStage(draft, id))
      if (expanded === id) setExpanded(null)
    }),
  }
  const drag = useRowDrag(move)

  return (
    <Pane className={styles.stages}>
      <PaneHead title="Stages">
        <span className={styles.count}>{stages.length}</span>
        {editable && stages.length > 0 && (
          <span className={styles.hint}>Drag to reorder · click a stage to edit</span>
        )}
      </PaneHead>
      <PaneBody flush>
        {stages.length > 0 ? (
          <>
            <div aria-hidden className={stageStyles.heads}>
              <span className={stageStyles.numberHead}>#</span>
              <span>Stage</span>
              <span>Tools</span>
              <span className={stageStyles.gateHead}>After stage</span>
            </div>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard moves stages from their menus */}
            <div onDragLeave={drag.onDragLeave}>
              {stages.map((stage, index) => (
                <TemplateStageRow
                  key={stage.id}
                  {...events}
                  stage={stage}
                  index={index}
                  total={stages.length}
                  expanded={stage.id === expanded}
                  editable={editable}
                  toolStatus={toolStatus}
                  drag={editable ? drag.rows : undefined}
                  dropAt={drag.dropAt(index)}
                  dragging={drag.isDragged(index)}
                />
              ))}
            </div>
          </>
        ) : (
          <p className={styles.nothing}>No stages yet. {editable && 'Add the first one below.'}</p>
        )}
      </PaneBody>
      {editable && (
        <Foot
          lead={
            <>
              <MenuButton size="sm" icon={Plus} label="Add stage">
                <KindItems onPick={kind => add(newStage(kind))} />
              </MenuButton>
              <CopyStage
                others={others}
                onPick={stage => add({ ...stage, id: newStageId(), tools: [...stage.tools] })}
              />
            </>
          }
        />
      )}
    </Pane>
  )
}

interface CopyStageProps {
  others: readonly PipelineTemplate[]
  onPick: (stage: TemplateStage) => void
}

function CopyStage({ others, onPick }: CopyStageProps) {
  const filled = others.filter(({ stages }) => stages.length > 0)
  return (
    <MenuButton
      size="sm"
      variant="ghost"
      icon={Copy}
      disabled={!filled.length}
      title={filled.length ? undefined : 'No other template has stages yet'}
      label="Copy a stage from another pipeline"
    >
      {filled.map(({ id, name, stages }) => (
        <div key={id}>
          <MenuLabel>{name}</MenuLabel>
          {stages.map(stage => (
            <MenuItem
              key={stage.id}
              label={stageLabel(stages, stage.id)}
              note={stage.artifactName}
              onClick={() => onPick(stage)}
            />
          ))}
        </div>
      ))}
    </MenuButton>
  )
}
