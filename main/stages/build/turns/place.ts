// Where all turns of a phase take place: on its branch, with nobody else in the folder.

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
      await giveUpFix(record, drive, row)
      return work(tree).catch(async error => {
        if (isTakenOver(drive.signal)) await keepApart(record, drive, row)
        throw error
      })
    },
    // Until it has begun, its branch may be that of an earlier phase with the same name.
    {
      ...row.api,
      isNew: !row.startedAt,
      mayConflict,
      knownTips: newestOf(record),
      earlierPhases: mergedPhases(record),
    },
  )

const newestOf = ({ phases }: Stage06Memory): Record<string, string> =>
  Object.fromEntries(
    phases.flatMap(({ branch, commits }) =>
      branch && commits.length ? [[branch, commits.at(-1)!.sha]] : [],
    ),
  )

/** The computer that has the run now begins anew: what is left here must not come along with a later task. */
async function keepApart(record: Stage06Memory, { env }: Drive, row: PhaseRow): Promise<void> {
  const name = `${phaseTitle(row)}, begun before another computer went on with it`
  const stash = await stashPhaseWork(phaseTarget(record, row), name, { env }).catch(() => null)
  if (stash) noteStash(record, 'what was begun on this computer', stash)
}
