// What a click on "Approve" would approve: these results, of this code, with these decisions about what was found.

import type { UsersFile } from '../../../common/own-work'
import { newestRun } from '../common/record'
import { stagePhase } from './gate'
import type { Stage07Memory } from './memory'

/** Files that stay out without a question are no part of this: an editor may make one at any moment. */
export const filesInQuestion = ({ usersFiles }: Pick<Stage07Memory, 'usersFiles'>): UsersFile[] =>
  usersFiles.filter(({ asks, belongs }) => asks || belongs)

/**
 * Null: there is nothing that could be approved now. When any of the `pieces` has changed since the user looked, their click is refused.
 */
export function approves(record: Stage07Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(record)
  if (!run || stagePhase(record) !== 'ready') return null

  const results = record.checks.map(({ id, attempt, status, code, findings }) => [
    id,
    attempt,
    status,
    // The code that was checked is the current one: `stagePhase` isn't "ready" otherwise.
    code,
    findings.map(finding => [finding.id, finding.resolution, finding.resolutionReason]),
  ])
  // The approval commits the files that nobody has committed, and `pending` names them. Of the user's own, they choose.
  return { what: `Run #${run.number}`, pieces: [run.id, results, record.pending, filesInQuestion(record)] }
}
