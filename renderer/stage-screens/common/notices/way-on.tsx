/** A button to the screen where a failure can be mended. */
import { GitBranch, Layers, type LucideIcon, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { toolOf, type WayOn as Way } from '../../../../common/way-on'
import { integrationPath } from '../../../integrations/catalog'
import { Button, type ButtonProps } from '../../../ui/kit'

/** Whatever is opened elsewhere has its own button there. */
const SCREENS: Partial<Record<Way['open'], { label: string; icon: LucideIcon; path: string }>> = {
  pipeline: { label: 'Open pipeline', icon: Layers, path: '/pipeline' },
  repositories: { label: 'Open Repository providers', icon: GitBranch, path: '/settings/repositories' },
  integrations: { label: 'Open Integrations', icon: Plug, path: '/integrations' },
}

export function WayOn({ way, variant }: { way: Way | null } & Pick<ButtonProps, 'variant'>) {
  const navigate = useNavigate()
  // A newer application may have written down one that this one doesn’t know.
  const screen = way && SCREENS[way.open]
  if (!screen) return null
  const { label, icon, path } = screen
  const toolId = toolOf(way)
  return (
    <Button
      size="sm"
      variant={variant}
      icon={icon}
      onClick={() => navigate(toolId ? integrationPath(toolId) : path)}
    >
      {label}
    </Button>
  )
}
