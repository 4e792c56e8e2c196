/** A small button of the composer that is only an icon. */
import { Button, type KitIcon } from '../../../ui/kit'

interface ToolButtonProps {
  label: string
  icon: KitIcon
  disabled?: boolean
  /** Whether what it opens is open. */
  expanded?: boolean
  onClick: () => void
}

export const ToolButton = ({ label, expanded, ...button }: ToolButtonProps) => (
  <Button
    size="sm"
    variant="ghost"
    aria-label={label}
    title={label}
    aria-expanded={expanded}
    aria-haspopup={expanded === undefined ? undefined : 'dialog'}
    {...button}
  />
)
