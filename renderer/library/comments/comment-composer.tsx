/** Where a comment or a reply is written. What was typed is kept until it is sent or Cancel is clicked: Escape only closes. */
import { type KeyboardEvent, useId } from 'react'
import { useDraft } from '../../ui/data'
import { Button, Textarea } from '../../ui/kit'
import styles from './comments.module.css'

interface CommentComposerProps {
  label: 'Comment' | 'Reply'
  /** Names the place that the comment is about. What was typed is kept under this key. */
  draftKey: string
  quote?: string | null
  busy: boolean
  onSubmit: (text: string) => Promise<boolean>
  onCancel: () => void
}

/** The focus only brings the text field into sight. In a low pane, the buttons below it would stay hidden. */
const scrollIntoSight = (form: HTMLFormElement | null) => form?.scrollIntoView({ block: 'nearest' })

export function CommentComposer({ label, draftKey, quote, busy, onSubmit, onCancel }: CommentComposerProps) {
  const id = useId()
  const [text, setText] = useDraft(`comment:${draftKey}`, '')
  const isBlank = !text.trim()

  const submit = async () => {
    if (isBlank || busy) return
    const isAdded = await onSubmit(text.trim())
    if (isAdded) setText('')
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) void submit()
    else if (event.key === 'Escape' && !event.nativeEvent.isComposing) onCancel()
    else return
    event.preventDefault()
  }

  return (
    <form
      ref={scrollIntoSight}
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
        // The field is emptied when the comment is saved, and with it anything that was typed meanwhile.
        readOnly={busy}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={onKeyDown}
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
        <Button size="sm" variant="primary" type="submit" loading={busy} disabled={isBlank}>
          {label}
        </Button>
      </div>
    </form>
  )
}
