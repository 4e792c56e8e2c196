// What this computer has done for each release, in a small file: it counts where the logs can't be read. No variable's value stands
// in it.

import { settingsFile } from '../../../core/settings-file'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'
import type { ReleaseEntry } from '../records'
import { entryIn, keptEntry } from './entry'

const MOST_RELEASES = 50

type Entries = Stage10Memory['entries']

const fileOf = (projectId: string) => settingsFile<Entries>(projectFile('stage10', projectId, 'index.json'))

/** In the order in which the releases were first written down. */
export const readIndex = (projectId: string): Entries =>
  Object.fromEntries(
    Object.entries(fileOf(projectId).read()).flatMap(([id, value]) => {
      const entry = entryIn(value, id)
      return entry ? [[id, entry]] : []
    }),
  )

/** Throws when it can't be kept. */
export function remember(
  record: Pick<Stage10Memory, 'project' | 'entries'>,
  deploymentId: string,
  entry: ReleaseEntry,
): void {
  // The steps go on changing theirs.
  const kept = structuredClone(keptEntry(entry))
  const index = { ...readIndex(record.project.id), [deploymentId]: kept }
  fileOf(record.project.id).write(Object.fromEntries(Object.entries(index).slice(-MOST_RELEASES)))
  record.entries = { ...record.entries, [deploymentId]: kept }
}
