// Prepares the checkout for a check or a fix: finds out what kind of project it holds, and installs its packages.

import type { Tree } from '../../../git'
import type { Run } from '../../../session/records'
import type { Drive } from '../../common/drive'
import type { Stage07Memory } from '../memory'
import { detect } from '../repository/detect'
import { ensureReportsDir } from '../repository/reports'
import { log } from '../store'
import type { Place } from './context'
import { installPackages, withInstallProblems } from './install'

/** `installs` is false for a fix: it needs no packages, and the missing ones may be the very problem that it has to fix. */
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
  record.repo = withInstallProblems(record.repo, record.failedInstalls)
  return { tree, reports: reports.data }
}

/** Logs the checkout's commit and branch when one of them has changed. */
export async function noteCommit(record: Stage07Memory, run: Run, { branch, head }: Tree): Promise<void> {
  const sha = await head()
  if (sha && (sha !== record.commit?.sha || branch !== record.commit.branch)) {
    log(record, run, { type: 'commit', sha, branch })
  }
}
