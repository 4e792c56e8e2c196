/**
 * The word that is typed before anything goes to production. It holds for what the dialog shows and nothing else: when
 * that changes, the word is gone and has to be typed again. It is kept nowhere.
 */
import { useState } from 'react'
import { CONFIRM_WORD } from '../../../../common/deployments'
import type { Failure } from '../../../../main/core/result'
import { InlineAlert, reveal, TextEntry } from '../../../ui/kit'
import styles from './dialogs.module.css'

/** What the word is typed for. */
interface Confirmed {
  /** Names it to the main process. */
  mark: string
  version: string
}

interface Confirmation<Shown extends Confirmed> {
  shown: Shown
  /** The word is there. */
  isGiven: boolean
  /** Sends the word for what is shown; meanwhile nothing changes that. */
  give: (send: (word: string, mark: string) => Promise<Failure | null>) => Promise<Failure | null>
  field: FieldState
}

interface FieldState {
  word: string
  setWord: (word: string) => void
  /** Why the word has to be typed again. */
  changed: string | null
}

export function useConfirmation<Shown extends Confirmed>(now: Shown): Confirmation<Shown> {
  const [shown, setShown] = useState(now)
  const [word, setWord] = useState('')
  const [changed, setChanged] = useState<string | null>(null)
  const [sending, setSending] = useState(false)

  if (!sending && JSON.stringify(now) !== JSON.stringify(shown)) {
    setShown(now)
    setWord('')
    setChanged(
      now.version === shown.version
        ? 'What this changes for production is different now.'
        : `It was ${shown.version} when this opened, and is ${now.version} now.`,
    )
  }

  return {
    shown,
    isGiven: word === CONFIRM_WORD,
    async give(send) {
      setSending(true)
      const refusal = await send(word, shown.mark)
      if (refusal) setSending(false)
      return refusal
    },
    field: { word, setWord, changed },
  }
}

export const ConfirmField = ({ word, setWord, changed }: FieldState) => (
  <>
    {changed && (
      <InlineAlert ref={reveal} role="alert" tone="warning">
        {changed} Look at it, then type {CONFIRM_WORD} again.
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
