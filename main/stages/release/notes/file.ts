// The release notes as the pipeline service keeps them, and who has written them, which only their computer knows.

import { settingsFile } from '../../../core/settings-file'
import type { ReleaseNotes } from '../../../deploy/records'
import { call, path } from '../../../session'
import { projectFile } from '../../common/project-file'
import type { Stage10Memory } from '../memory'

interface Draft {
  drafted: string
  body: string
}

const fileOf = (projectId: string) => settingsFile<Draft>(projectFile('stage10', projectId, 'notes.json'))

export const notesPath = (projectId: string) =>
  path`/projects/${projectId}/environments/production/release-notes`

/** Where they can't be read now, those that are known stay. */
export async function readNotes(record: Pick<Stage10Memory, 'project' | 'notes' | 'drafted'>): Promise<void> {
  const notes = await call<ReleaseNotes | null>('GET', notesPath(record.project.id))
  if (!notes.ok) return
  record.notes = notes.data
  const { body, drafted } = fileOf(record.project.id).read()
  record.drafted = (notes.data?.body === body && drafted) || null
}

/** Once they are saved: it counts as long as they have this body. */
export const noteDraft = (projectId: string, draft: Draft): void => fileOf(projectId).write(draft)
