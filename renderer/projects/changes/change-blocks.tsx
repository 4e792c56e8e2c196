/** The planned changes of a pipeline's stages, as a short row or in full. Every preview of such a plan shows them. */
import {
  Ban,
  Check,
  CircleDashed,
  LoaderCircle,
  Minus,
  Plus,
  Repeat,
  RotateCcw,
  SkipForward,
} from 'lucide-react'
import type { ReactNode } from 'react'
import type { ChangePlan, PlannedChange, Stage } from '../../../main/session/records'
import { pad2 } from '../../ui/format'
import { cx, Icon, InlineAlert, type KitIcon, StatusPill, type StatusTone } from '../../ui/kit'
import styles from './changes.module.css'
import { changeNumber, changeSummary, detailLine } from './words'

interface PillLook {
  label: string
  tone: StatusTone
  icon: KitIcon
}

/** What becomes of a stage's work. */
const EFFECT_PILL: Record<PlannedChange['effect'], PillLook> = {
  kept: { label: 'Stays approved', tone: 'success', icon: Check },
  restart: { label: 'Starts over', tone: 'warning', icon: RotateCcw },
  next_run: { label: 'Next run', tone: 'accent', icon: SkipForward },
  applies: { label: 'Not started', tone: 'ghost', icon: CircleDashed },
  removed: { label: 'Removed', tone: 'danger', icon: Minus },
  blocked: { label: 'Blocked', tone: 'danger', icon: Ban },
}
/** In place of "Blocked": a stage that is at work blocks the change only until it has finished. */
const AT_WORK: PillLook = { label: 'Running', tone: 'accent', icon: LoaderCircle }
/** These kinds of change have a pill of their own, whatever becomes of the stage's work. */
const CHANGE_PILL: Partial<Record<PlannedChange['change'], PillLook>> = {
  added: { label: 'New stage', tone: 'accent', icon: Plus },
  loop: { label: 'Applies', tone: 'accent', icon: Repeat },
}

const ChangeNumber = ({ change }: { change: PlannedChange }) =>
  change.change === 'loop' ? (
    <span role="img" aria-label="Loop" className={styles.number}>
      <Icon icon={Repeat} size={13} />
    </span>
  ) : (
    <span className={styles.number}>{pad2(changeNumber(change))}</span>
  )

const nameClass = ({ change }: PlannedChange) => cx(styles.name, change === 'removed' && styles.gone)

/** One line: which stage, and what happens to it. */
export function ChangeRow({ change }: { change: PlannedChange }) {
  const summary = changeSummary(change)
  return (
    <li className={styles.row}>
      <ChangeNumber change={change} />
      <span title={change.name} className={nameClass(change)}>
        {change.name}
      </span>
      <span aria-hidden className={styles.dot}>
        ·
      </span>
      <span title={summary} className={styles.summary}>
        {summary}
      </span>
    </li>
  )
}

/** The project's stages as they are before the change. */
type CurrentStages = readonly Pick<Stage, 'number' | 'status'>[]

function pillOf({ change, effect, previousNumber }: PlannedChange, stages: CurrentStages): PillLook {
  const status = stages.find(({ number }) => number === previousNumber)?.status
  const isAtWork = status === 'running' || status === 'queued'
  const effectPill = effect === 'blocked' && isAtWork ? AT_WORK : EFFECT_PILL[effect]
  return CHANGE_PILL[change] ?? effectPill
}

function ChangeBlock({ change, stages }: { change: PlannedChange; stages: CurrentStages }) {
  const { previousNumber, stageNumber } = change
  const isRenumbered =
    change.change === 'updated' && previousNumber !== null && previousNumber !== stageNumber
  const lines = detailLinesOf(change)
  return (
    <li className={styles.block}>
      <ChangeNumber change={change} />
      <span className={styles.named}>
        <span className={nameClass(change)}>{change.name}</span>
        {isRenumbered && <span className={styles.was}> (was {pad2(previousNumber)})</span>}
      </span>
      <StatusPill {...pillOf(change, stages)} />
      {lines.length > 0 && (
        <dl className={styles.details}>
          {lines.map(({ label, text }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: lines of a loop share their label
            <div key={index} className={styles.detail}>
              <dt>{label}</dt>
              <dd>{text}</dd>
            </div>
          ))}
        </dl>
      )}
    </li>
  )
}

function detailLinesOf({ change, previousNumber, stageNumber, details }: PlannedChange) {
  if (change === 'moved') {
    return [{ label: 'Position', text: `${pad2(previousNumber ?? 0)} → ${pad2(stageNumber ?? 0)}` }]
  }
  if (change === 'updated') return details.map(detailLine)
  if (change !== 'loop') return []
  // All of them are about the loop, so only the first line says so.
  return details.map((detail, index) => ({ ...detailLine(detail), label: index ? '' : 'Loop' }))
}

interface StageChangesProps extends Pick<ChangePlan, 'changes'> {
  stages: CurrentStages
}

export const StageChanges = ({ changes, stages }: StageChangesProps) => (
  <ol aria-label="Stage changes" className={styles.blocks}>
    {changes.map((change, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a plan is shown as it is, never rearranged
      <ChangeBlock key={index} change={change} stages={stages} />
    ))}
  </ol>
)

/** Tells why a plan can't be carried out now. Draws nothing when it can. */
export const BlockedAlert = ({ title, blocked }: { title: ReactNode } & Pick<ChangePlan, 'blocked'>) =>
  blocked.length > 0 && (
    <InlineAlert tone="danger" title={title}>
      <ul>
        {blocked.map(({ stageNumber, reason }) => (
          <li key={`${stageNumber} ${reason}`}>{reason}</li>
        ))}
      </ul>
    </InlineAlert>
  )
