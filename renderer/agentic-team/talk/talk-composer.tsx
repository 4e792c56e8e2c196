/**
 * Where the user writes to an AI teammate. The drawer makes it anew when a turn begins or ends: then it reads the draft
 * again, which has the text of a message that couldn't be sent.
 */
import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef } from 'react'
import { useDraft } from '../../ui/data'
import { Button, Textarea } from '../../ui/kit'
import styles from './talk.module.css'

interface TalkComposerProps {
  teammateId: string
  name: string
  busy: boolean
  /** `giveBack` puts the text into the draft again, for a message that couldn't be sent. */
  onSend: (text: string, giveBack: () => void) => void
}

export function TalkComposer({ teammateId, name, busy, onSend }: TalkComposerProps) {
  const [draft, setDraft] = useDraft(`agentic-team.talk.${teammateId}`, '')
  const field = useRef<HTMLTextAreaElement>(null)
  const isBlank = !draft.trim()

  // After an answer, the user can go on writing at once, unless the focus is elsewhere by now. A field that was disabled has left
  // it to something around itself, as the page.
  useEffect(() => {
    if (!busy && document.activeElement?.contains(field.current)) {
      field.current?.focus({ preventScroll: true })
    }
  }, [busy])

  function send() {
    if (busy || isBlank) return
    const text = draft.trim()
    setDraft('')
    onSend(text, () => setDraft(text))
  }
  function sendOnEnter(event: KeyboardEvent) {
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
        onKeyDown={sendOnEnter}
        className={styles.field}
      />
      <Button
        variant="primary"
        icon={ArrowUp}
        aria-label="Send"
        title="Send"
        loading={busy}
        disabled={busy || isBlank}
        onClick={send}
      />
    </div>
  )
}
