/** A phase’s panes: its tasks and commits on the left, and on the right the output of the selected task, fix or plan. */
import { useId } from 'react'
import type { PhaseView, Stage06View } from '../../../main/stages/build/phases/records'
import { useDraft } from '../../ui/data'
import { formatPartCost, tokenCount } from '../../ui/format'
import { Foot, Switch } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { Pane, PaneBody, PaneHead, Panes } from '../common'
import { useOutput, useProgramName } from './output'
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
  /**
   * The phase is narrowed to one that exists, so nothing below has to handle a view without a
   * phase. The caller must check that first.
   */
  viewed: Viewing & { phase: PhaseView }
  /** The output fills the whole page. */
  zoomed: boolean
  onZoom: (zoomed: boolean) => void
}

/**
 * Zooming unmounts the tasks pane and, inside `Work`, the card above the output, which leaves the
 * terminal alone. A phase that can't be opened yet gets a sentence in place of any output.
 */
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

  // The current phase depends on whether anybody is at work, here or on another computer. Any
  // other phase waits for the one before it: phase 3 “starts when phase 2 is approved”, and phase
  // 1 “starts first”.
  function beginning() {
    if (phase.number === current) return working || elsewhere ? 'is about to begin' : 'is ready to start'
    return phase.number > 1 ? `starts when phase ${phase.number - 1} is approved` : 'starts first'
  }

  return (
    <p className={styles.notYet}>
      {phaseTitle(phase)} {beginning()}.
    </p>
  )
}

function TasksPane({ handle, viewed }: Pick<PhaseWorkProps, 'handle' | 'viewed'>) {
  const { state } = handle
  const { working, waiting, elsewhere, current } = state
  const { phase, task, pickTask } = viewed
  // The phase on show need not be the one the agent is in. Without this test, the live task and
  // the reply of another phase would be passed to this list; `waiting` is matched by phase below
  // for the same reason.
  const workInPhase = working?.phase === phase.number ? working : null
  // Planning and work on another computer are tied to the current phase, so the lists of the other
  // phases never show them.
  const isCurrent = phase.number === current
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
          live={workInPhase?.task ?? null}
          planning={isCurrent && Boolean(working || elsewhere)}
          talking={workInPhase?.talking ?? false}
          waiting={waiting?.phase === phase.number ? waiting.task : null}
          elsewhere={isCurrent && elsewhere !== null}
          onSelect={pickTask}
        />
        {canOpen(phase) && <Commits phase={phase} />}
      </PaneBody>
      {isCurrent && phase.status !== 'merged' && <StopAfterTask handle={handle} />}
    </Pane>
  )
}

function StopAfterTask({ handle }: { handle: LoadedStage06 }) {
  // The switch holds no copy of its own: it shows the option from the state, and a change goes out
  // through `setOptions`.
  const { stopAfterTask } = handle.state.options
  const { canRun } = useStageAccess()
  // One id ties both labels, the title and the note, to the switch.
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
          disabled={handle.isUnavailable || !canRun}
          onChange={on => void handle.setOptions({ stopAfterTask: on })}
        />
      }
    />
  )
}

/** The output of a task, a fix or the phase’s plan, under a card that says which of them it is. */
function Work({ handle, viewed, zoomed, onZoom }: PhaseWorkProps) {
  const { state } = handle
  const { projectId, working, elsewhere, recovery } = state
  // `isInFocus` decides where the output comes from. In focus, nothing is read, and the terminal
  // takes the lines and the cost from the state; otherwise it takes the stored lines and the
  // task's own cost.
  const { phase, task, fix, isInFocus, waiting } = viewed
  const { canRun } = useStageAccess()
  const programName = useProgramName()
  // The output of what the agent is at, or was at last, is in the view already.
  const saved = useOutput(
    handle,
    isInFocus
      ? null
      : { phase: phase.number, task: task?.vaskId ?? null, status: task?.status ?? phase.status },
  )
  // The draft is kept per project, phase and task, so text typed for one task doesn't turn up
  // under another. Without a task the key ends in “undefined”, which does no harm because the
  // composer is then not shown.
  const [message, setMessage] = useDraft(`task:${projectId}:${phase.id}:${task?.vaskId}`, '')

  const isLive = isWorkedOn(viewed, working)
  // Set only while the agent is on this very task. The composer is also told about work anywhere,
  // since the agent may be busy with another task or on another computer.
  const workOnTask = task && isLive ? working : null
  // Messages are possible only in the current, unmerged phase and on a task that wasn't canceled.
  // With no task at all the last test passes, so the footer checks for the task itself.
  const isTaskOpen =
    phase.number === state.current && phase.status !== 'merged' && task?.status !== 'canceled'
  // The reason belongs to the one task that recovery names; looking at another task of the stopped
  // phase doesn't show it. Testing the kind first also keeps a missing recovery from matching a
  // missing task, as both would be undefined.
  const isReasonShown = hasStopped(state) && recovery?.kind === 'task' && recovery.task === task?.vaskId
  return (
    <>
      {!zoomed &&
        (fix ? (
          <CurrentFix phase={phase} fix={fix} live={isLive} />
        ) : (
          <CurrentTask
            phase={phase}
            task={task}
            live={isLive}
            elsewhere={elsewhere !== null}
            review={waiting === 'review'}
            isReasonShown={isReasonShown}
          />
        ))}
      <Terminal
        // Each output has a terminal of its own, so that it opens scrolled to its end.
        key={`${phase.number}:${task?.vaskId}:${fix?.n}`}
        lines={isInFocus ? state.terminal : saved.lines}
        loading={saved.loading}
        error={saved.error}
        live={isLive}
        title={`${programName} · ${sessionTitle(viewed)}`}
        meta={costOf(isInFocus ? state : task, kindOfWork(viewed))}
        after={task && !fix && <Thread task={task} working={workOnTask} />}
        footer={
          task &&
          !fix &&
          canRun &&
          isTaskOpen && (
            <Composer
              task={task}
              phase={phase.number}
              work={{ here: workOnTask, anywhere: working !== null || elsewhere !== null }}
              handle={handle}
              text={message}
              onChange={text => {
                setMessage(text)
                // Reports whether there is unsent text, so emptying the box passes false again.
                viewed.stayWithTask(text !== '')
              }}
            />
          )
        }
        unsent={message !== ''}
        scrollKey={`${task?.thread.length}:${working?.task}:${zoomed}`}
        maximized={zoomed}
        onToggleMaximize={() => onZoom(!zoomed)}
      />
    </>
  )
}

type WorkInView = PhaseWorkProps['viewed']

/**
 * The result ends the cost line, as in “this fix”. A fix is tested before a task, in the same
 * order as in `isWorkedOn`, so the wording and the live mark speak of the same thing.
 */
function kindOfWork({ fix, task }: WorkInView): 'fix' | 'task' | 'plan' {
  if (fix) return 'fix'
  return task ? 'task' : 'plan'
}

/** Whether the agent works right now on what is shown. */
function isWorkedOn({ phase, task, fix }: WorkInView, working: Stage06View['working']): boolean {
  // With no work the left side is undefined and never equals a number, so this line also rules out
  // null for those that follow.
  if (working?.phase !== phase.number) return false
  if (fix) return Boolean(working.fixing)
  if (task) return working.task === task.vaskId
  // Neither a fix nor a task is on show, so what is shown is the phase's plan.
  return Boolean(working.planning)
}

function sessionTitle({ phase, task, waiting }: WorkInView): string {
  // The `!` relies on `waiting` being set only together with a task; a view that waits without one
  // would throw here.
  if (waiting === 'question') return `waiting for your answer on ${task!.label}`
  if (waiting === 'review') return `session kept open for ${task!.label}`
  return phase.branch ?? 'phase branch'
}

/** "tokens 186k · $0.84 this task" */
function costOf(spent: { tokens: number; costUsd: number } | null, kind: string): string | null {
  // Nothing spent is treated as zero of both, so a missing task needs no branch of its own.
  const { tokens = 0, costUsd = 0 } = spent ?? {}
  // Zero tokens become `false` and are filtered out, so a cost of $0.84 without tokens reads
  // “$0.84 this task”, with no stray separator.
  const parts = [tokens > 0 && `tokens ${tokenCount(tokens)}`, formatPartCost(costUsd)]
  const usage = parts.filter(Boolean).join(' · ')
  // An empty usage is returned as it is; otherwise the line would say “this task” with no figure
  // before it.
  return usage && `${usage} this ${kind}`
}
