// Keeps the screenshots and traces of a run in a folder on this computer. The screen reads them there, and when the run ends
// they are committed to the repository.

import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { copyStageFiles, type StageFile } from '../../../git'
import type { Run } from '../../../session/records'
import { isCopy } from '../../common/documents'
import { targetOf } from '../../common/record'
import { isOpen } from '../../common/runs'
import type { Stage09Memory } from '../memory'
import { DIR, REPORT_PATH, resultsOf, resultsOfRun } from './paths'

type ProjectOf = Pick<Stage09Memory, 'project'>

/** Deletes the results of all other runs: those that matter are in the repository. */
export async function beginResults({ project }: ProjectOf, runId: string): Promise<void> {
  const ownName = basename(resultsOfRun(project.id, runId))
  const folderNames = await readdir(resultsOf(project.id)).catch(() => [])
  for (const name of folderNames) {
    if (name !== ownName) await rm(join(resultsOf(project.id), name), { recursive: true, force: true })
  }
}

/** `path` is the file's path in the repository. */
export async function writeResult(
  { project }: ProjectOf,
  runId: string,
  path: string,
  content: string | Uint8Array,
): Promise<void> {
  const place = join(resultsOfRun(project.id, runId), path)
  await mkdir(dirname(place), { recursive: true, mode: 0o700 })
  await writeFile(place, content, { mode: 0o600 })
}

/** Null: the file isn't on this computer. */
export const readResult = ({ project }: ProjectOf, runId: string, path: string): Promise<Uint8Array | null> =>
  readFile(join(resultsOfRun(project.id, runId), path)).catch(() => null)

/** The searches for results in the repository, by the run's id. Those that have found any aren't made again. */
const searches = new Map<string, Promise<void>>()

/** Copies the results of another computer's run out of the repository. Never throws. */
export async function bringResults(record: Stage09Memory, run: Run): Promise<void> {
  if (!record.checkout || isOpen(run)) return
  const search = searches.get(run.id) ?? bringFromRepository(record, run)
  searches.set(run.id, search)
  // The repository may be out of reach, or the other computer hasn't pushed them yet.
  await search.catch(() => searches.delete(run.id))
}

/** Throws when there is nothing that could be copied. */
async function bringFromRepository(record: Stage09Memory, run: Run): Promise<void> {
  await beginResults(record, run.id)
  const folder = resultsOfRun(record.project.id, run.id)
  await copyStageFiles(targetOf(record), DIR, folder)
  // The branch may have the results of another run. They only belong to this one if its report is the same.
  const report = await readFile(join(folder, REPORT_PATH), 'utf8').catch(() => null)
  if (report === null || record.reportText === null || !isCopy(record.reportText, report)) {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The files to commit. Those that aren't there are left out. */
export async function resultFiles(
  record: ProjectOf,
  runId: string,
  paths: readonly string[],
): Promise<StageFile[]> {
  const files = await Promise.all(
    paths.map(async path => ({ path, content: await readResult(record, runId, path) })),
  )
  return files.filter(({ content }) => content !== null)
}
