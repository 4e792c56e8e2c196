/** What the user enters of a service: it is checked before it is kept. */
import { Check, X } from 'lucide-react'
import type { FormEvent, ReactNode } from 'react'
import { Button } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import styles from './setup-form.module.css'

export interface SetupFormProps {
  tool: Pick<McpToolController, 'busy' | 'configure' | 'cancel'>
  /** What the form has collected; null while something is missing. */
  input: unknown
  /** "Save and check" */
  label?: string
  /** Missing where there is nothing to go back to. */
  onClose?: () => void
  onSaved?: () => void
  children: ReactNode
}

export function SetupForm({
  tool,
  input,
  label = 'Save and check',
  onClose,
  onSaved,
  children,
}: SetupFormProps) {
  const saving = tool.busy === 'configure'
  async function submit(event: FormEvent) {
    event.preventDefault()
    if (input !== null && tool.busy === null && (await tool.configure(input))) onSaved?.()
  }
  return (
    <form className={styles.form} onSubmit={submit}>
      {children}
      <div className={styles.buttons}>
        <Button
          type="submit"
          variant="primary"
          icon={Check}
          loading={saving}
          disabled={input === null || (tool.busy !== null && !saving)}
        >
          {saving ? 'Checking…' : label}
        </Button>
        {(saving || onClose) && (
          <Button variant="ghost" icon={X} onClick={saving ? tool.cancel : onClose}>
            Cancel
          </Button>
        )}
      </div>
    </form>
  )
}
