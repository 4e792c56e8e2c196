/** Which phase, task or fix the screen shows: what the agent was last at, until the user picks something else. */
import type { PhaseView, Stage06View, TaskView } from '../../../main/stages/build/phases/records'
import { phaseNumbered, taskOf } from './words'

export interface Picked {
  phase: number | null
  task: string | null
}

export const NOTHING_PICKED: Picked = { phase: null, task: null }

export interface Viewed {
  /** Where the screen is when nothing is picked. */
  home: number | null
  phase: PhaseView | null
  task: TaskView | null
  /** The task's output comes with the view, and needn’t be asked for. */
  inFocus: boolean
  /** The mending of the phase’s pull request, in the place of a task. */
  fix: Stage06View['fix']
  /** What the agent waits for on the task on show. */
  waiting: 'review' | 'question' | null
}

export function viewedOf(state: Stage06View, picked: Picked): Viewed {
  const { focus, waiting } = state
  const home = focus?.phase ?? state.current ?? state.phases[0]?.number ?? null
  const phase = phaseNumbered(state, picked.phase ?? home)
  const focused = phase && focus?.phase === phase.number ? focus : null
  // A task of a phase that the work has left behind isn’t held on to.
  const vaskId = taskOf(phase, picked.task)?.vaskId ?? (focused ? focused.task : lastStarted(phase))
  const inFocus = focused !== null && vaskId === focused.task
  const fixed = inFocus && focused.fix !== undefined && state.fix?.phase === phase?.number
  return {
    home,
    phase,
    task: taskOf(phase, vaskId),
    inFocus,
    fix: fixed && state.fix?.n === focused.fix ? state.fix : null,
    waiting: vaskId && waiting?.phase === phase?.number && waiting?.task === vaskId ? waiting.reason : null,
  }
}

function lastStarted(phase: PhaseView | null): string | null {
  const started = phase?.tasks.filter(({ startedAt }) => startedAt) ?? []
  return started.toSorted((a, b) => Date.parse(b.startedAt!) - Date.parse(a.startedAt!))[0]?.vaskId ?? null
}
