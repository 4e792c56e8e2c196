// What this computer has done for each release, in a small file: it counts where the logs can't be read. No variable's value stands
// in it.

import { mkdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { replaceFile } from '../../../core/replace-file'
import { shell } from '../../../core/shell'
import { isObject, parseJson } from '../../common/text'
import { fileNameOf } from '../../test-deploy/setup/store'
import type { Stage10Memory } from '../memory'
import type { ReleaseEntry } from '../records'
import { FOLDER } from '../setup/store'
import { entryIn, keptEntry } from './entry'

const MOST_RELEASES = 50

type Entries = Stage10Memory['entries']

/** Of the stage, for a project. */
export const ownFile = (projectId: string, ending: string): string =>
  join(shell().app.path('userData'), fileNameOf(projectId, ending, FOLDER))

/** Null: there is none, or none that can be read. */
export async function readOwnFile(
  projectId: string,
  ending: string,
): Promise<Record<string, unknown> | null> {
  const written = parseJson(await readFile(ownFile(projectId, ending), 'utf8').catch(() => ''))
  return isObject(written) ? written : null
}

/** Throws when it can't be kept. */
export function writeOwnFile(projectId: string, ending: string, value: object): void {
  const file = ownFile(projectId, ending)
  mkdirSync(dirname(file), { recursive: true })
  replaceFile(file, JSON.stringify(value, null, 2), 0o600)
}

const INDEX = 'index.json'

/** In the order in which the releases were first written down. */
export async function readIndex(projectId: string): Promise<Entries> {
  const written = Object.entries((await readOwnFile(projectId, INDEX)) ?? {})
  return Object.fromEntries(
    written.flatMap(([id, value]) => {
      const entry = entryIn(value, id)
      return entry ? [[id, entry]] : []
    }),
  )
}

/** Throws when it can't be kept. */
export async function remember(
  r: Pick<Stage10Memory, 'project' | 'entries'>,
  deploymentId: string,
  entry: ReleaseEntry,
): Promise<void> {
  // The steps go on changing theirs.
  const kept = structuredClone(keptEntry(entry))
  const index = await readIndex(r.project.id)
  index[deploymentId] = kept
  writeOwnFile(r.project.id, INDEX, Object.fromEntries(Object.entries(index).slice(-MOST_RELEASES)))
  r.entries = { ...r.entries, [deploymentId]: kept }
}
