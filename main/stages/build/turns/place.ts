// Where all turns of a phase take place: on its branch, with nobody else in the folder.

import { githubOf, type Tree } from '../../../git'
import type { Drive } from '../../common/drive'
import { inCheckout } from '../../common/turn'
import type { Stage06Memory } from '../phases/memory'
import type { PhaseRow } from '../phases/records'
import { log, ofPhase, store } from '../phases/store'
import { forgetGitError } from '../pull-request/open'
import { giveUpFix } from './pull-request'

export const inPhase = <T>(
  r: Stage06Memory,
  drive: Drive,
  row: PhaseRow,
  work: (tree: Tree) => Promise<T>,
): Promise<T> =>
  inCheckout(
    store,
    r,
    drive,
    async tree => {
      const { branch, base, warning } = tree
      if (r.checkout) r.github = (await githubOf(r.checkout).catch(() => null)) ?? r.github
      forgetGitError(r, 'Working offline')
      if (warning) r.gitError = warning
      if (row.branch !== branch || !row.startedAt)
        log(r, drive.run, { type: 'phase-start', ...ofPhase(row), branch, base })
      await giveUpFix(r, drive, row)
      return work(tree)
    },
    // Until it has begun, its branch may be that of an earlier phase with the same name.
    { ...row.api, isNew: !row.startedAt, newest: row.commits.at(-1)?.sha, after: mergesIn(r) },
  )

const mergesIn = ({ phases }: Stage06Memory): string[] =>
  phases
    .filter(({ api }) => api.status === 'merged')
    .flatMap(({ mergeSha, commits }) => mergeSha ?? commits.at(-1)?.sha ?? [])
