/** Where the user writes to the agent. What isn’t sent yet stays, whatever happens to the screen. */
import { Send } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef } from 'react'
import { useDraft } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Button, Textarea } from '../../../ui/kit'
import { NOT_SENT } from '../../common'
import styles from './conversation.module.css'

export const messageKey = (projectId: string) => `stage01:${projectId}:message`

interface ComposerProps {
  field: RefObject<HTMLTextAreaElement | null>
  draftKey: string
  /** Null: the agent hears nothing now, and what was written stays for later. */
  placeholder: string | null
  rows: number
  /** Nothing can be sent now. */
  busy: boolean
  pending: boolean
  /** Whether it was taken. */
  onSend: (text: string) => Promise<boolean>
}

export function Composer({ field, draftKey, placeholder, rows, busy, pending, onSend }: ComposerProps) {
  const [text, setText] = useDraft(draftKey, '')
  const blank = !text.trim()
  const send = async () => {
    if (!blank && !busy && placeholder !== null && (await onSend(text.trim()))) setText('')
  }
  const pressed = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void send()
  }

  // A field that is switched off loses the focus: it gets it back, unless the user has gone elsewhere.
  const writing = useRef(false)
  useEffect(() => {
    if (!busy && writing.current && document.activeElement === document.body) field.current?.focus()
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
        onKeyDown={pressed}
        onFocus={() => {
          writing.current = true
        }}
        onBlur={event => {
          writing.current = event.currentTarget.disabled
        }}
      />
      {placeholder === null ? (
        <p className={styles.notSent}>{NOT_SENT}</p>
      ) : (
        <Button
          icon={Send}
          aria-label="Send to the agent"
          title={`Send (${OS.shortcut('⌘↩')})`}
          loading={pending}
          disabled={busy || blank}
          onClick={send}
        />
      )}
    </div>
  )
}
