/** A small button in the composer that shows only an icon. */
import { Button, type KitIcon } from '../../../ui/kit'

interface ToolButtonProps {
  label: string
  icon: KitIcon
  disabled?: boolean
  /** Whether the panel that the button opens is open. Undefined for a button that opens none. */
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
