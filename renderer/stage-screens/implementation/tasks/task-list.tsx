/** The tasks of the phase on show: where each stands, and which of them waits for the user. */
import { memo, useEffect, useRef } from 'react'
import type { PhaseView, TaskView } from '../../../../main/stages/build/phases/records'
import { counted } from '../../../ui/format'
import { List, ListRow, Loading, Pill, Sign } from '../../../ui/kit'
import { useStageAgent } from '../../common'
import { detailOf, isYourTurn, type TaskFlags, taskSign } from './detail'
import styles from './tasks.module.css'

interface TaskListProps {
  phase: PhaseView
  /** The task whose output is shown. */
  selected: string | null
  /** The task that the agent works on. */
  live: string | null
  /** Somebody works on the phase. As long as it has no tasks, that means that they are being written. */
  planning: boolean
  /** The agent replies to the user. */
  talking: boolean
  /** The task that waits for the user. */
  waiting: string | null
  /** An agent on another computer works on the phase. */
  elsewhere: boolean
  /** Always the same function, so that a row that didn’t change isn’t drawn again. */
  onSelect: (task: string) => void
}

export function TaskList({
  phase,
  selected,
  live,
  planning,
  talking,
  waiting,
  elsewhere,
  onSelect,
}: TaskListProps) {
  const list = useRef<HTMLUListElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls whenever another task is selected
  useEffect(() => {
    void list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [selected])
  if (!phase.tasks.length) return <NoTasks phase={phase} planning={planning} />
  return (
    <List ref={list} aria-label={`VASK tasks · phase ${phase.number}`} inset={24} className={styles.list}>
      {phase.tasks.map(task => (
        <TaskRow
          key={task.vaskId}
          task={task}
          selected={task.vaskId === selected}
          live={task.vaskId === live}
          talking={talking && task.vaskId === live}
          waiting={task.vaskId === waiting}
          elsewhere={elsewhere}
          onSelect={onSelect}
        />
      ))}
    </List>
  )
}

interface TaskRowProps extends TaskFlags {
  task: TaskView
  selected: boolean
  onSelect: (task: string) => void
}

const TaskRow = memo(function TaskRow({ task, selected, onSelect, ...flags }: TaskRowProps) {
  const { vaskId, label, title, status } = task
  const detail = detailOf(task, flags)
  return (
    <ListRow
      sign={<Sign state={taskSign(task, flags)} />}
      name={status === 'canceled' ? <s>{title}</s> : title}
      detail={
        <span title={detail?.text}>
          <code>{label}</code>
          {detail && (
            <>
              {' · '}
              <span data-tone={detail.tone} className={styles.detail}>
                {detail.text}
              </span>
            </>
          )}
        </span>
      }
      state={
        isYourTurn(task, flags) && (
          <Pill size="sm" tone="warning">
            Your turn
          </Pill>
        )
      }
      selected={selected}
      muted={status === 'canceled'}
      className={status === 'pending' && !selected ? styles.later : undefined}
      onClick={() => onSelect(vaskId)}
    />
  )
})

function NoTasks({ phase, planning }: { phase: PhaseView; planning: boolean }) {
  const { product } = useStageAgent()
  if (planning) {
    return (
      <Loading className={styles.writing}>
        {product} is writing this phase’s VASK feature specs and tasks (
        {counted(phase.features.length, 'feature')}).
      </Loading>
    )
  }
  return <p className={styles.none}>{WITHOUT_TASKS[phase.status] ?? NOT_WRITTEN}</p>
}

const NOT_WRITTEN = 'The VASK tasks haven’t been written yet. Resume to plan them.'
const WITHOUT_TASKS: Partial<Record<PhaseView['status'], string>> = {
  pending: 'The tasks are written when the phase starts.',
  merged: 'No VASK tasks were recorded for this phase.',
}
