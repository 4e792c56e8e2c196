/** Says why the last action wasn’t carried out, until the user dismisses it. */
import type { ReactNode } from 'react'
import { Button, InlineAlert } from '../../../ui/kit'

interface RefusalProps {
  /** Null: there is nothing to say. */
  error: string | null
  title?: string
  /** Buttons for what can be done about it. */
  actions?: ReactNode
  onDismiss: () => void
}

export const Refusal = ({ error, title, actions, onDismiss }: RefusalProps) =>
  error && (
    <InlineAlert
      tone="danger"
      title={title}
      actions={
        <>
          {actions}
          <Button variant="link" onClick={onDismiss}>
            Dismiss
          </Button>
        </>
      }
    >
      {error}
    </InlineAlert>
  )
