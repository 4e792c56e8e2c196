// Where all turns of a phase take place: on its branch, with nobody else in the folder.

import { githubOf, stashPhaseWork, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import { isTakenOver } from '../../common/work'
import type { Stage06Memory } from '../phases/memory'
import { mergesIn, phaseTitle } from '../phases/progress'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { forgetGitError, noteGitError, phaseTarget } from '../pull-request/open'
import { keptInStash } from './frame'
import { giveUpFix } from './pull-request'

export const inPhase = <T>(
  r: Stage06Memory,
  drive: Drive,
  row: PhaseRow,
  work: (tree: Tree) => Promise<T>,
  { mayConflict = false } = {},
): Promise<T> =>
  inCheckout(
    store,
    r,
    drive,
    async tree => {
      const { branch, base, warning } = tree
      if (r.checkout) r.github = (await githubOf(r.checkout).catch(() => null)) ?? r.github
      forgetGitError(r, 'offline')
      if (warning) noteGitError(r, warning, 'offline')
      if (row.branch !== branch || !row.startedAt) {
        log(r, drive.run, { type: 'phase-start', ...ofPhase(row), branch, base })
      }
      await giveUpFix(r, drive, row)
      return work(tree).catch(async error => {
        if (isTakenOver(drive.signal)) await keepApart(r, drive, row)
        throw error
      })
    },
    // Until it has begun, its branch may be that of an earlier phase with the same name.
    { ...row.api, isNew: !row.startedAt, mayConflict, known: newestOf(r), after: mergesIn(r) },
  )

const newestOf = ({ phases }: Stage06Memory): Record<string, string> =>
  Object.fromEntries(
    phases.flatMap(({ branch, commits }) =>
      branch && commits.length ? [[branch, commits.at(-1)!.sha]] : [],
    ),
  )

/** The computer that has the run now begins anew: what is left here must not come along with a later task. */
async function keepApart(r: Stage06Memory, { env }: Drive, row: PhaseRow): Promise<void> {
  const name = `${phaseTitle(row)}, begun before another computer went on with it`
  const stash = await stashPhaseWork(phaseTarget(r, row), name, { env }).catch(() => null)
  if (stash) keptInStash(r, 'what was begun on this computer', stash)
}
