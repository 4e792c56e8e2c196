/**
 * The word that the user types before anything goes to production. It confirms exactly what the dialog shows: when that
 * changes, the field is emptied and the word has to be typed again.
 */
import { useState } from 'react'
import { CONFIRM_WORD } from '../../../../common/deployments'
import type { Failure } from '../../../../main/core/result'
import { InlineAlert, keepInView, TextEntry } from '../../../ui/kit'
import styles from './dialogs.module.css'

/** What the word confirms: all that the dialog shows of the release. */
interface ConfirmedContent {
  /** Stands for the content in the main process, which refuses the release when there is something newer. */
  mark: string
  version: string
}

interface Confirmation<Shown extends ConfirmedContent> {
  /** What the dialog has to show. */
  shown: Shown
  isWordTyped: boolean
  /** Sends the word. Meanwhile, `shown` stays as it is. */
  confirm: (send: (word: string, mark: string) => Promise<Failure | null>) => Promise<Failure | null>
  field: FieldState
}

interface FieldState {
  word: string
  setWord: (word: string) => void
  /** Why the word has to be typed again. Null: it hasn’t. */
  changeNote: string | null
}

export function useConfirmation<Shown extends ConfirmedContent>(current: Shown): Confirmation<Shown> {
  const [shown, setShown] = useState(current)
  const [word, setWord] = useState('')
  const [changeNote, setChangeNote] = useState<string | null>(null)
  const [isSending, setSending] = useState(false)

  if (!isSending && JSON.stringify(current) !== JSON.stringify(shown)) {
    setShown(current)
    setWord('')
    setChangeNote(
      current.version === shown.version
        ? 'What this changes for production is different now.'
        : `It was ${shown.version} when this opened, and is ${current.version} now.`,
    )
  }

  return {
    shown,
    isWordTyped: word === CONFIRM_WORD,
    async confirm(send) {
      setSending(true)
      const refusal = await send(word, shown.mark)
      if (refusal) setSending(false)
      return refusal
    },
    field: { word, setWord, changeNote },
  }
}

export const ConfirmField = ({ word, setWord, changeNote }: FieldState) => (
  <>
    {changeNote && (
      <InlineAlert ref={keepInView} role="alert" tone="warning">
        {changeNote} Look at it, then type {CONFIRM_WORD} again.
      </InlineAlert>
    )}
    <TextEntry
      label={`Type ${CONFIRM_WORD} to confirm`}
      autoFocus
      className={styles.word}
      value={word}
      onChange={setWord}
    />
  </>
)
