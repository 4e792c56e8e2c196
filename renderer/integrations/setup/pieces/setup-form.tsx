/** The form for a service's address, login or settings. The main process checks the input before it saves it. */
import { Check, X } from 'lucide-react'
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useKeepsSecrets } from '../../../ui/data'
import { KeychainNeeded } from '../../../ui/frame/notices/keychain-needed'
import { Button } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './setup-form.module.css'
import { useTellUnsaved } from './unsaved'

export interface SetupFormProps {
  tool: Pick<McpToolController, 'busy' | 'configure' | 'cancel'>
  /** What `tool.configure` gets when the form is sent. Null while something is missing. */
  input: unknown
  /** Names the form for screen readers, where a panel has several. */
  name?: string
  /** What the button says. By default, "Save and check". */
  label?: string
  /** What the button says while it saves. By default, "Checking…". */
  saving?: string
  /** More buttons, beside the one that saves. */
  more?: ReactNode
  /** Can be saved on a computer without a key store: the form has no secret, or an optional one. */
  needsNoKeyStore?: boolean
  /** There is nothing to save, so there are no buttons. */
  unchanged?: boolean
  /** Closes the form. Without it, the user can't cancel: there is nothing to go back to. */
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
  needsNoKeyStore = false,
  unchanged = false,
  onClose,
  onSaved,
  children,
}: SetupFormProps) {
  const isSaving = tool.busy === 'configure'
  const canSave = useKeepsSecrets() || needsNoKeyStore
  const [isTyped, setIsTyped] = useState(false)
  useTellUnsaved(isTyped)

  // The fields are disabled while the form is saved, which takes the focus away. Then the user goes on in the same field.
  const fields = useRef<HTMLFieldSetElement>(null)
  const lastFocused = useRef<Element>(null)
  useEffect(() => {
    if (isSaving) return
    if (fields.current?.contains(lastFocused.current)) (lastFocused.current as HTMLElement).focus()
    lastFocused.current = null
  }, [isSaving])

  async function submit(event: FormEvent) {
    event.preventDefault()
    lastFocused.current = document.activeElement
    if (input === null || tool.busy !== null || !(await tool.configure(input))) return
    setIsTyped(false)
    onSaved?.()
  }
  return (
    <form aria-label={name} className={styles.form} onInput={() => setIsTyped(true)} onSubmit={submit}>
      {!canSave && <KeychainNeeded />}
      {/* Disabled while it is saved: what is typed meanwhile would be lost. */}
      <fieldset ref={fields} disabled={isSaving || !canSave} className={styles.fields}>
        {children}
      </fieldset>
      {!unchanged && (
        <div className={styles.buttons}>
          <Button
            type="submit"
            variant="primary"
            icon={Check}
            loading={isSaving}
            disabled={input === null || !canSave || (tool.busy !== null && !isSaving)}
          >
            {isSaving ? saving : label}
          </Button>
          {more}
          {(isSaving || onClose) && (
            <Button variant="ghost" icon={X} onClick={isSaving ? tool.cancel : onClose}>
              Cancel
            </Button>
          )}
        </div>
      )}
    </form>
  )
}
