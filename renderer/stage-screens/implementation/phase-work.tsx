/** A phase at work: its tasks and commits on the left, and on the right whatever is on show of it. */
import { useId } from 'react'
import type { PhaseView, Stage06View } from '../../../main/stages/build/phases/records'
import { useDraft } from '../../ui/data'
import { formatPartCost, tokenCount } from '../../ui/format'
import { Foot, Switch } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { Pane, PaneBody, PaneHead, Panes } from '../common'
import { useCli, useOutput } from './output'
import styles from './stage06-screen.module.css'
import { hasStopped } from './start/build-error'
import { CurrentFix } from './tasks/current-fix'
import { CurrentTask } from './tasks/current-task'
import { TaskList } from './tasks/task-list'
import { Commits } from './terminal/commits'
import { Terminal } from './terminal/terminal'
import { Composer } from './thread/composer'
import { Thread } from './thread/thread'
import type { LoadedStage06 } from './use-stage06'
import type { Viewing } from './use-viewed'
import { canOpen, countDone, phaseTitle } from './words'

interface PhaseWorkProps {
  handle: LoadedStage06
  viewed: Viewing & { phase: PhaseView }
  /** The output has the whole screen. */
  zoomed: boolean
  onZoom: (zoomed: boolean) => void
}

export function PhaseWork({ handle, viewed, zoomed, onZoom }: PhaseWorkProps) {
  return (
    <Panes className={zoomed ? undefined : styles.panes}>
      {!zoomed && <TasksPane handle={handle} viewed={viewed} />}
      <Pane aria-label="Work">
        {canOpen(viewed.phase) ? (
          <Work handle={handle} viewed={viewed} zoomed={zoomed} onZoom={onZoom} />
        ) : (
          <NotYet state={handle.state} phase={viewed.phase} />
        )}
      </Pane>
    </Panes>
  )
}

function NotYet({ state, phase }: { state: Stage06View; phase: PhaseView }) {
  const { current, working, elsewhere } = state
  const when = phase.number > 1 ? `when phase ${phase.number - 1} is approved` : 'first'
  const begins = working || elsewhere ? 'is about to begin' : 'is ready to start'
  return (
    <p className={styles.notYet}>
      {phaseTitle(phase)} {phase.number === current ? begins : `starts ${when}`}.
    </p>
  )
}

function TasksPane({ handle, viewed }: Pick<PhaseWorkProps, 'handle' | 'viewed'>) {
  const { state } = handle
  const { working, waiting, elsewhere, current } = state
  const { phase, task, pickTask } = viewed
  const here = working?.phase === phase.number ? working : null
  const title = `VASK tasks · phase ${phase.number}`
  return (
    <Pane aria-label={title}>
      <PaneHead title={title}>
        {phase.tasks.length > 0 && (
          <span className={styles.done}>
            {countDone(phase.tasks)}/{phase.tasks.length}
          </span>
        )}
      </PaneHead>
      <PaneBody flush>
        <TaskList
          phase={phase}
          selected={task?.vaskId ?? null}
          live={here?.task ?? null}
          planning={phase.number === current && Boolean(working || elsewhere)}
          talking={here?.talking ?? false}
          waiting={waiting?.phase === phase.number ? waiting.task : null}
          elsewhere={elsewhere !== null && phase.number === current}
          onSelect={pickTask}
        />
        {canOpen(phase) && <Commits phase={phase} />}
      </PaneBody>
      {phase.number === current && phase.status !== 'merged' && <StopAfterTask handle={handle} />}
    </Pane>
  )
}

function StopAfterTask({ handle }: { handle: LoadedStage06 }) {
  const { stopAfterTask } = handle.state.options
  const { canRun } = useStageAccess()
  const id = useId()
  return (
    <Foot
      title={<label htmlFor={id}>Stop after each task</label>}
      note={
        <label htmlFor={id}>
          {stopAfterTask
            ? 'The agent waits for your review before the next task.'
            : 'The agent goes on by itself; it stops for its questions and when you pause.'}
        </label>
      }
      actions={
        <Switch
          id={id}
          label="Stop after each task"
          checked={stopAfterTask}
          disabled={handle.held || !canRun}
          onChange={on => void handle.setOptions({ stopAfterTask: on })}
        />
      }
    />
  )
}

/** The output of a task, a fix or the phase’s plan, under what it belongs to. */
function Work({ handle, viewed, zoomed, onZoom }: PhaseWorkProps) {
  const { state } = handle
  const { projectId, working, elsewhere, current } = state
  const { phase, task, fix, inFocus, waiting } = viewed
  const { canRun } = useStageAccess()
  const cli = useCli()
  const saved = useOutput(
    handle,
    inFocus
      ? null
      : { phase: phase.number, task: task?.vaskId ?? null, status: task?.status ?? phase.status },
  )
  const here = working?.phase === phase.number ? working : null
  const live = Boolean(fix ? here?.fixing : task ? here?.task === task.vaskId : here?.planning)
  const [words, setWords] = useDraft(`task:${projectId}:${phase.id}:${task?.vaskId}`, '')
  const canTalk =
    canRun && !fix && phase.number === current && phase.status !== 'merged' && task?.status !== 'canceled'
  const atTask = task && live ? working : null
  const spent = inFocus ? state : task
  const { recovery } = state
  const told = hasStopped(state) && recovery?.kind === 'task' && recovery.task === task?.vaskId
  const title = waiting
    ? waiting === 'question'
      ? `waiting for your answer on ${task!.label}`
      : `session kept open for ${task!.label}`
    : (phase.branch ?? 'phase branch')
  return (
    <>
      {!zoomed &&
        (fix ? (
          <CurrentFix phase={phase} fix={fix} live={live} />
        ) : (
          <CurrentTask
            phase={phase}
            task={task}
            live={live}
            elsewhere={elsewhere !== null}
            review={waiting === 'review'}
            told={told}
          />
        ))}
      <Terminal
        // Another task’s output is read from its end again.
        key={`${phase.number}:${task?.vaskId}:${fix?.n}`}
        lines={inFocus ? state.terminal : saved.lines}
        loading={saved.loading}
        error={saved.error}
        live={live}
        title={`${cli} · ${title}`}
        meta={costOf(spent, fix ? 'fix' : task ? 'task' : 'plan')}
        after={task && !fix && <Thread task={task} working={atTask} />}
        footer={
          task &&
          canTalk && (
            <Composer
              task={task}
              phase={phase.number}
              work={{ here: atTask, anywhere: working !== null || elsewhere !== null }}
              handle={handle}
              text={words}
              onChange={text => {
                setWords(text)
                viewed.stayWithTask(text !== '')
              }}
            />
          )
        }
        unsent={words !== ''}
        scrollKey={`${task?.thread.length}:${working?.task}:${zoomed}`}
        maximized={zoomed}
        onToggleMaximize={() => onZoom(!zoomed)}
      />
    </>
  )
}

/** "tokens 186k · $0.84 this task" */
function costOf(spent: { tokens: number; costUsd: number } | null, what: string): string | null {
  const { tokens = 0, costUsd = 0 } = spent ?? {}
  const parts = [tokens > 0 && `tokens ${tokenCount(tokens)}`, formatPartCost(costUsd)]
  const said = parts.filter(Boolean).join(' · ')
  return said && `${said} this ${what}`
}
