/** The link that opens a form to change something that is set up already. */
import { KeyRound } from 'lucide-react'
import { Button, type KitIcon } from '../../../ui/kit'

interface ChangeLinkProps {
  tool: { busy: string | null }
  icon?: KitIcon
  onClick: () => void
  children: string
}

export const ChangeLink = ({ tool, icon = KeyRound, ...link }: ChangeLinkProps) => (
  <Button {...link} variant="link" icon={icon} disabled={tool.busy !== null} />
)
