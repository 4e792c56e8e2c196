// Reads the release notes from the pipeline service. Who has written them stands only in a file of the computer on which that was done.

import { settingsFile } from '../../../core/settings-file'
import type { ReleaseNotes } from '../../../deploy/records'
import { call, path } from '../../../session'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'

interface Draft {
  /** Who has written the notes: "Edited in Plovin", or the line that names an agent. */
  drafted: string
  /** The notes themselves. Once the service has others, somebody else has changed them, and `drafted` is out of date. */
  body: string
}

const fileOf = (projectId: string) => settingsFile<Draft>(projectFile('stage10', projectId, 'notes.json'))

export const notesPath = (projectId: string) =>
  path`/projects/${projectId}/environments/production/release-notes`

/** Reads the notes into the record. If the service can't be reached, the record keeps those that it has. */
export async function readNotes(record: Pick<Stage10Memory, 'project' | 'notes' | 'drafted'>): Promise<void> {
  const notes = await call<ReleaseNotes | null>('GET', notesPath(record.project.id))
  if (!notes.ok) return
  record.notes = notes.data
  const { body, drafted } = fileOf(record.project.id).read()
  record.drafted = (notes.data?.body === body && drafted) || null
}

/** Notes down who has written the notes that were just saved. */
export const noteDraft = (projectId: string, draft: Draft): void => fileOf(projectId).write(draft)
