/**
 * A document that the user is changing by hand. The text is kept until it is saved, and also afterwards when it had to
 * give way: to “Cancel”, or to a version that somebody else has made meanwhile.
 */
import { useState } from 'react'
import type { Failure, Result } from '../../../../main/core/result'
import type { EditorDocument } from '../../../../main/stages/definition/premise/records'
import { useDraft } from '../../../ui/data'

export interface DocumentEdit {
  open: () => Promise<Result<EditorDocument>>
  /** Why it wasn’t saved, or null. */
  save: (content: string, etag: string | null) => Promise<Failure | null>
  /** Why the document can’t be edited now. */
  unavailable: string | null
}

interface Draft {
  text: string
  /** The version that it began as. */
  base: number
  etag: string | null
}

export function useEditor(edit: DocumentEdit | null, key: string, current: string | null) {
  const [draft, setDraft] = useDraft<Draft | null>(`edit:${key}`, null)
  /** A text that had to give way. */
  const [aside, setAside] = useDraft<string | null>(`edit-aside:${key}`, null)
  const [busy, setBusy] = useState<'opening' | 'saving' | null>(null)
  const [error, setError] = useState<{ conflict: boolean; message: string } | null>(null)

  const putAside = () => {
    if (draft && draft.text !== current) setAside(draft.text)
  }
  return {
    draft,
    aside,
    busy,
    error,
    type: (text: string) => draft && setDraft({ ...draft, text }),
    async open() {
      if (!edit) return
      setBusy('opening')
      const answer = await edit.open()
      setBusy(null)
      if (!answer.ok) return setError({ conflict: false, message: answer.error.message })
      putAside()
      const { content, version, etag } = answer.data
      setDraft({ text: content, base: version, etag })
      setError(null)
    },
    async save() {
      if (!edit || !draft) return
      setBusy('saving')
      const refusal = await edit.save(draft.text, draft.etag)
      setBusy(null)
      if (refusal) return setError({ conflict: refusal.code === 'conflict', message: refusal.message })
      setDraft(null)
      setAside(null)
      setError(null)
    },
    cancel() {
      putAside()
      setDraft(null)
      setError(null)
    },
    /** Changes places with the text that had to give way. */
    bringBack() {
      if (!draft || aside === null) return
      setAside(draft.text === current ? null : draft.text)
      setDraft({ ...draft, text: aside })
    },
  }
}

export type Editor = ReturnType<typeof useEditor>
