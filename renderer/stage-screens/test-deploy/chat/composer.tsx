/** Where the user writes to the agent about the deployment. */
import { ArrowUp } from 'lucide-react'
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { Button, Textarea } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import styles from './chat.module.css'

interface ComposerProps {
  handle: LoadedStage08
  /** The text field, which also gets the focus when an example is picked elsewhere. */
  field: RefObject<HTMLTextAreaElement | null>
  text: string
  onChange: (text: string) => void
  onSent: () => void
}

export function Composer({ handle, field, text, onChange, onSent }: ComposerProps) {
  const { working, agent, diagnosis } = handle.state
  const [error, setError] = useState<string | null>(null)
  const [sending, setSending] = useState(false)
  // Nothing can be sent now.
  const blocked = hasToWait(handle) || working !== null
  const isAgentAnswering = agent.working !== null

  let placeholder = 'Ask, or request a change…'
  if (diagnosis?.status === 'running') placeholder = 'The agent is investigating the failure…'
  if (working) placeholder = 'Wait for the deployment to finish…'

  // The field is disabled while the agent answers, and so loses the focus. It gets it back, unless the user has gone elsewhere.
  const wasSentHere = useRef(false)
  useEffect(() => {
    if (isAgentAnswering) return
    if (wasSentHere.current && document.activeElement === document.body) field.current?.focus()
    wasSentHere.current = false
  }, [isAgentAnswering, field])

  async function send() {
    const request = text.trim()
    if (!request || blocked) return
    setError(null)
    setSending(true)
    const refusal = await handle.agentSend(request)
    setSending(false)
    if (refusal) return setError(refusal.message)
    wasSentHere.current = true
    onSent()
  }

  function sendOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }

  return (
    <>
      <StageActionsGuard allow="canDeploy" className={styles.composer}>
        <div className={styles.composer}>
          <Textarea
            ref={field}
            rows={2}
            aria-label="Message to the agent"
            placeholder={placeholder}
            disabled={isAgentAnswering}
            // The field is emptied once the message is sent: what was typed meanwhile would be lost.
            readOnly={sending}
            value={text}
            onChange={event => onChange(event.target.value)}
            onKeyDown={sendOnEnter}
            className={styles.field}
          />
          <Button
            variant="primary"
            icon={ArrowUp}
            aria-label="Send"
            loading={sending}
            disabled={!sending && (blocked || !text.trim())}
            onClick={send}
          />
        </div>
      </StageActionsGuard>
      {error ? (
        <p role="alert" className={styles.error}>
          {error}
        </p>
      ) : (
        <p className={styles.hint}>
          Enter to send · NAME=value lines go to the setup’s variables, never to the agent.
        </p>
      )}
    </>
  )
}
