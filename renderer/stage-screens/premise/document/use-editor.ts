/**
 * Lets the user change a document by hand. What they type outlives a restart until it is saved. A text that was given up
 * without being saved, by “Cancel” or for a newer version of the document, can be brought back.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Failure, Result } from '../../../../main/core/result'
import type { EditorDocument } from '../../../../main/stages/definition/premise/records'
import { useDraft } from '../../../ui/data'
import type { OpenEdit } from './open-edit'

export interface DocumentEdit {
  open: () => Promise<Result<EditorDocument>>
  /** Answers why the text wasn’t saved, or null when it was. */
  save: (content: string, etag: string | null) => Promise<Failure | null>
  /** Why the document can’t be edited now. Null: it can. */
  unavailable: string | null
}

interface State {
  /** Names the document that the state belongs to. It is forgotten when another document is shown. */
  key: string
  busy: 'opening' | 'saving' | null
  error: { conflict: boolean; message: string } | null
  /** The text that has just become the newest version. */
  savedText: string | null
}

interface EditorOptions {
  /** Names the project and the document. */
  key: string
  /** The newest version’s text, as far as it is known. */
  current: string | null
  /** `current` was read just now, and isn’t only remembered from an earlier time. */
  isUpToDate: boolean
}

export function useEditor(edit: DocumentEdit | null, { key, current, isUpToDate }: EditorOptions) {
  const [storedDraft, setDraft] = useDraft<OpenEdit | null>(`edit:${key}`, null)
  /** The key of the document whose draft is open. */
  const [openKey, setOpenKey] = useState<string | null>(null)
  const draft = openKey === key ? storedDraft : null
  const openStoredDraft = useEffectEvent(() => {
    // If the application ended right after saving, the draft is still there and says the same as the document.
    if (storedDraft?.text === current) setDraft(null)
    setOpenKey(key)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a document's draft is opened once
  useEffect(() => {
    if (isUpToDate) openStoredDraft()
  }, [isUpToDate, key])

  /** The last text that was given up without being saved. */
  const [replacedText, setReplacedText] = useDraft<string | null>(`edit-aside:${key}`, null)
  const idle: State = { key, busy: null, error: null, savedText: null }
  const [state, setState] = useState(idle)
  const { busy, error, savedText } = state.key === key ? state : idle

  const keepReplacedText = () => {
    if (draft && draft.text !== current) setReplacedText(draft.text)
  }

  return {
    draft,
    replacedText,
    busy,
    error,
    savedText,
    type: (text: string) => draft && setDraft({ ...draft, text, untouched: text === current }),
    /** Begins a draft with the newest version of the document. */
    async open() {
      if (!edit) return
      setState({ ...idle, busy: 'opening', error })
      const answer = await edit.open()
      if (!answer.ok) {
        return setState({ ...idle, error: { conflict: false, message: answer.error.message } })
      }
      keepReplacedText()
      const { content, version, etag } = answer.data
      setDraft({ text: content, base: version, etag, untouched: true })
      setState(idle)
    },
    async save() {
      if (!edit || !draft) return
      setState({ ...idle, busy: 'saving' })
      const refusal = await edit.save(draft.text, draft.etag)
      if (refusal) {
        const { code, message } = refusal
        return setState({ ...idle, error: { conflict: code === 'conflict', message } })
      }
      setDraft(null)
      setReplacedText(null)
      setState({ ...idle, savedText: draft.text })
    },
    cancel() {
      keepReplacedText()
      setDraft(null)
      setState(idle)
    },
    /** Swaps the draft for the text that was given up. */
    bringBack() {
      if (!draft || replacedText === null) return
      setReplacedText(draft.text === current ? null : draft.text)
      setDraft({ ...draft, text: replacedText, untouched: false })
    },
  }
}

export type Editor = ReturnType<typeof useEditor>
