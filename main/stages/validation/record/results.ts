// Pictures and traces of a run, as they wait on this computer: the screen reads them here, and the run's end brings them into the
// repository.

import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { StageFile } from '../../../git'
import type { Stage09Memory } from '../memory'
import { resultsOf, resultsOfRun } from './paths'

type Place = Pick<Stage09Memory, 'project'>

/** What earlier runs have left here is in the repository, or of no use any more. */
export async function beginResults({ project }: Place, runId: string): Promise<void> {
  const own = basename(resultsOfRun(project.id, runId))
  const others = await readdir(resultsOf(project.id)).catch(() => [])
  for (const name of others)
    if (name !== own) await rm(join(resultsOf(project.id), name), { recursive: true, force: true })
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

/** For the commit. */
export async function resultFiles(r: Place, runId: string, paths: readonly string[]): Promise<StageFile[]> {
  const files = await Promise.all(
    paths.map(async path => ({ path, content: await readResult(r, runId, path) })),
  )
  return files.filter(({ content }) => content !== null)
}
