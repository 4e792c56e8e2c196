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
  record: Stage07Memory,
  drive: Drive,
  tree: Tree,
  { installs = true } = {},
): Promise<Place> {
  await noteCommit(record, drive.run, tree)
  const reports = await ensureReportsDir(tree.path, record.checkout?.display ?? tree.path)
  if (!reports.ok) throw new Error(reports.error.message)
  record.repo = await detect(tree.path)
  if (installs && (await installPackages(record, drive, tree))) record.repo = await detect(tree.path)
  record.repo = withLacks(record.repo, record.failedInstalls)
  return { tree, reports: reports.data }
}

export async function noteCommit(record: Stage07Memory, run: Run, { branch, head }: Tree): Promise<void> {
  const sha = await head()
  if (sha && (sha !== record.commit?.sha || branch !== record.commit.branch)) {
    log(record, run, { type: 'commit', sha, branch })
  }
}
