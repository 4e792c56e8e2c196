/** One phase of a loop: what it is called, its stages, and what comes after it. */
import { ArrowDown, ArrowUp, Copy, GripVertical, Pencil, Trash2, Undo2 } from 'lucide-react'
import { type DragEvent, memo, useState } from 'react'
import type { StageKind, TemplateStage } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import {
  copyPhase,
  GATE_META,
  type LoopPhase,
  movePhase,
  moveStageToPhase,
  patchPhase,
  phaseGate,
  phaseSpan,
  removePhase,
  stageLabel,
  type TemplateDraft,
} from '../../../projects/template-model'
import { pad2 } from '../../../ui/format'
import { Button, cx, Icon, MenuItem, MenuLabel, MenuSeparator, RowMenu, StatusPill } from '../../../ui/kit'
import { type StageEvents, toggleVerb } from '../stages/stage-row'
import { PhaseEditor } from './phase-editor'
import { phaseIcon, phaseName } from './phase-icon'
import styles from './phase-list.module.css'

/** They have to stay the same functions, so that a row is only drawn again when something in it has changed. */
export interface PhaseEvents {
  /**
   * Takes a function instead of a finished draft, because a closed row may still show an older
   * state. The change then starts from the list's draft and not from what the row was drawn with.
   */
  edit: (change: (draft: TemplateDraft) => TemplateDraft) => void
  onToggle: (phaseId: string) => void
  /**
   * Separate from `edit` because the new stage is also opened and scrolled to, and the list holds
   * the state for that.
   */
  onAddStage: (phaseId: string, kind: StageKind) => void
}

interface PhaseRowProps {
  phase: LoopPhase
  nextPhaseName: string | null
  isFirst: boolean
  isLast: boolean
  /** All stages of the template. */
  stages: readonly TemplateStage[]
  /** The ids of the stages that run in the first iteration only. */
  firstOnlyIds: readonly string[]
  editable: boolean
  toolStatus: ToolStatuses
  open: boolean
  /**
   * Null unless this phase is open, so that opening a stage elsewhere leaves the props of closed
   * rows as they were.
   */
  openStageId: string | null
  events: PhaseEvents
  stageEvents: StageEvents
}

/**
 * Shared by the row and the list, which finds the row by this id to scroll to it.
 */
export const phaseRowId = (phaseId: string) => `template-phase-${phaseId}`

/**
 * The memo compares each prop by identity, so a draw is skipped only when phase, stages and event
 * objects are the same ones as before. The header is there in both states, and the form is added
 * below it while the phase is open.
 */
export const PhaseRow = memo(function PhaseRow(props: PhaseRowProps) {
  const { phase, stages, editable, open, openStageId, events, stageEvents } = props
  const label = `${phaseName(phase)} phase`
  const toggle = () => events.onToggle(phase.id)
  // The header is the target, so a phase takes a dropped stage whether it is open or closed, and
  // also when it has no stages yet.
  const dropProps = useStageDrop(editable, stageId =>
    events.edit(draft => moveStageToPhase(draft, stageId, phase.id)),
  )
  // A press on the pencil would toggle twice, by its own handler and by the header's, and so
  // change nothing, if the span around the actions didn't stop it. The form lies outside the
  // header, so presses in it don't close the phase. A phase that is both first and last is the
  // only one and can't be removed.
  return (
    <li id={phaseRowId(phase.id)} className={styles.phase}>
      {/* biome-ignore lint/a11y/useSemanticElements lint/a11y/useKeyWithClickEvents: no set of fields, and a press on it only does what its pencil does */}
      <div
        role="group"
        aria-label={label}
        data-open={open || undefined}
        className={cx(styles.header, styles.pressable)}
        onClick={toggle}
        {...dropProps}
      >
        <Icon icon={phaseIcon(phase.name)} size={16} className={styles.icon} />
        <span title={phase.name} className={cx(styles.name, !phase.name.trim() && styles.untitled)}>
          {phaseName(phase)}
        </span>
        {phase.stageIds.length > 0 && <span className={styles.span}>{phaseSpan(phase, stages)}</span>}
        <AfterPhase phase={phase} stages={stages} />
        {/* biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/noStaticElementInteractions: only keeps presses on its buttons from the row */}
        <span className={styles.actions} onClick={event => event.stopPropagation()}>
          <Button
            variant="ghost"
            size="sm"
            icon={Pencil}
            aria-label={`${toggleVerb({ isOpen: open, editable })} ${label}`}
            aria-expanded={open}
            onClick={toggle}
          />
          {editable && <PhaseActions {...props} label={label} />}
        </span>
        {editable && phase.stageIds.length > 0 && <Icon icon={GripVertical} className={styles.grip} />}
        <StageChips {...props} />
      </div>
      {open && (
        <PhaseEditor
          {...props}
          expandedStage={openStageId}
          removable={!(props.isFirst && props.isLast)}
          stageEvents={stageEvents}
          onPatch={patch => events.edit(draft => patchPhase(draft, phase.id, patch))}
          onAddStage={kind => events.onAddStage(phase.id, kind)}
          onRemove={() => events.edit(draft => removePhase(draft, phase.id))}
          onCollapse={toggle}
        />
      )}
    </li>
  )
})

/** The properties of an element that stages can be dropped on. */
function useStageDrop(editable: boolean, onDrop: (stageId: string) => void) {
  // Comes before the early return, since a hook has to run on each draw, also when the template
  // can't be edited.
  const [isOver, setOver] = useState(false)
  if (!editable) return {}
  return {
    'data-over': isOver || undefined,
    onDragOver(event: DragEvent) {
      // While something is dragged, the browser reveals the types of its data but not the content,
      // so the type is what can be tested here. Dragged files, for instance, are left to the
      // browser's default.
      if (!event.dataTransfer.types.includes('text/plain')) return
      // An element accepts drops only when this event is cancelled. Without it, onDrop wouldn't
      // run.
      event.preventDefault()
      // Has to agree with the effect that the chip allows when its drag begins, or the browser
      // refuses the drop.
      event.dataTransfer.dropEffect = 'move'
      setOver(true)
    },
    onDragLeave(event: DragEvent) {
      // The event also fires when the pointer passes from the header onto something inside it,
      // such as a chip. The related target is the element being entered, so the mark stays while
      // that lies within. It is null when the pointer leaves the window, and the mark is then
      // cleared.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
    },
    onDrop(event: DragEvent) {
      event.preventDefault()
      // No leave event follows a drop, so the mark has to be cleared here as well.
      setOver(false)
      onDrop(event.dataTransfer.getData('text/plain'))
    },
  }
}

/**
 * Chips follow the order of the phase's own ids, while their numbers come from the whole template.
 */
function StageChips({ phase, stages, firstOnlyIds, editable }: PhaseRowProps) {
  if (!phase.stageIds.length) return <span className={styles.none}>No stages</span>
  return (
    <ul className={styles.chips}>
      {phase.stageIds.map(id => {
        // Counted over all stages, so the third stage of the template reads 03 even as the first
        // chip of its phase.
        const index = stages.findIndex(stage => stage.id === id)
        return (
          <li
            key={id}
            draggable={editable}
            title={editable ? 'Drag to another phase' : undefined}
            className={styles.chip}
            onDragStart={event => {
              event.dataTransfer.effectAllowed = 'move'
              // The id travels as plain text, the type that the rows test for during the drag and
              // read on the drop. All three places have to name the same type.
              event.dataTransfer.setData('text/plain', id)
            }}
          >
            <span className={styles.number}>{pad2(index + 1)}</span>
            <span className={styles.chipName}>{stages[index]?.name.trim() || 'Untitled stage'}</span>
            {firstOnlyIds.includes(id) && (
              <span title="Runs in the first iteration only" className={styles.first}>
                1st
              </span>
            )}
          </li>
        )
      })}
    </ul>
  )
}

/** The way back when the phase fails, or else what its gate does. */
function AfterPhase({ phase, stages }: Pick<PhaseRowProps, 'phase' | 'stages'>) {
  const { action, returnToStageId } = phase.onFailure
  if (action === 'return') {
    // A rule without a stage, or with one that is no longer in the template, gives -1 and shows a
    // dash. Index 1 reads "Return to 02 on failure".
    const index = stages.findIndex(({ id }) => id === returnToStageId)
    const label = `Return to ${index < 0 ? '—' : pad2(index + 1)} on failure`
    return <StatusPill tone="warning" icon={Undo2} label={label} className={styles.after} />
  }
  const gate = phaseGate(phase, stages)
  // A phase without a gate to show gets a dash, so the column isn't left blank.
  if (!gate) return <span className={cx(styles.after, styles.nothing)}>—</span>
  const { tone, icon, pill } = GATE_META[gate]
  return <StatusPill tone={tone} icon={icon} label={pill} className={styles.after} />
}

function PhaseActions({ phase, stages, isFirst, isLast, events, label }: PhaseRowProps & { label: string }) {
  const { edit } = events
  // The same move as a drop, offered without dragging. With five stages of which two are in this
  // phase, the menu lists three. When none are left, the heading and the separator go too.
  const otherStages = stages.filter(({ id }) => !phase.stageIds.includes(id))
  // Each action passes the phase's id, not its position, so it finds the right phase even if the
  // order has changed since this row was drawn. Moving up is blocked for the first phase and
  // moving down for the last, as there is no place beyond them.
  return (
    <RowMenu label={`More for ${label}`}>
      {otherStages.length > 0 && <MenuLabel>Move a stage here</MenuLabel>}
      {otherStages.map(({ id }) => (
        <MenuItem
          key={id}
          label={stageLabel(stages, id)}
          onClick={() => edit(draft => moveStageToPhase(draft, id, phase.id))}
        />
      ))}
      {otherStages.length > 0 && <MenuSeparator />}
      <MenuItem icon={Copy} label="Copy phase" onClick={() => edit(draft => copyPhase(draft, phase.id))} />
      <MenuItem
        icon={ArrowUp}
        label="Move up"
        disabled={isFirst}
        onClick={() => edit(draft => movePhase(draft, phase.id, -1))}
      />
      <MenuItem
        icon={ArrowDown}
        label="Move down"
        disabled={isLast}
        onClick={() => edit(draft => movePhase(draft, phase.id, 1))}
      />
      <MenuSeparator />
      <MenuItem
        danger
        icon={Trash2}
        label="Remove phase"
        disabled={isFirst && isLast}
        onClick={() => edit(draft => removePhase(draft, phase.id))}
      />
    </RowMenu>
  )
}
