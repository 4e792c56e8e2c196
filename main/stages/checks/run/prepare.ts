// Gets the folder ready for a check or a fix: what is in it, and the product's own packages.

import type { Tree } from '../../../git'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import type { Stage07Memory } from '../memory'
import { detect } from '../repository/detect'
import { ensureReportsDir } from '../repository/reports'
import { log } from '../store'
import type { Place } from './context'
import { installPackages, withLacks } from './install'

/** `installs`: a fix needs no packages, and may be there to bring them. */
export async function prepare(
  r: Stage07Memory,
  drive: Drive,
  tree: Tree,
  { installs = true } = {},
): Promise<Place> {
  await noteCommit(r, drive.run, tree)
  const reports = await ensureReportsDir(tree.path, r.checkout?.display ?? tree.path)
  if (!reports.ok) throw new Error(reports.error.message)
  r.repo = await detect(tree.path)
  if (installs && (await installPackages(r, drive, tree))) r.repo = await detect(tree.path)
  r.repo = withLacks(r.repo, r.lacks)
  return { tree, reports: reports.data }
}

export async function noteCommit(r: Stage07Memory, run: Run, { branch, head }: Tree): Promise<void> {
  const sha = await head()
  if (sha && (sha !== r.commit?.sha || branch !== r.commit.branch)) {
    log(r, run, { type: 'commit', sha, branch })
  }
}
