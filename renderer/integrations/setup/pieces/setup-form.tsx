/** What the user enters of a service: it is checked before it is kept. */
import { Check, X } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useRef } from 'react'
import { useKeepsSecrets } from '../../../ui/data'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Button } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './setup-form.module.css'

export interface SetupFormProps {
  tool: Pick<McpToolController, 'busy' | 'configure' | 'cancel'>
  /** What the form has collected; null while something is missing. */
  input: unknown
  /** For assistive technology, where there are several forms. */
  name?: string
  /** "Save and check" */
  label?: string
  /** On the button meanwhile: "Checking…" */
  saving?: string
  /** Buttons beside it. */
  more?: ReactNode
  /** What is typed isn’t secret, or only some of it is: it can be kept without a key store. */
  open?: boolean
  /** There is nothing to save, and no button for it. */
  unchanged?: boolean
  /** Missing where there is nothing to go back to. */
  onClose?: () => void
  onSaved?: () => void
  children: ReactNode
}

export function SetupForm({
  tool,
  input,
  name,
  label = 'Save and check',
  saving = 'Checking…',
  more,
  open = false,
  unchanged = false,
  onClose,
  onSaved,
  children,
}: SetupFormProps) {
  const busy = tool.busy === 'configure'
  const keeps = useKeepsSecrets() || open
  const fields = useRef<HTMLFieldSetElement>(null)
  const left = useRef<Element>(null)
  useEffect(() => {
    if (busy) return
    // The user goes on typing in the same field.
    if (fields.current?.contains(left.current)) (left.current as HTMLElement).focus()
    left.current = null
  }, [busy])
  async function submit(event: FormEvent) {
    event.preventDefault()
    left.current = document.activeElement
    if (input !== null && tool.busy === null && (await tool.configure(input))) onSaved?.()
  }
  return (
    <form aria-label={name} className={styles.form} onSubmit={submit}>
      {!keeps && <KeychainNeeded />}
      {/* What is typed while the rest is being checked would be lost. */}
      <fieldset ref={fields} disabled={busy || !keeps} className={styles.fields}>
        {children}
      </fieldset>
      {!unchanged && (
        <div className={styles.buttons}>
          <Button
            type="submit"
            variant="primary"
            icon={Check}
            loading={busy}
            disabled={input === null || !keeps || (tool.busy !== null && !busy)}
          >
            {busy ? saving : label}
          </Button>
          {more}
          {(busy || onClose) && (
            <Button variant="ghost" icon={X} onClick={busy ? tool.cancel : onClose}>
              Cancel
            </Button>
          )}
        </div>
      )}
    </form>
  )
}
