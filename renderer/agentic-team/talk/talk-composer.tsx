/** Where the user writes to a teammate. It is made anew when a turn begins and ends, and then reads its draft again. */
import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useDraft } from '../../ui/data'
import { Button, Textarea } from '../../ui/kit'
import styles from './talk.module.css'

interface TalkComposerProps {
  teammateId: string
  name: string
  busy: boolean
  /** `giveBack` puts the words into the draft again. */
  onSend: (text: string, giveBack: () => void) => void
}

export function TalkComposer({ teammateId, name, busy, onSend }: TalkComposerProps) {
  const [draft, setDraft] = useDraft(`agentic-team.talk.${teammateId}`, '')
  const field = useRef<HTMLTextAreaElement>(null)
  const blank = !draft.trim()

  // After an answer the user goes on writing, unless they have gone elsewhere.
  useEffect(() => {
    if (!busy && document.activeElement?.contains(field.current)) {
      field.current?.focus({ preventScroll: true })
    }
  }, [busy])

  function send() {
    if (busy || blank) return
    const text = draft.trim()
    setDraft('')
    onSend(text, () => setDraft(text))
  }
  function pressed(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    send()
  }

  return (
    <div className={styles.composer}>
      <Textarea
        ref={field}
        rows={2}
        aria-label={`Message to ${name}`}
        placeholder={`Talk to ${name}…`}
        disabled={busy}
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onKeyDown={pressed}
        className={styles.field}
      />
      <Button
        variant="primary"
        icon={ArrowUp}
        aria-label="Send"
        title="Send"
        loading={busy}
        disabled={busy || blank}
        onClick={send}
      />
    </div>
  )
}
