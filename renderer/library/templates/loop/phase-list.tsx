/** The phases of a loop template, each of which opens in place, and the step that closes every loop. */

import { Copy, Plus, RefreshCw, Undo2 } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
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

export interface LoopBodyProps {
  draft: TemplateDraft
  editable: boolean
  toolStatus: ToolStatuses
  onChange: (draft: TemplateDraft) => void
}

export const PHASES_ID = 'template-phases'

export function PhaseList({ draft, editable, toolStatus, onChange }: LoopBodyProps) {
  const { stages, loop } = draft
  const [openPhase, setOpenPhase] = useState<string | null>(null)
  const [openStage, setOpenStage] = useState<string | null>(null)
  const edit = useStable((change: (draft: TemplateDraft) => TemplateDraft) => {
    const next = change(draft)
    if (next !== draft) onChange(next)
  })

  const stageEvents = useMemo(
    (): StageEvents => ({
      onToggle: id => setOpenStage(last => (last === id ? null : id)),
      onChange: (id, patch) => edit(last => patchStage(last, id, patch)),
      onDuplicate: id => edit(last => duplicateStage(last, id).draft),
      onMove: (id, delta) =>
        edit(last => {
          const at = last.stages.findIndex(stage => stage.id === id)
          return moveStage(last, at, at + delta)
        }),
      onRemove: id => edit(last => removeStage(last, id)),
    }),
    [edit],
  )
  const phaseEvents = useMemo(
    (): PhaseEvents => ({
      edit,
      onToggle: id => setOpenPhase(last => (last === id ? null : id)),
      onAddStage(phaseId: string, kind: StageKind) {
        const stage = newStage(kind)
        edit(last => addStageToPhase(last, stage, phaseId))
        setOpenStage(stage.id)
        showSoon(stageRowId(stage.id))
      },
    }),
    [edit],
  )

  // What is closed follows when there is time: a letter that is typed draws the open phase alone.
  const settled = useDeferredValue(draft)
  const onlyFirst = useMemo(
    () => (settled.loop ? firstIterationIds(settled.loop, settled.stages) : []),
    [settled],
  )
  if (!loop) return null
  const { phases } = loop
  const asShown = (phase: LoopPhase) => {
    const earlier = phase.id === openPhase ? null : settled.loop?.phases.find(({ id }) => id === phase.id)
    return earlier ? { phase: earlier, stages: settled.stages } : { phase, stages }
  }

  const open = (phaseId: string) => {
    setOpenPhase(phaseId)
    showSoon(phaseRowId(phaseId))
  }
  return (
    <Pane aria-label="Phases of the loop">
      <PaneHead title="Phases">
        <span className={styles.count}>
          {counted(phases.length + 1, 'phase')} · {counted(stages.length, 'stage')}
        </span>
        {editable && (
          <div className={styles.add}>
            <Button
              variant="ghost"
              size="sm"
              icon={Plus}
              onClick={() => {
                const added = addPhase(draft)
                onChange(added.draft)
                open(added.phaseId)
              }}
            >
              Add phase
            </Button>
            <PhaseMenu
              icon={Undo2}
              label="Add return path"
              heading="Phase that returns on failure"
              none="Every phase after the first already returns, or there is only one phase"
              phases={phases.slice(1).filter(({ onFailure }) => onFailure.action !== 'return')}
              draft={draft}
              why={phase => {
                if (addReturnPath(draft, phase) !== draft) return null
                return phase.stageIds.length ? 'No stage comes before this phase' : 'Add a stage first'
              }}
              onPick={phase => {
                edit(last => addReturnPath(last, phase))
                open(phase.id)
              }}
            />
            <PhaseMenu
              icon={Copy}
              label="Copy phase"
              heading="Phase to copy"
              phases={phases}
              draft={draft}
              onPick={({ id }) => edit(last => copyPhase(last, id))}
            />
          </div>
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
              {...asShown(phase)}
              nextPhaseName={phases[index + 1]?.name ?? null}
              isFirst={index === 0}
              isLast={index === phases.length - 1}
              onlyFirst={onlyFirst}
              editable={editable}
              toolStatus={toolStatus}
              open={phase.id === openPhase}
              openStage={phase.id === openPhase ? openStage : null}
              events={phaseEvents}
              stageEvents={stageEvents}
            />
          ))}
          <li className={styles.phase}>
            {/* biome-ignore lint/a11y/useSemanticElements: nothing in it is a field */}
            <div role="group" aria-label={`${MAINTAIN_NAME} phase`} className={styles.header}>
              <Icon icon={RefreshCw} size={16} className={styles.icon} />
              <span className={styles.name}>{MAINTAIN_NAME}</span>
              <span className={styles.span}>Closes the loop</span>
              <StatusPill
                tone="success"
                icon={RefreshCw}
                label="Starts iteration N+1"
                className={styles.after}
              />
              <p className={styles.feeds}>
                Backlog, incidents and feedback flow into {stageLabel(stages, backlogStageId(loop, stages))}{' '}
                of the next iteration
              </p>
            </div>
          </li>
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

/** What was just added is drawn first. */
function showSoon(id: string) {
  requestAnimationFrame(() =>
    document.getElementById(id)?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }),
  )
}

interface PhaseMenuProps extends Pick<ButtonProps, 'icon'> {
  label: string
  heading: string
  phases: readonly LoopPhase[]
  draft: TemplateDraft
  /** Why the button is off when there is no phase to pick. */
  none?: string
  /** Why this phase can't be picked. */
  why?: (phase: LoopPhase) => string | null
  onPick: (phase: LoopPhase) => void
}

const PhaseMenu = ({ icon, label, heading, phases, draft, none, why, onPick }: PhaseMenuProps) => (
  <MenuButton
    variant="ghost"
    size="sm"
    icon={icon}
    disabled={phases.length === 0}
    title={phases.length ? undefined : none}
    label={label}
    align="right"
  >
    <MenuLabel>{heading}</MenuLabel>
    {phases.map(phase => {
      const reason = why?.(phase) ?? undefined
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
