/** A button to the screen that a message sends its reader to. */
import { GitBranch, Layers, type LucideIcon, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { integrationPath, toolToSetUp } from '../../../integrations/catalog'
import { Button, type ButtonProps } from '../../../ui/kit'

export interface Trouble {
  error: string | null
  /** A tool is in the way, also when the message doesn’t say where to mend it. */
  needsTool?: boolean
  /** The tool that is meant when the message names none. */
  toolId?: string
}

interface Way {
  label: string
  icon: LucideIcon
  path: string
}

/** Null: it can’t be mended on another screen. */
export function wayOn({ error, needsTool = false, toolId }: Trouble): Way | null {
  if (error?.includes('The pipeline is paused.'))
    return { label: 'Open pipeline', icon: Layers, path: '/pipeline' }
  if (error?.includes('Settings → Repository providers'))
    return { label: 'Open Repository providers', icon: GitBranch, path: '/settings/repositories' }
  return needsTool || error?.includes('Integrations')
    ? { label: 'Open Integrations', icon: Plug, path: integrationPath(toolToSetUp(error) ?? toolId) }
    : null
}

export function WayOn({ variant, ...trouble }: Trouble & Pick<ButtonProps, 'variant'>) {
  const navigate = useNavigate()
  const way = wayOn(trouble)
  return (
    way && (
      <Button size="sm" variant={variant} icon={way.icon} onClick={() => navigate(way.path)}>
        {way.label}
      </Button>
    )
  )
}
