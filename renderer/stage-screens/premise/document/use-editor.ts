/**
 * A document that the user is changing by hand. The text is kept until it is saved, and also afterwards when it had to
 * give way: to “Cancel”, or to a version that somebody else has made meanwhile.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Failure, Result } from '../../../../main/core/result'
import type { EditorDocument } from '../../../../main/stages/definition/premise/records'
import { useDraft } from '../../../ui/data'
import type { OpenEdit } from './open-edit'

export interface DocumentEdit {
  open: () => Promise<Result<EditorDocument>>
  /** Why it wasn’t saved, or null. */
  save: (content: string, etag: string | null) => Promise<Failure | null>
  /** Why the document can’t be edited now. */
  unavailable: string | null
}

interface State {
  /** The document that it is about. */
  key: string
  busy: 'opening' | 'saving' | null
  error: { conflict: boolean; message: string } | null
  /** The text that has just become the newest version. */
  saved: string | null
}

/** `known`: `current` is what the document says now, and not only what it said at an earlier time. */
export function useEditor(edit: DocumentEdit | null, key: string, current: string | null, known: boolean) {
  const [kept, setDraft] = useDraft<OpenEdit | null>(`edit:${key}`, null)
  /** The document whose draft is open. */
  const [opened, setOpened] = useState<string | null>(null)
  const draft = opened === key ? kept : null
  const openKept = useEffectEvent(() => {
    // The application may have ended before it forgot what had just been saved.
    if (kept?.text === current) setDraft(null)
    setOpened(key)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: a document's draft is opened once
  useEffect(() => {
    if (known) openKept()
  }, [known, key])
  /** A text that had to give way. */
  const [aside, setAside] = useDraft<string | null>(`edit-aside:${key}`, null)
  const idle: State = { key, busy: null, error: null, saved: null }
  const [state, setState] = useState(idle)
  const { busy, error, saved } = state.key === key ? state : idle

  const putAside = () => {
    if (draft && draft.text !== current) setAside(draft.text)
  }
  return {
    draft,
    aside,
    busy,
    error,
    saved,
    type: (text: string) => draft && setDraft({ ...draft, text, untouched: text === current }),
    async open() {
      if (!edit) return
      setState({ ...idle, busy: 'opening', error })
      const answer = await edit.open()
      if (!answer.ok) {
        return setState({ ...idle, error: { conflict: false, message: answer.error.message } })
      }
      putAside()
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
      setAside(null)
      setState({ ...idle, saved: draft.text })
    },
    cancel() {
      putAside()
      setDraft(null)
      setState(idle)
    },
    /** Changes places with the text that had to give way. */
    bringBack() {
      if (!draft || aside === null) return
      setAside(draft.text === current ? null : draft.text)
      setDraft({ ...draft, text: aside, untouched: false })
    },
  }
}

export type Editor = ReturnType<typeof useEditor>
