/** A button to the screen where a failure can be mended. */
import { GitBranch, Layers, type LucideIcon, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { toolOf, type WayOn as Way } from '../../../../common/way-on'
import { integrationPath } from '../../../integrations/catalog'
import { RepositoryAddress } from '../../../projects/repository-address'
import { Button, type ButtonProps } from '../../../ui/kit'
import { useSelectedProject } from '../../../ui/session'

/** Whatever is opened elsewhere has its own button there. */
const SCREENS: Partial<Record<Way['open'], { label: string; icon: LucideIcon; path: string }>> = {
  pipeline: { label: 'Open pipeline', icon: Layers, path: '/pipeline' },
  repositories: { label: 'Open Repository providers', icon: GitBranch, path: '/settings/repositories' },
  integrations: { label: 'Open Integrations', icon: Plug, path: '/integrations' },
}

export interface WayOnProps extends Pick<ButtonProps, 'size' | 'variant'> {
  way: Way | null
  /** What failed is tried again once it is mended here. */
  onMended?: () => void
}

export function WayOn({ way, size = 'sm', variant, onMended }: WayOnProps) {
  const navigate = useNavigate()
  const { selected } = useSelectedProject()
  if (way?.open === 'address' && selected) {
    return (
      <RepositoryAddress
        size={size}
        variant={variant}
        projectId={selected.id}
        thenRetry={onMended !== undefined}
        onMoved={() => onMended?.()}
      />
    )
  }
  // A newer application may have written down one that this one doesn’t know.
  const screen = way && SCREENS[way.open]
  if (!screen) return null
  const { label, icon, path } = screen
  const toolId = toolOf(way)
  return (
    <Button
      size={size}
      variant={variant}
      icon={icon}
      onClick={() => navigate(toolId ? integrationPath(toolId) : path)}
    >
      {label}
    </Button>
  )
}
