/** How the screen of stage 06 names phases, tasks and commits, and finds them in the view. */
import type { PhaseView, Stage06View, TaskView } from '../../../main/stages/build/phases/records'

export const phaseTitle = ({ number, name }: Pick<PhaseView, 'number' | 'name'>) =>
  `Phase ${number} · ${name}`

/** "004" → "VASK-4". An id without a number stays what it is. */
export const taskLabel = (vaskId: string) =>
  Number.isNaN(Number(vaskId)) ? vaskId : `VASK-${Number(vaskId)}`

export const countDone = (tasks: readonly Pick<TaskView, 'status'>[]) =>
  tasks.filter(({ status }) => status === 'done').length

type Phases = Pick<Stage06View, 'phases'>

export const phaseNumbered = ({ phases }: Phases, number: number | null | undefined) =>
  phases.find(phase => phase.number === number) ?? null

/** What is merged when the phase is approved: its pull request, or the branch where it has none. */
export const mergedThing = (phase: Pick<PhaseView, 'pullRequest'> | null | undefined) =>
  phase?.pullRequest ? `PR #${phase.pullRequest.number}` : 'the phase’s branch'

export const currentPhase = (state: Phases & Pick<Stage06View, 'current'>) =>
  phaseNumbered(state, state.current)

export const taskOf = (phase: PhaseView | null, vaskId: string | null | undefined) =>
  phase?.tasks.find(task => task.vaskId === vaskId) ?? null

/** The phase's last task is done, and the work ended before the phase was ready for its review. */
export function isCutShort(state: Stage06View): boolean {
  const phase = currentPhase(state)
  return state.phase === 'review' && phase?.status === 'review' && phase.finishedAt === null
}

/** The task that a part of the view refers to, as `working` and `waiting` do: by the phase’s number and the task’s id. */
export const taskAt = (
  state: Phases,
  reference: { phase: number | null; task: string | null } | null | undefined,
) => (reference ? taskOf(phaseNumbered(state, reference.phase), reference.task) : null)

/** The task that comes next in a phase. */
export const nextTaskIn = (phase: PhaseView | null) =>
  phase?.tasks.find(({ status }) => status === 'pending' || status === 'in_progress') ?? null

/** Whether the phase has begun: before that, there is nothing to see in it. */
export const canOpen = ({ tasks, status }: PhaseView) => tasks.length > 0 || status !== 'pending'
