// Keeps the entries of the releases in a file of this computer, for when the logs can't be read. The file has no values of variables.

import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { ReleaseEntry } from '../records'
import { entryIn, keptEntry } from './entry'

const MOST_RELEASES = 50

type Entries = Stage10Memory['entries']

const fileOf = (projectId: string) => settingsFile<Entries>(projectFile('stage10', projectId, 'index.json'))

/** The entries by the deployments' ids, in the order in which they were first written down. */
export const readIndex = (projectId: string): Entries =>
  Object.fromEntries(
    Object.entries(fileOf(projectId).read()).flatMap(([id, value]) => {
      const entry = entryIn(value, id)
      return entry ? [[id, entry]] : []
    }),
  )

/** Writes a release's entry into the file and the record. Throws when the file can't be written. */
export function remember(
  record: Pick<Stage10Memory, 'project' | 'entries'>,
  deploymentId: string,
  entry: ReleaseEntry,
): void {
  // A copy, since the steps go on changing their own entry.
  const entryToKeep = structuredClone(keptEntry(entry))
  const index = { ...readIndex(record.project.id), [deploymentId]: entryToKeep }
  fileOf(record.project.id).write(Object.fromEntries(Object.entries(index).slice(-MOST_RELEASES)))
  record.entries = { ...record.entries, [deploymentId]: entryToKeep }
}
