/** The field to write to the agent in. Words that aren’t sent yet are kept, also when the application ends. */
import { Send } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useDraft } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Button, Textarea } from '../../../ui/kit'
import { NOT_TAKEN } from '../../common'
import styles from './conversation.module.css'

export const messageKey = (projectId: string) => `stage01:${projectId}:message`

interface ComposerProps {
  field: RefObject<HTMLTextAreaElement | null>
  draftKey: string
  /** Null while the agent takes no messages: what was written stays for later. */
  placeholder: string | null
  rows: number
  /** Nothing can be sent now, since the agent works or a message is on its way. */
  busy: boolean
  /** A message is on its way. */
  pending: boolean
  /** Answers whether the message was taken. */
  onSend: (text: string) => Promise<boolean>
}

export function Composer({ field, draftKey, placeholder, rows, busy, pending, onSend }: ComposerProps) {
  const [text, setText] = useDraft(draftKey, '')
  const isBlank = !text.trim()
  const send = async () => {
    if (isBlank || busy || placeholder === null) return
    const wasTaken = await onSend(text.trim())
    if (wasTaken) setText('')
  }
  const sendByKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void send()
  }

  // A field that is disabled loses the focus. It gets it back afterwards, unless the user has gone elsewhere.
  const hasFocusRef = useRef(false)
  useEffect(() => {
    if (!busy && hasFocusRef.current && document.activeElement === document.body) field.current?.focus()
  }, [busy, field])

  return (
    <div className={styles.composer}>
      <Textarea
        ref={field}
        aria-label="Message to the agent"
        style={{ minHeight: `calc(${rows}lh + 16px)` }}
        placeholder={placeholder ?? undefined}
        disabled={busy}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={sendByKey}
        onFocus={() => {
          hasFocusRef.current = true
        }}
        onBlur={event => {
          hasFocusRef.current = event.currentTarget.disabled
        }}
      />
      {placeholder === null ? (
        <p className={styles.notSent}>{NOT_TAKEN}</p>
      ) : (
        <Button
          icon={Send}
          aria-label="Send to the agent"
          title={`Send (${OS.shortcut('⌘↩')})`}
          loading={pending}
          disabled={busy || isBlank}
          onClick={send}
        />
      )}
    </div>
  )
}
