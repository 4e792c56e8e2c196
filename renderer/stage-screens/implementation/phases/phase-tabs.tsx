/** The phases as tabs over the panes that they open. Only the one being built has a line of its tasks. */
import { type KeyboardEvent, memo, useEffect, useRef } from 'react'
import type { PhaseView, Stage06View, TaskView } from '../../../../main/stages/build/phases/records'
import { cx, SegmentedProgress, Sign } from '../../../ui/kit'
import { canOpen, phaseTitle } from '../words'
import { DeployButton, type DeployControls } from './deploy-button'
import styles from './phases.module.css'
import { flagsOf, type PhaseFlags, SEGMENT, signOf, summaryOf } from './state'

const MOST_SEGMENTS = 16
const NARROW_FROM = 11

interface PhaseTabsProps {
  state: Stage06View
  selected: number | null
  /** Always the same function, so that a tab that didn’t change isn’t drawn again. */
  onSelect: (phase: number) => void
  /** For merged phases; null where nobody can deploy them. */
  deploy: DeployControls | null
}

export function PhaseTabs({ state, selected, onSelect, deploy }: PhaseTabsProps) {
  const { phases, phase: standing } = state
  const strip = useRef<HTMLDivElement>(null)
  useEffect(() => {
    void tabOf(strip.current, selected)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selected])

  const open = phases.filter(canOpen).map(({ number }) => number)
  const inOrder = selected !== null && open.includes(selected) ? selected : open[0]

  function chooseByKey(event: KeyboardEvent) {
    const at = open.indexOf(selected ?? -1)
    const target = {
      ArrowLeft: at > 0 ? open[at - 1] : undefined,
      ArrowRight: open[at + 1],
      Home: open[0],
      End: open.at(-1),
    }[event.key]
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
            current={phase.number === state.current && standing !== 'approved'}
            selected={phase.number === selected}
            inOrder={phase.number === inOrder}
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
  /** The tab's words leave room for a button. */
  deployable: boolean
  /** The phase is being built. */
  current: boolean
  selected: boolean
  /** The tabulator key stops here. */
  inOrder: boolean
  onSelect: (phase: number) => void
}

const PhaseTab = memo(function PhaseTab({
  phase,
  column,
  deployable,
  current,
  selected,
  inOrder,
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
      tabIndex={inOrder ? 0 : -1}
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
        {(status === 'building' || status === 'review') && <TaskLine tasks={tasks} live={flags.live} />}
      </span>
    </button>
  )
})

function TaskLine({ tasks, live }: { tasks: readonly TaskView[]; live: boolean }) {
  const shown = tasks.slice(0, MOST_SEGMENTS)
  if (!shown.length) return null
  const many = shown.length >= NARROW_FROM
  const width = many ? 6 : 10
  return (
    <SegmentedProgress
      aria-hidden
      fluid
      label="Tasks"
      segments={shown.map(({ status }) => (!live && status === 'in_progress' ? 'review' : SEGMENT[status]))}
      className={cx(styles.line, many && styles.many)}
      style={{ width: shown.length * (width + 3) - 3 }}
    />
  )
}
