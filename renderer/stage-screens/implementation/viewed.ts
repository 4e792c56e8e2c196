/** Which phase, task or fix the screen shows: what the agent was last at, until the user picks something else. */
import type { PhaseView, Stage06View, TaskView } from '../../../main/stages/build/phases/records'
import { phaseNumbered, taskOf } from './words'

/** What the user has picked. Null: the screen follows the agent. */
export interface Picked {
  phase: number | null
  task: string | null
}

export const NOTHING_PICKED: Picked = { phase: null, task: null }

interface Viewed {
  /** The phase that the screen shows while nothing is picked: where the agent works, or was last. */
  homePhase: number | null
  phase: PhaseView | null
  task: TaskView | null
  /** The agent works on this, or did so last: its output is in the view already, and needn’t be read. */
  isInFocus: boolean
  /** When the agent mends the phase’s pull request, that is shown in place of a task. */
  fix: Stage06View['fix']
  /** What the agent waits for before it goes on from the shown task. */
  waiting: 'review' | 'question' | null
}

export function viewedOf(state: Stage06View, picked: Picked): Viewed {
  const { focus, waiting } = state
  const homePhase = focus?.phase ?? state.current ?? state.phases[0]?.number ?? null
  const phase = phaseNumbered(state, picked.phase ?? homePhase)
  const focusInPhase = phase && focus?.phase === phase.number ? focus : null

  // Once the work has moved on to another phase, a task picked in the last one isn’t found any more.
  const pickedTask = taskOf(phase, picked.task)?.vaskId
  const vaskId = pickedTask ?? (focusInPhase ? focusInPhase.task : lastStarted(phase))

  const isInFocus = focusInPhase !== null && vaskId === focusInPhase.task
  const isFixOfPhase = isInFocus && focusInPhase.fix !== undefined && state.fix?.phase === phase?.number
  const isWaiting = vaskId !== null && waiting?.phase === phase?.number && waiting?.task === vaskId
  return {
    homePhase,
    phase,
    task: taskOf(phase, vaskId),
    isInFocus,
    fix: isFixOfPhase && state.fix?.n === focusInPhase.fix ? state.fix : null,
    waiting: isWaiting ? waiting.reason : null,
  }
}

/** The id of the task that was started last. */
function lastStarted(phase: PhaseView | null): string | null {
  const started = phase?.tasks.filter(({ startedAt }) => startedAt) ?? []
  return started.toSorted((a, b) => Date.parse(b.startedAt!) - Date.parse(a.startedAt!))[0]?.vaskId ?? null
}
