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

/**
 * The table keeps no copy of the stages. An edit goes out through `onChange` as a complete new
 * draft, and the rows change once the parent hands that draft back in.
 */
interface StageTableProps {
  draft: TemplateDraft
  /**
   * When false, the rows get no drag handlers, and the hint and the foot with the buttons for
   * adding stages are left out.
   */
  editable: boolean
  toolStatus: ToolStatuses
  /** The stages of these templates can be copied into this one. */
  otherTemplates: readonly PipelineTemplate[]
  onChange: (draft: TemplateDraft) => void
}

/**
 * Only the open row and a running drag are state of this component. Both are kept apart from the
 * draft, so opening or dragging a row changes nothing that could be saved until a drop calls
 * `move`.
 */
export function StageTable({ draft, editable, toolStatus, otherTemplates, onChange }: StageTableProps) {
  const { stages } = draft
  // A single id, so at most one row is open. An id rather than an index keeps the same stage open
  // when rows are moved.
  const [expandedId, setExpandedId] = useState<string | null>(null)

  // Puts the stage at the end and opens it. Its id must differ from those already in the draft,
  // because the id is the React key and decides which row is open. That is why a stage copied from
  // another template gets a new id first: picking the same one twice would otherwise give two rows
  // with one id.
  const add = (stage: TemplateStage) => {
    onChange(withStages(draft, [...stages, stage]))
    setExpandedId(stage.id)
  }
  // `to` is the index the stage has after the move, not the gap it is dropped into. Dropping row 1
  // below row 3 gives gap 4, which `useRowDrag` lowers to 3 because the row leaves its old place
  // above. A drop on the row's own place calls this too, with equal indexes.
  const move = (from: number, to: number) => onChange(moveStage(draft, from, to))
  const drag = useRowDrag(move)

  // These are hook calls inside an object literal, so they have to run on every render and in the
  // same order; none may be put behind `editable`. They take the stage's id as an argument, so one
  // set serves all the rows.
  const events = {
    onToggle: useStable((id: string) => setExpandedId(expandedId === id ? null : id)),
    onChange: useStable((id: string, patch: StagePatch) => onChange(patchStage(draft, id, patch))),
    onDuplicate: useStable((id: string) => {
      // The result carries the id of the copy along with the new draft, so the copy can be opened
      // without searching for it.
      const copy = duplicateStage(draft, id)
      onChange(copy.draft)
      setExpandedId(copy.stageId)
    }),
    onMove: useStable((id: string, delta: number) => {
      // The row knows its stage by id and asks for a relative step, while `move` wants indexes: a
      // delta of -1 for the stage at index 2 becomes `move(2, 1)`. The sum is passed on without a
      // range check here.
      const from = stages.findIndex(stage => stage.id === id)
      move(from, from + delta)
    }),
    onRemove: useStable((id: string) => {
      onChange(removeStage(draft, id))
      // Another row that is open stays open.
      if (expandedId === id) setExpandedId(null)
    }),
  }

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
                  expanded={stage.id === expandedId}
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
                templates={otherTemplates}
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
  templates: readonly PipelineTemplate[]
  onPick: (stage: TemplateStage) => void
}

/**
 * `onPick` gets the stage object of the other template itself. The caller must copy it before use,
 * and `StageTable` does so with a new id and its own `tools` array, so that the two templates
 * don't share them.
 */
function CopyStage({ templates, onPick }: CopyStageProps) {
  // A template without stages would show its name as a heading with nothing below it. With
  // templates of 3, 0 and 5 stages, the menu has two groups.
  const templatesWithStages = templates.filter(({ stages }) => stages.length > 0)
  const hasNone = templatesWithStages.length === 0
  return (
    <MenuButton
      size="sm"
      variant="ghost"
      icon={Copy}
      disabled={hasNone}
      title={hasNone ? 'No other template has stages yet' : undefined}
      label="Copy a stage from another pipeline"
    >
      {templatesWithStages.map(({ id, name, stages }) => (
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
