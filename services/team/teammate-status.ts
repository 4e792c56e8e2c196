// How an AI teammate stands, told from its assignments.

import { makes } from '../../common/stage-kinds'
import type { WaitsFor } from '../../common/waits-for'
import type { StageKind } from '../../main/session/records'
import type { Assignment, AssignmentStatus, StagesOwned, Teammate } from '../../main/team/records'

/** A teammate with something that waits for a person is waiting, whatever else is under way: there help is due. */
const ORDER: readonly AssignmentStatus[] = ['waiting_on_human', 'working', 'queued']
const STATUS: Partial<Record<AssignmentStatus, Teammate['status']>> = {
  waiting_on_human: 'waiting',
  working: 'working',
}

/** What it is on: the oldest of its most pressing ones. */
export const currentAssignment = (assignments: readonly Assignment[]): Assignment | null =>
  ORDER.flatMap(status => assignments.filter(each => each.status === status))[0] ?? null

export const statusOf = (current: Assignment | null): Teammate['status'] =>
  (current && STATUS[current.status]) ?? 'idle'

const WAYS: Partial<Record<WaitsFor, Teammate['primaryAction']>> = {
  connections: 'open_tool',
  repair: 'open_tool',
  assignment: 'assign',
}

/** Where the help is that it waits for. */
function wayTo({ waitsFor }: Assignment, kind: StageKind | null): Teammate['primaryAction'] {
  return WAYS[waitsFor ?? 'stage'] ?? (makes(kind, 'documents') ? 'open_spec' : 'open_run')
}

/** The one thing that helps it on now. `isForOthers`: it waits for somebody else than who asks. */
export function primaryAction(
  owns: StagesOwned,
  current: Assignment | null,
  { kind = null, isForOthers = false }: { kind?: StageKind | null; isForOthers?: boolean } = {},
): Teammate['primaryAction'] {
  if (current?.status === 'waiting_on_human') {
    const way = wayTo(current, kind)
    return isForOthers && way.startsWith('open_') && way !== 'open_tool' ? 'nudge' : way
  }
  if (current?.status === 'working') return current.runId ? 'open_run' : 'pause'
  // Who owns no stage can't be given one.
  return owns === 'all' || owns.length ? 'assign' : 'pause'
}
