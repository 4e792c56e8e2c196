/** The form to write to the agent about a task: the kind of message, and its text. */
import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, useRef, useState } from 'react'
import type { MessageMode, TaskView } from '../../../../main/stages/build/phases/records'
import { OS } from '../../../ui/format'
import { SegmentedControl, Textarea } from '../../../ui/kit'
import { OnlineButton, useStageAgent } from '../../common'
import type { LoadedStage06 } from '../use-stage06'
import { type AtWork, hintOf, KINDS, placeholderOf, standingOf } from './kinds'
import styles from './thread.module.css'

interface ComposerProps {
  task: TaskView
  phase: number
  work: AtWork
  handle: Pick<LoadedStage06, 'send'>
  text: string
  onChange: (text: string) => void
}

export function Composer({ task, phase, work, handle, text, onChange }: ComposerProps) {
  const { product } = useStageAgent()
  // Whether the agent waits for an answer, has given up on the task, or neither: each time, other kinds of message fit.
  const standing = standingOf(task)
  const kinds = KINDS[standing]
  const [picked, setPicked] = useState({ standing, mode: kinds[0].value })
  const [error, setError] = useState<string | null>(null)
  const [sending, setSending] = useState(false)
  const form = useRef<HTMLFormElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)

  // The task may get into another standing while the form is open: then other kinds of message fit.
  if (picked.standing !== standing) {
    setPicked({ standing, mode: kinds[0].value })
    setError(null)
  }
  const { mode } = picked
  const isBlank = !text.trim()
  const hint = hintOf(mode, task, work)

  function pick(next: MessageMode) {
    setPicked({ standing, mode: next })
    field.current?.focus()
  }

  async function send() {
    if (isBlank || sending) return
    setSending(true)
    setError(null)
    const refusal = await handle.send({ phase, task: task.vaskId, mode, text: text.trim() })
    setSending(false)
    setError(refusal?.message ?? null)
    if (refusal) return
    onChange('')
    if (form.current?.contains(document.activeElement)) field.current?.focus()
  }

  function sendByKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void send()
  }

  return (
    <form
      ref={form}
      aria-label={`Write to ${product}`}
      className={styles.composer}
      onSubmit={event => {
        event.preventDefault()
        void send()
      }}
    >
      <div className={styles.kinds}>
        <SegmentedControl size="sm" label="Message kind" options={kinds} value={mode} onChange={pick} />
        <span title={hint} className={styles.hint}>
          {/* A word joiner behind each hyphen keeps “VASK-24” on one line. */}
          {hint.replaceAll('-', '-\u2060')}
        </span>
        <span className={styles.keys}>{OS.shortcut('⌘↵')}</span>
      </div>
      <div className={styles.line}>
        <Textarea
          ref={field}
          rows={1}
          aria-label="Message to the agent"
          placeholder={placeholderOf(mode, task, product)}
          // The field is emptied once the message is taken, so whatever was typed meanwhile would be lost.
          readOnly={sending}
          value={text}
          onChange={event => onChange(event.target.value)}
          onKeyDown={sendByKey}
          className={styles.field}
        />
        <OnlineButton type="submit" variant="primary" icon={ArrowUp} loading={sending} disabled={isBlank}>
          Send to agent
        </OnlineButton>
      </div>
      {error && (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </form>
  )
}
