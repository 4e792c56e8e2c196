/** Finds what the user has changed in a document by hand and hasn’t saved. It has to be saved before an approval. */
import type { DocumentName, Stage01Phase } from '../../../../main/stages/definition/premise/records'
import { dropDraft, keptDraft, useDraft } from '../../../ui/data'

/** Kept in the browser’s storage until it is saved. */
export interface OpenEdit {
  text: string
  /** The number of the version that the user began to change. */
  base: number
  /** Sent along, so that the text isn’t saved over a newer version. */
  etag: string | null
  /** The user hasn’t changed anything yet. */
  untouched?: boolean
}

const editKey = (projectId: string, doc: DocumentName) => `edit:${projectId}:${doc}`

/** The document that the user reviews in each phase: they approve it, or have the agent change it. */
const IN_REVIEW: Partial<Record<Stage01Phase, DocumentName>> = {
  brainstorm_review: 'brainstorm.md',
  spec_review: 'SPEC.md',
}

interface UnsavedEdit extends OpenEdit {
  doc: DocumentName
  /** To be called once the text is saved. What the user has typed since is kept. */
  forget: () => void
}

export function unsavedEdit(projectId: string, phase: Stage01Phase): UnsavedEdit | null {
  const doc = IN_REVIEW[phase]
  const edit = doc && keptDraft<OpenEdit>(editKey(projectId, doc))
  if (!edit || edit.untouched) return null
  const key = editKey(projectId, doc)
  return {
    ...edit,
    doc,
    forget: () => {
      if (keptDraft<OpenEdit>(key)?.text === edit.text) dropDraft(key)
    },
  }
}

export function useHasUnsavedEdit(projectId: string, phase: Stage01Phase): boolean {
  const doc = IN_REVIEW[phase]
  // A hook needs a key in every phase. Where nothing is reviewed, what it finds doesn’t count.
  const [edit] = useDraft<OpenEdit | null>(editKey(projectId, doc ?? 'SPEC.md'), null)
  return doc !== undefined && edit !== null && !edit.untouched
}
