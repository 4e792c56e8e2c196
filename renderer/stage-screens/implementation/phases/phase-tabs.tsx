/** The phases as tabs over the panes that they open. A phase that is built or reviewed also shows a bar of its tasks. */
import { type KeyboardEvent, memo, useEffect, useRef } from 'react'
import type { PhaseView, Stage06View, TaskView } from '../../../../main/stages/build/phases/records'
import { cx, SegmentedProgress, Sign } from '../../../ui/kit'
import { canOpen, phaseTitle } from '../words'
import { DeployButton, type DeployControls } from './deploy-button'
import styles from './phases.module.css'
import { flagsOf, type PhaseFlags, SEGMENT, signOf, summaryOf } from './state'

/** The bar has a segment for each task, up to this many. */
const MOST_SEGMENTS = 16
/** From so many tasks on, the segments are narrower. */
const NARROW_FROM = 11
/** Widths in pixels. */
const SEGMENT_WIDTH = { wide: 10, narrow: 6, gap: 3 }

interface PhaseTabsProps {
  state: Stage06View
  selected: number | null
  /** Always the same function, so that a tab that didn’t change isn’t drawn again. */
  onSelect: (phase: number) => void
  /** For merged phases; null where nobody can deploy them. */
  deploy: DeployControls | null
}

export function PhaseTabs({ state, selected, onSelect, deploy }: PhaseTabsProps) {
  const { phases } = state
  const isStageApproved = state.phase === 'approved'
  const strip = useRef<HTMLDivElement>(null)
  useEffect(() => {
    void tabOf(strip.current, selected)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selected])

  const openPhases = phases.filter(canOpen).map(({ number }) => number)
  // The tabulator key reaches only one of the tabs; arrows lead to the others.
  const tabStop = selected !== null && openPhases.includes(selected) ? selected : openPhases[0]

  function phaseForKey(key: string): number | undefined {
    const index = openPhases.indexOf(selected ?? -1)
    if (key === 'ArrowLeft') return index > 0 ? openPhases[index - 1] : undefined
    if (key === 'ArrowRight') return openPhases[index + 1]
    if (key === 'Home') return openPhases[0]
    if (key === 'End') return openPhases.at(-1)
    return undefined
  }

  function chooseByKey(event: KeyboardEvent) {
    const target = phaseForKey(event.key)
    if (target === undefined) return
    event.preventDefault()
    onSelect(target)
    tabOf(strip.current, target)?.focus()
  }

  return (
    <div ref={strip} className={styles.strip}>
      <div role="tablist" aria-label="Implementation phases" className={styles.tabs} onKeyDown={chooseByKey}>
        {phases.map((phase, index) => (
          <PhaseTab
            key={phase.id}
            phase={phase}
            column={index + 1}
            deployable={deploy !== null && phase.status === 'merged'}
            {...flagsOf(state, phase)}
            current={phase.number === state.current && !isStageApproved}
            selected={phase.number === selected}
            isTabStop={phase.number === tabStop}
            onSelect={onSelect}
          />
        ))}
      </div>
      {/* Over their tabs, but not in them: a tab holds nothing that can be pressed. */}
      {deploy &&
        phases.map(
          (phase, index) =>
            phase.status === 'merged' && (
              <DeployButton key={phase.id} phase={phase} column={index + 1} controls={deploy} />
            ),
        )}
    </div>
  )
}

const tabOf = (strip: HTMLElement | null, phase: number | null) =>
  strip?.querySelector<HTMLElement>(`[data-phase="${phase}"]`)

interface PhaseTabProps extends PhaseFlags {
  phase: PhaseView
  column: number
  /** The phase can be deployed: the tab leaves room for the button that lies over it. */
  deployable: boolean
  /** The stage is at this phase: it is built, or waits for its review. */
  current: boolean
  selected: boolean
  /** The tabulator key reaches this tab. */
  isTabStop: boolean
  onSelect: (phase: number) => void
}

const PhaseTab = memo(function PhaseTab({
  phase,
  column,
  deployable,
  current,
  selected,
  isTabStop,
  onSelect,
  ...flags
}: PhaseTabProps) {
  const { number, goal, status, tasks } = phase
  const hint = [phaseTitle(phase), goal, current && !selected && 'The phase being built']
  return (
    <button
      type="button"
      role="tab"
      data-phase={number}
      aria-selected={selected}
      tabIndex={isTabStop ? 0 : -1}
      disabled={!canOpen(phase)}
      title={hint.filter(Boolean).join('\n')}
      style={{ gridColumn: column }}
      className={cx(styles.tab, deployable && styles.deployable)}
      onClick={() => onSelect(number)}
    >
      <span className={styles.inside}>
        <Sign
          state={signOf(phase, flags)}
          label={flags.blocked ? 'Blocked' : undefined}
          className={styles.sign}
        />
        <span className={styles.words}>
          <span className={cx(styles.name, status === 'pending' && styles.later)}>{phaseTitle(phase)}</span>
          <span className={styles.summary}>{summaryOf(phase, flags)}</span>
        </span>
        {(status === 'building' || status === 'review') && <TaskBar tasks={tasks} live={flags.live} />}
      </span>
    </button>
  )
})

function TaskBar({ tasks, live }: { tasks: readonly TaskView[]; live: boolean }) {
  const shownTasks = tasks.slice(0, MOST_SEGMENTS)
  if (!shownTasks.length) return null
  const isNarrow = shownTasks.length >= NARROW_FROM
  const segmentWidth = (isNarrow ? SEGMENT_WIDTH.narrow : SEGMENT_WIDTH.wide) + SEGMENT_WIDTH.gap
  return (
    <SegmentedProgress
      aria-hidden
      fluid
      label="Tasks"
      segments={shownTasks.map(({ status }) =>
        !live && status === 'in_progress' ? 'review' : SEGMENT[status],
      )}
      className={cx(styles.line, isNarrow && styles.many)}
      style={{ width: shownTasks.length * segmentWidth - SEGMENT_WIDTH.gap }}
    />
  )
}
