/** The text of a document that the user is changing by hand and hasn’t saved: whatever is asked of the document needs it. */
import type { DocumentName, Stage01Phase } from '../../../../main/stages/definition/premise/records'
import { dropDraft, keptDraft, useDraft } from '../../../ui/data'

export interface OpenEdit {
  text: string
  /** The version that it began as. */
  base: number
  etag: string | null
  /** The text is still what that version says. */
  untouched?: boolean
}

const editKey = (projectId: string, doc: DocumentName) => `edit:${projectId}:${doc}`

/** What is up for approval, or for changes by the agent. */
const IN_REVIEW: Partial<Record<Stage01Phase, DocumentName>> = {
  brainstorm_review: 'brainstorm.md',
  spec_review: 'SPEC.md',
}

interface UnsavedEdit extends OpenEdit {
  doc: DocumentName
  saved: () => void
}

export function unsavedEdit(projectId: string, phase: Stage01Phase): UnsavedEdit | null {
  const doc = IN_REVIEW[phase]
  const edit = doc && keptDraft<OpenEdit>(editKey(projectId, doc))
  if (!edit || edit.untouched) return null
  const key = editKey(projectId, doc)
  // What was typed since isn't part of what was saved.
  return {
    ...edit,
    doc,
    saved: () => {
      if (keptDraft<OpenEdit>(key)?.text === edit.text) dropDraft(key)
    },
  }
}

export function useHasUnsavedEdit(projectId: string, phase: Stage01Phase): boolean {
  const doc = IN_REVIEW[phase]
  const [edit] = useDraft<OpenEdit | null>(editKey(projectId, doc ?? 'SPEC.md'), null)
  return doc !== undefined && edit !== null && !edit.untouched
}
