/** What a settings page says about the last thing that was done there. */
import { X } from 'lucide-react'
import { Button, InlineAlert } from '../ui/kit'

export interface NoticeProps {
  tone: 'danger' | 'success'
  /** None: nothing is said. */
  text: string | null
  onDismiss: () => void
}

export const Notice = ({ tone, text, onDismiss }: NoticeProps) =>
  text && (
    <InlineAlert
      tone={tone}
      actions={<Button variant="ghost" size="sm" icon={X} aria-label="Dismiss" onClick={onDismiss} />}
    >
      {text}
    </InlineAlert>
  )
