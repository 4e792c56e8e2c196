// Brings the checkout to a phase's branch for an agent's turn, and keeps everybody else out of the folder meanwhile.

import { githubOf, stashPhaseWork, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import { isTakenOver } from '../../common/work'
import type { Stage06Memory } from '../phases/memory'
import { mergedPhases, phaseTitle } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { forgetGitError, noteGitError, phaseTarget } from '../pull-request/open'
import { noteStash } from './frame'
import { giveUpFix } from './pull-request'

/** `mayConflict`: the work is there to solve a conflict with what others have pushed, so such a conflict doesn't end it. */
export const onPhaseBranch = <T>(
  record: Stage06Memory,
  drive: Drive,
  row: PhaseRow,
  work: (tree: Tree) => Promise<T>,
  { mayConflict = false } = {},
): Promise<T> =>
  inCheckout(
    store,
    record,
    drive,
    async tree => {
      const { branch, base, warning } = tree
      if (record.checkout) {
        record.github = (await githubOf(record.checkout).catch(() => null)) ?? record.github
      }
      forgetGitError(record, 'offline')
      if (warning) noteGitError(record, warning, 'offline')
      if (row.branch !== branch || !row.startedAt) {
        log(record, drive.run, { type: 'phase-start', ...ofPhase(row), branch, base })
      }

      // An earlier fix may have been cut off with the application. What it left in the folder mustn't get into the next commit.
      await giveUpFix(record, drive, row)
      return work(tree).catch(async error => {
        if (isTakenOver(drive.signal)) await keepApart(record, drive, row)
        throw error
      })
    },
    {
      ...row.api,
      // A branch with its name may be there already: that of an earlier phase.
      isNew: !row.startedAt,
      mayConflict,
      knownTips: newestCommits(record),
      earlierPhases: mergedPhases(record),
    },
  )

/** The newest commit of each phase's branch, by the branch's name. */
const newestCommits = ({ phases }: Stage06Memory): Record<string, string> =>
  Object.fromEntries(
    phases.flatMap(({ branch, commits }) =>
      branch && commits.length ? [[branch, commits.at(-1)!.sha]] : [],
    ),
  )

/**
 * Puts away what was begun here when another computer has taken over. It begins anew, so this must not come along with a later
 * task.
 */
async function keepApart(record: Stage06Memory, { env }: Drive, row: PhaseRow): Promise<void> {
  const name = `${phaseTitle(row)}, begun before another computer went on with it`
  const stash = await stashPhaseWork(phaseTarget(record, row), name, { env }).catch(() => null)
  if (stash) noteStash(record, 'what was begun on this computer', stash)
}
