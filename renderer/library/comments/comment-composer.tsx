/** Where a comment or a reply is written. What was typed is kept until it is sent or canceled. */
import { type KeyboardEvent, useId } from 'react'
import { useDraft } from '../../ui/data'
import { Button, Textarea } from '../../ui/kit'
import styles from './comments.module.css'

interface CommentComposerProps {
  label: 'Comment' | 'Reply'
  /** The same for the same place, or the text of one would appear in another. */
  draftKey: string
  quote?: string | null
  busy: boolean
  onSubmit: (text: string) => Promise<boolean>
  onCancel: () => void
}

/** The focus alone would leave the buttons out of sight at the end of a narrow pane. */
const show = (form: HTMLFormElement | null) => form?.scrollIntoView({ block: 'nearest' })

export function CommentComposer({ label, draftKey, quote, busy, onSubmit, onCancel }: CommentComposerProps) {
  const id = useId()
  const [text, setText] = useDraft(`comment:${draftKey}`, '')
  const blank = !text.trim()

  const submit = async () => {
    if (!blank && !busy && (await onSubmit(text.trim()))) setText('')
  }
  function pressed(event: KeyboardEvent) {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void submit()
    else if (event.key === 'Escape' && !event.nativeEvent.isComposing) onCancel()
    else return
    event.preventDefault()
  }

  return (
    <form
      ref={show}
      aria-labelledby={id}
      className={styles.composer}
      onSubmit={event => {
        event.preventDefault()
        void submit()
      }}
    >
      <span id={id} className={styles.unseen}>
        {label}
      </span>
      {quote && <blockquote className={styles.quote}>{quote}</blockquote>}
      <Textarea
        autoFocus
        rows={3}
        aria-labelledby={id}
        placeholder={label === 'Reply' ? 'Write a reply…' : 'Write a comment…'}
        // What is typed now would be lost with the answer.
        readOnly={busy}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={pressed}
      />
      <div className={styles.composerActions}>
        <Button
          size="sm"
          variant="ghost"
          disabled={busy}
          onClick={() => {
            setText('')
            onCancel()
          }}
        >
          Cancel
        </Button>
        <Button size="sm" variant="primary" type="submit" loading={busy} disabled={blank}>
          {label}
        </Button>
      </div>
    </form>
  )
}
