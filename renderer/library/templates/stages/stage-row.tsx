/** One stage of a template: a line that opens, in place, into the form with all its settings. */

import { ArrowDown, ArrowUp, Copy, GripVertical, Pencil, Trash2 } from 'lucide-react'
import { type DragEvent, memo } from 'react'
import type { TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import { type Chip, MoreChips, visibleChips } from '../../../projects/pipeline/stages/stage-row'
import { chipsFor } from '../../../projects/pipeline/stages/tool-statuses'
import { GATE_META, MODE_META } from '../../../projects/template-model'
import { pad2 } from '../../../ui/format'
import { Button, cx, Icon, MenuItem, MenuSeparator, RowMenu, StatusPill, ToolChip } from '../../../ui/kit'
import type { StagePatch } from './stage-editor'
import { StageEditor } from './stage-editor'
import styles from './stages.module.css'

/**
 * What the user can do to a stage, which is named by its id. These have to stay the same functions, so that a change of one
 * stage doesn't draw the rows of all others again.
 */
export interface StageEvents {
  onToggle: (id: string) => void
  onChange: (id: string, patch: StagePatch) => void
  onDuplicate: (id: string) => void
  onMove: (id: string, delta: -1 | 1) => void
  onRemove: (id: string) => void
}

/** Lets the rows of a list be dragged. These have to stay the same functions, too. */
export interface RowDrag {
  onStart: (index: number, event: DragEvent) => void
  onOver: (index: number, event: DragEvent) => void
  onDrop: (event: DragEvent) => void
  onEnd: () => void
}

interface TemplateStageRowProps extends StageEvents {
  stage: TemplateStage
  /** The stage's place in the whole template, from 0. */
  index: number
  total: number
  expanded: boolean
  editable: boolean
  toolStatus: ToolStatuses
  drag?: RowDrag
  /** On which side of this row the dragged one would come to stand. */
  dropAt?: 'before' | 'after' | null
  dragging?: boolean
}

/** What the button does that opens and closes a row. Without the right to edit, the form only shows its values. */
export function toggleVerb({ isOpen, editable }: { isOpen: boolean; editable: boolean }): string {
  if (isOpen) return 'Collapse'
  return editable ? 'Edit' : 'Show'
}

export const stageRowId = (stageId: string) => `template-stage-${stageId}`

export const TemplateStageRow = memo(function TemplateStageRow({
  stage,
  index,
  total,
  expanded,
  editable,
  toolStatus,
  drag,
  dropAt = null,
  dragging = false,
  onToggle,
  onChange,
  onDuplicate,
  onMove,
  onRemove,
}: TemplateStageRowProps) {
  const { id, artifactName, mode } = stage
  const name = stage.name.trim()
  const label = `${pad2(index + 1)} · ${name || 'Untitled stage'}`
  const gate = GATE_META[stage.gate]
  const toggle = () => onToggle(id)

  return (
    <fieldset
      id={stageRowId(id)}
      aria-label={label}
      data-drop={dropAt ?? undefined}
      onDragOver={drag && (event => drag.onOver(index, event))}
      onDrop={drag?.onDrop}
      className={cx(styles.stage, expanded && styles.open, dragging && styles.dragged)}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: a press on the line only does what its pencil does */}
      <div
        className={styles.line}
        onClick={toggle}
        {...(drag && {
          draggable: true,
          onDragStart: event => drag.onStart(index, event),
          onDragEnd: drag.onEnd,
        })}
      >
        <span className={styles.grip}>{editable && <Icon icon={GripVertical} />}</span>
        <span className={styles.number}>{pad2(index + 1)}</span>
        <span className={styles.named}>
          <span title={name} className={cx(styles.name, !name && styles.untitled)}>
            {name || 'Untitled stage'}
          </span>
          <span title={artifactName} className={styles.artifact}>
            {artifactName || '—'}
            {mode && ` · ${MODE_META[mode].short}`}
          </span>
        </span>
        <ToolChips chips={chipsFor(stage.tools, toolStatus)} />
        <StatusPill tone={gate.tone} icon={gate.icon} label={gate.pill} className={styles.gate} />
        {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: only keeps presses on its buttons from the line */}
        <span className={styles.actions} onClick={event => event.stopPropagation()}>
          <Button
            variant="ghost"
            size="sm"
            icon={Pencil}
            aria-label={`${toggleVerb({ isOpen: expanded, editable })} ${label}`}
            aria-expanded={expanded}
            onClick={toggle}
          />
          {editable && (
            <RowMenu label={`More for ${label}`}>
              <MenuItem icon={Copy} label="Duplicate stage" onClick={() => onDuplicate(id)} />
              <MenuItem
                icon={ArrowUp}
                label="Move up"
                disabled={index === 0}
                onClick={() => onMove(id, -1)}
              />
              <MenuItem
                icon={ArrowDown}
                label="Move down"
                disabled={index >= total - 1}
                onClick={() => onMove(id, 1)}
              />
              <MenuSeparator />
              <MenuItem danger icon={Trash2} label="Remove stage" onClick={() => onRemove(id)} />
            </RowMenu>
          )}
        </span>
      </div>
      {expanded && (
        <StageEditor
          stage={stage}
          index={index}
          total={total}
          editable={editable}
          toolStatus={toolStatus}
          onChange={patch => onChange(id, patch)}
          onRemove={() => onRemove(id)}
          onCollapse={toggle}
        />
      )}
    </fieldset>
  )
})

/** A narrow window only shows the first tool, and counts the others. */
function ToolChips({ chips }: { chips: readonly Chip[] }) {
  const visibleCount = visibleChips(chips)
  return (
    <span className={styles.chips}>
      {chips.slice(0, visibleCount).map((chip, index) => (
        <ToolChip key={chip.title} {...chip} className={index ? styles.wide : undefined} />
      ))}
      <MoreChips chips={chips.slice(visibleCount)} className={styles.wide} />
      <MoreChips chips={chips.slice(1)} className={styles.narrow} />
      {chips.length === 0 && <span className={styles.none}>No tools</span>}
    </span>
  )
}
