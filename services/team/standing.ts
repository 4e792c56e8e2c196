// How an AI teammate stands, told from its assignments.

import type { Assignment, AssignmentStatus, StagesOwned, Teammate } from '../../main/team/records'

/** Whoever has something that waits for a person is waiting, whatever else is under way: that is where help is due. */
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

/** The one thing that helps it on now. */
export function primaryAction(owns: StagesOwned, current: Assignment | null): Teammate['primaryAction'] {
  switch (statusOf(current)) {
    case 'waiting':
      return current?.waitingReason?.startsWith('Connect ') ? 'open_tool' : 'nudge'
    case 'working':
      return current?.runId ? 'open_run' : 'pause'
    case 'idle':
      // Who owns no stage can't be given one.
      return owns === 'all' || owns.length ? 'assign' : 'pause'
  }
}
