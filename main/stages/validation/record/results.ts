// Pictures and traces of a run, as they wait on this computer: the screen reads them here, and the run's end brings them into the
// repository.

import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { copyStageFiles, type StageFile } from '../../../git'
import type { Run } from '../../../session/records'
import { isCopy } from '../../common/documents'
import { targetOf } from '../../common/record'
import { isOpen } from '../../common/runs'
import type { Stage09Memory } from '../memory'
import { DIR, REPORT_PATH, resultsOf, resultsOfRun } from './paths'

type Place = Pick<Stage09Memory, 'project'>

/** What earlier runs have left here is in the repository, or of no use any more. */
export async function beginResults({ project }: Place, runId: string): Promise<void> {
  const own = basename(resultsOfRun(project.id, runId))
  const others = await readdir(resultsOf(project.id)).catch(() => [])
  for (const name of others) {
    if (name !== own) await rm(join(resultsOf(project.id), name), { recursive: true, force: true })
  }
}

/** `path` is the one in the repository. */
export async function writeResult(
  { project }: Place,
  runId: string,
  path: string,
  content: string | Uint8Array,
): Promise<void> {
  const place = join(resultsOfRun(project.id, runId), path)
  await mkdir(dirname(place), { recursive: true, mode: 0o700 })
  await writeFile(place, content, { mode: 0o600 })
}

/** Null: it isn't here. */
export const readResult = ({ project }: Place, runId: string, path: string): Promise<Uint8Array | null> =>
  readFile(join(resultsOfRun(project.id, runId), path)).catch(() => null)

/** By run: its results were looked for in the repository. */
const brought = new Map<string, Promise<void>>()

/** Brings the results of a run on another computer, as that one has committed them. Never fails. */
export async function bringResults(record: Stage09Memory, run: Run): Promise<void> {
  if (!record.checkout || isOpen(run)) return
  const bringing = brought.get(run.id) ?? bring(record, run)
  brought.set(run.id, bringing)
  await bringing
}

async function bring(record: Stage09Memory, run: Run): Promise<void> {
  await beginResults(record, run.id)
  const folder = resultsOfRun(record.project.id, run.id)
  await copyStageFiles(targetOf(record), DIR, folder).catch(() => {})
  // The branch may have those of another run.
  const report = await readFile(join(folder, REPORT_PATH), 'utf8').catch(() => null)
  if (report === null || record.reportText === null || !isCopy(record.reportText, report)) {
    await rm(folder, { recursive: true, force: true })
  }
}

/** For the commit. */
export async function resultFiles(
  record: Place,
  runId: string,
  paths: readonly string[],
): Promise<StageFile[]> {
  const files = await Promise.all(
    paths.map(async path => ({ path, content: await readResult(record, runId, path) })),
  )
  return files.filter(({ content }) => content !== null)
}
