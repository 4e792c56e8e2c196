/** A button to the screen that a message sends its reader to. */
import { GitBranch, Layers, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { integrationPath, toolToSetUp } from '../../../integrations/catalog'
import { Button } from '../../../ui/kit'

export interface WayOnProps {
  error: string | null
  /** A tool is in the way, also when the message doesn’t say where to mend it. */
  needsTool?: boolean
  /** The tool that is meant when the message names none. */
  toolId?: string
}

export function WayOn({ error, needsTool = false, toolId }: WayOnProps) {
  const navigate = useNavigate()
  if (error?.includes('The pipeline is paused.'))
    return (
      <Button size="sm" icon={Layers} onClick={() => navigate('/pipeline')}>
        Open pipeline
      </Button>
    )
  if (error?.includes('Settings → Repository providers'))
    return (
      <Button size="sm" icon={GitBranch} onClick={() => navigate('/settings/repositories')}>
        Open Repository providers
      </Button>
    )
  return (
    (needsTool || error?.includes('Integrations')) && (
      <Button size="sm" icon={Plug} onClick={() => navigate(integrationPath(toolToSetUp(error) ?? toolId))}>
        Open Integrations
      </Button>
    )
  )
}
