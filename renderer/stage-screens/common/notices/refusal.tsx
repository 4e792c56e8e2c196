/** Why the last action wasn’t carried out, until the user puts it away. */
import type { ReactNode } from 'react'
import { Button, InlineAlert } from '../../../ui/kit'

interface RefusalProps {
  /** Null: there is nothing to say. */
  error: string | null
  title?: string
  /** What can be done about it. */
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
