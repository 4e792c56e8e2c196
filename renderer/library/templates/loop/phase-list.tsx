/** The phases of a loop template, each of which opens in place, and the step that closes every loop. */

import { Copy, Plus, RefreshCw, Undo2 } from 'lucide-react'
import { type Dispatch, type SetStateAction, useDeferredValue, useMemo, useState } from 'react'
import { firstIterationIds } from '../../../../common/pipelines'
import type { StageKind } from '../../../../main/session/records'
import type { ToolStatuses } from '../../../projects/pipeline/stages/rules'
import type { TemplateDraft } from '../../../projects/template-model'
import {
  addPhase,
  addReturnPath,
  addStageToPhase,
  backlogStageId,
  copyPhase,
  duplicateStage,
  type LoopPhase,
  moveStage,
  newStage,
  patchStage,
  phaseSpan,
  removeStage,
  stageLabel,
} from '../../../projects/template-model'
import { useStable } from '../../../ui/data'
import { counted } from '../../../ui/format'
import {
  Button,
  type ButtonProps,
  Icon,
  MenuButton,
  MenuItem,
  MenuLabel,
  Pane,
  PaneBody,
  PaneHead,
  StatusPill,
} from '../../../ui/kit'
import { type StageEvents, stageRowId } from '../stages/stage-row'
import { MAINTAIN_NAME, phaseName } from './phase-icon'
import styles from './phase-list.module.css'
import { type PhaseEvents, PhaseRow, phaseRowId } from './phase-row'

/**
 * Lists the phases of a loop template and turns what is done to them into new drafts. The draft
 * belongs to the parent: a change is mostly a function from draft to draft, which `edit` runs
 * before it reports the result through onChange, and the result comes back as a prop. The state
 * kept here is which phase and which stage are open. Rows are memoised, so the event objects they
 * get are built once, and closed rows are fed from a deferred draft.
 */
export interface LoopBodyProps {
  draft: TemplateDraft
  editable: boolean
  toolStatus: ToolStatuses
  onChange: (draft: TemplateDraft) => void
}

export const PHASES_ID = 'template-phases'

type Edit = PhaseEvents['edit']

export function PhaseList({ draft, editable, toolStatus, onChange }: LoopBodyProps) {
  const { stages, loop } = draft
  // A single id, so opening one phase closes the other. The open stage is kept apart and isn't
  // cleared when its phase closes, so it is still open when the phase opens again.
  const [openPhaseId, setOpenPhaseId] = useState<string | null>(null)
  const [openStageId, setOpenStageId] = useState<string | null>(null)
  // Has to keep its identity between draws, because both event objects below are memoised on it
  // and would otherwise be new for every row.
  const edit: Edit = useStable(change => {
    const newDraft = change(draft)
    // A change that hands back the very draft it was given counts as no change, and the parent
    // isn't told. The test is by identity, so a function that copies the draft without need is
    // still reported.
    if (newDraft !== draft) onChange(newDraft)
  })
  const stageEvents = useStageEvents(edit, setOpenStageId)
  const phaseEvents = usePhaseEvents(edit, setOpenPhaseId, setOpenStageId)

  // While the user types, only the open phase is drawn at once. The closed ones follow when there is time.
  const settledDraft = useDeferredValue(draft)
  // Worked out from the deferred draft, so that the array stays the same one while the user types.
  // A new array for each letter would make the closed rows draw again.
  const firstOnlyIds = useMemo(
    () => (settledDraft.loop ? firstIterationIds(settledDraft.loop, settledDraft.stages) : []),
    [settledDraft],
  )
  // Has to come after the hooks, since React needs them to run in the same order on each draw.
  if (!loop) return null

  const { phases } = loop
  // Takes the phase and the stages from the same draft, so that the ids in one match the other.
  // The open phase gets the current draft, and so does a phase that was just added and isn't in
  // the deferred one yet. When a letter is typed in a stage of the second of three phases, the
  // second row changes at once, while the first and third get the same objects as before.
  const drawnParts = (phase: LoopPhase) => {
    const settledPhase = settledDraft.loop?.phases.find(({ id }) => id === phase.id)
    if (phase.id === openPhaseId || !settledPhase) return { phase, stages }
    return { phase: settledPhase, stages: settledDraft.stages }
  }
  // Serves phases that were just added or just given a return path. Unlike a toggle, it leaves a
  // phase open that is open already.
  const openPhase = (phaseId: string) => {
    setOpenPhaseId(phaseId)
    scrollToNew(phaseRowId(phaseId))
  }
  // The count includes the closing step, so three phases in the template are shown as four.
  return (
    <Pane aria-label="Phases of the loop">
      <PaneHead title="Phases">
        <span className={styles.count}>
          {counted(phases.length + 1, 'phase')} · {counted(stages.length, 'stage')}
        </span>
        {editable && (
          <AddButtons draft={draft} phases={phases} edit={edit} onChange={onChange} onOpen={openPhase} />
        )}
      </PaneHead>
      <PaneBody flush>
        <ol id={PHASES_ID} aria-label="Phases" className={styles.list}>
          <li aria-hidden className={styles.heads}>
            <span className={styles.nameHead}>Phase</span>
            <span className={styles.spanHead}>Stages</span>
            <span className={styles.afterHead}>After phase / return</span>
          </li>
          {phases.map((phase, index) => (
            <PhaseRow
              key={phase.id}
              {...drawnParts(phase)}
              nextPhaseName={phases[index + 1]?.name ?? null}
              isFirst={index === 0}
              isLast={index === phases.length - 1}
              firstOnlyIds={firstOnlyIds}
              editable={editable}
              toolStatus={toolStatus}
              open={phase.id === openPhaseId}
              openStageId={phase.id === openPhaseId ? openStageId : null}
              events={phaseEvents}
              stageEvents={stageEvents}
            />
          ))}
          <MaintainRow backlogStage={stageLabel(stages, backlogStageId(loop, stages))} />
        </ol>
        {editable && (
          <p className={styles.hint}>
            Drag stages between phases · click a phase to edit its gate and return path
          </p>
        )}
      </PaneBody>
    </Pane>
  )
}

type SetOpenId = Dispatch<SetStateAction<string | null>>

/** Opens the row with this id, or closes it when it is open. */
const toggleRow = (setOpenId: SetOpenId, id: string) => setOpenId(openId => (openId === id ? null : id))

/** They stay the same functions, so that typing in one stage doesn't draw all rows again. */
function useStageEvents(edit: Edit, setOpenStageId: SetOpenId) {
  return useMemo(
    (): StageEvents => ({
      onToggle: id => toggleRow(setOpenStageId, id),
      onChange: (id, patch) => edit(draft => patchStage(draft, id, patch)),
      // Takes the bare draft out of the result, since that is what `edit` compares and passes on.
      onDuplicate: id => edit(draft => duplicateStage(draft, id).draft),
      onMove: (id, delta) =>
        edit(draft => {
          // Looked up when the change runs, because an id stays with its stage while positions
          // shift. With a delta of -1, the stage at index 2 goes to 1. The limits at both ends are
          // left to moveStage.
          const index = draft.stages.findIndex(stage => stage.id === id)
          return moveStage(draft, index, index + delta)
        }),
      onRemove: id => edit(draft => removeStage(draft, id)),
    }),
    [edit, setOpenStageId],
  )
}

/**
 * State setters keep their identity, so these events are rebuilt only if `edit` changes.
 */
function usePhaseEvents(edit: Edit, setOpenPhaseId: SetOpenId, setOpenStageId: SetOpenId) {
  return useMemo(
    (): PhaseEvents => ({
      edit,
      onToggle: id => toggleRow(setOpenPhaseId, id),
      onAddStage(phaseId: string, kind: StageKind) {
        // Made outside the change, so that its id is known afterwards for opening its row and
        // scrolling to it. That row is drawn inside the open phase, which is also where stages are
        // added from.
        const stage = newStage(kind)
        edit(draft => addStageToPhase(draft, stage, phaseId))
        setOpenStageId(stage.id)
        scrollToNew(stageRowId(stage.id))
      },
    }),
    [edit, setOpenPhaseId, setOpenStageId],
  )
}

/** Waits until the row with this id is drawn, since it was only just added. */
function scrollToNew(id: string) {
  // With "nearest", a row that is already in full view stays where it is. A row that isn't there
  // by then is passed over.
  requestAnimationFrame(() =>
    document.getElementById(id)?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }),
  )
}

interface AddButtonsProps {
  draft: TemplateDraft
  /**
   * Passed beside the draft because the loop in a draft can be missing, and the list has already
   * ruled that out.
   */
  phases: readonly LoopPhase[]
  edit: Edit
  onChange: (draft: TemplateDraft) => void
  onOpen: (phaseId: string) => void
}

function AddButtons({ draft, phases, edit, onChange, onOpen }: AddButtonsProps) {
  // Tries the change and looks whether anything came of it: the same draft back means that no path
  // can be added. The trial draft is thrown away. The reason then depends on the phase: an empty
  // one needs a stage first, and one with stages has none before it to return to.
  const whyNoReturn = (phase: LoopPhase) => {
    if (addReturnPath(draft, phase) !== draft) return null
    return phase.stageIds.length ? 'No stage comes before this phase' : 'Add a stage first'
  }
  // The menu for return paths leaves out the first phase and those that return already. With
  // phases A, B and C, of which B returns, it offers C. The menu for copies offers them all.
  return (
    <div className={styles.add}>
      <Button
        variant="ghost"
        size="sm"
        icon={Plus}
        onClick={() => {
          // Goes straight to onChange instead of through `edit`, which gives nothing back, while
          // the id of the new phase is needed to open it.
          const added = addPhase(draft)
          onChange(added.draft)
          onOpen(added.phaseId)
        }}
      >
        Add phase
      </Button>
      <PhaseMenu
        icon={Undo2}
        label="Add return path"
        heading="Phase that returns on failure"
        emptyReason="Every phase after the first already returns, or there is only one phase"
        phases={phases.slice(1).filter(({ onFailure }) => onFailure.action !== 'return')}
        draft={draft}
        whyDisabled={whyNoReturn}
        onPick={phase => {
          // The phase opens right after this, so that the stage and attempts of the new path can
          // be seen and changed in its form.
          edit(latestDraft => addReturnPath(latestDraft, phase))
          onOpen(phase.id)
        }}
      />
      <PhaseMenu
        icon={Copy}
        label="Copy phase"
        heading="Phase to copy"
        phases={phases}
        draft={draft}
        onPick={({ id }) => edit(latestDraft => copyPhase(latestDraft, id))}
      />
    </div>
  )
}

/** The step that closes every loop. It isn't a phase of the template, so nothing in it can be changed. */
const MaintainRow = ({ backlogStage }: { backlogStage: string }) => (
  <li className={styles.phase}>
    {/* biome-ignore lint/a11y/useSemanticElements: nothing in it is a field */}
    <div role="group" aria-label={`${MAINTAIN_NAME} phase`} className={styles.header}>
      <Icon icon={RefreshCw} size={16} className={styles.icon} />
      <span className={styles.name}>{MAINTAIN_NAME}</span>
      <span className={styles.span}>Closes the loop</span>
      <StatusPill tone="success" icon={RefreshCw} label="Starts iteration N+1" className={styles.after} />
      <p className={styles.feeds}>
        Backlog, incidents and feedback flow into {backlogStage} of the next iteration
      </p>
    </div>
  </li>
)

interface PhaseMenuProps extends Pick<ButtonProps, 'icon'> {
  label: string
  heading: string
  phases: readonly LoopPhase[]
  draft: TemplateDraft
  /** Says why there is no phase to pick. */
  emptyReason?: string
  /** Says why a phase can't be picked. Null when it can. */
  whyDisabled?: (phase: LoopPhase) => string | null
  onPick: (phase: LoopPhase) => void
}

const PhaseMenu = ({
  icon,
  label,
  heading,
  phases,
  draft,
  emptyReason,
  whyDisabled,
  onPick,
}: PhaseMenuProps) => (
  <MenuButton
    variant="ghost"
    size="sm"
    icon={icon}
    disabled={phases.length === 0}
    title={phases.length ? undefined : emptyReason}
    label={label}
    align="right"
  >
    <MenuLabel>{heading}</MenuLabel>
    {phases.map(phase => {
      // Null and a menu without such a check both become undefined, which means that the phase can
      // be picked. One value then drives both the disabled state and the tooltip that explains it.
      const reason = whyDisabled?.(phase) ?? undefined
      return (
        <MenuItem
          key={phase.id}
          label={phaseName(phase)}
          note={phaseSpan(phase, draft.stages)}
          disabled={reason !== undefined}
          title={reason}
          onClick={() => onPick(phase)}
        />
      )
    })}
  </MenuButton>
)
