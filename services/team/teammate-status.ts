// What an AI teammate is doing, and what would help it on, as its assignments say.

import { makes } from '../../common/stage-kinds'
import type { WaitsFor } from '../../common/waits-for'
import type { StageKind } from '../../main/session/records'
import type { Assignment, AssignmentStatus, StagesOwned, Teammate } from '../../main/team/records'

/** Work that waits for a person comes before work that is under way: there, somebody has to help. */
const MOST_PRESSING_FIRST: readonly AssignmentStatus[] = ['waiting_on_human', 'working', 'queued']
/** With any other assignment, or none, a teammate is idle. */
const TEAMMATE_STATUS: Partial<Record<AssignmentStatus, Teammate['status']>> = {
  waiting_on_human: 'waiting',
  working: 'working',
}

/** The one that a teammate shows: the oldest of its most pressing assignments. Null: all are done. */
export const currentAssignment = (assignments: readonly Assignment[]): Assignment | null =>
  MOST_PRESSING_FIRST.flatMap(status => assignments.filter(each => each.status === status))[0] ?? null

export const statusOf = (current: Assignment | null): Teammate['status'] =>
  (current && TEAMMATE_STATUS[current.status]) ?? 'idle'

/** What helps an assignment that waits for this. In all other cases, its stage has to be opened. */
const ACTION_FOR: Partial<Record<WaitsFor, Teammate['primaryAction']>> = {
  connections: 'open_tool',
  repair: 'open_tool',
  assignment: 'assign',
}

function actionThatHelps({ waitsFor }: Assignment, kind: StageKind | null): Teammate['primaryAction'] {
  const action = ACTION_FOR[waitsFor ?? 'stage']
  if (action) return action
  return makes(kind, 'documents') ? 'open_spec' : 'open_run'
}

/**
 * The button that a teammate shows. `kind` is that of its current stage. `isForOthers` says that it waits for
 * somebody else than the person who looks: they can only remind the other one.
 */
export function primaryAction(
  owns: StagesOwned,
  current: Assignment | null,
  { kind = null, isForOthers = false }: { kind?: StageKind | null; isForOthers?: boolean } = {},
): Teammate['primaryAction'] {
  if (current?.status === 'waiting_on_human') {
    const action = actionThatHelps(current, kind)
    const opensStage = action === 'open_spec' || action === 'open_run'
    return isForOthers && opensStage ? 'nudge' : action
  }
  if (current?.status === 'working') return current.runId ? 'open_run' : 'pause'
  // A teammate that owns no stage can't be given one.
  return owns === 'all' || owns.length ? 'assign' : 'pause'
}
