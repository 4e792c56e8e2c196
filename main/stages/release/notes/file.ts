// The release notes as the pipeline service keeps them, and who has written them, which only the computer of a draft knows.

import type { ReleaseNotes } from '../../../deploy/records'
import { call, path } from '../../../session'
import type { Stage10Memory } from '../memory'
import { readOwnFile, writeOwnFile } from '../record/index-file'

const FILE = 'notes.json'

export const notesPath = (projectId: string) =>
  path`/projects/${projectId}/environments/production/release-notes`

/** Where they can't be read now, those that are known stay. */
export async function readNotes(r: Pick<Stage10Memory, 'project' | 'notes' | 'drafted'>): Promise<void> {
  const [notes, draft] = await Promise.all([
    call<ReleaseNotes | null>('GET', notesPath(r.project.id)),
    readOwnFile(r.project.id, FILE),
  ])
  if (!notes.ok) return
  r.notes = notes.data
  const isAsDrafted = notes.data && draft?.body === notes.data.body && typeof draft.drafted === 'string'
  r.drafted = isAsDrafted ? String(draft?.drafted) : notes.data && 'Edited in Plovin'
}

/** After a draft: as long as the notes have this body, they are the agent's. */
export const noteDraft = (projectId: string, draft: { drafted: string; body: string }): void =>
  writeOwnFile(projectId, FILE, draft)
