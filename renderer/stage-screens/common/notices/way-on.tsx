/** A button to where a failure can be mended, or that mends it at once. */
import { Download, GitBranch, Layers, type LucideIcon, Plug } from 'lucide-react'
import { useNavigate } from 'react-router'
import { toolOf, type WayOn as Way } from '../../../../common/way-on'
import { notifyIntegrationsChanged, useOpenIntegrations } from '../../../integrations/catalog'
import { installTool } from '../../../integrations/install-tool'
import { RepositoryAddress } from '../../../projects/repository-address'
import { useAction } from '../../../ui/data'
import { toolName } from '../../../ui/format'
import { Button, type ButtonProps } from '../../../ui/kit'
import { useSelectedProject, useStageAccess } from '../../../ui/session'
import styles from './notices.module.css'

/** The screens that a button can lead to. “design” isn’t among them: its stage’s own screen has a button for that. */
const SCREENS: Partial<Record<Way['open'], { label: string; icon: LucideIcon; path?: string }>> = {
  pipeline: { label: 'Open pipeline', icon: Layers, path: '/pipeline' },
  repositories: { label: 'Open Repository providers', icon: GitBranch, path: '/settings/repositories' },
  integrations: { label: 'Open Integrations', icon: Plug },
}

interface WayOnProps extends Pick<ButtonProps, 'size' | 'variant'> {
  way: Way | null
  /** Stands on a button that leads to a screen, in the place of its usual words. Those that mend at once keep theirs. */
  label?: string
  /** Called once the failure has been mended right here, as to try again what has failed. */
  onMended?: () => void
}

export function WayOn({ way, label, size = 'sm', variant, onMended }: WayOnProps) {
  const navigate = useNavigate()
  const openIntegrations = useOpenIntegrations()
  const { selected } = useSelectedProject()
  const { canRun } = useStageAccess()
  // Reviewers can neither mend any of it nor try again afterwards.
  if (!canRun) return null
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
  if (way?.open === 'install') {
    return <Install toolId={way.toolId} size={size} variant={variant} onMended={onMended} />
  }

  // A newer version of the application may have written down a way that this one doesn’t know.
  const screen = way && SCREENS[way.open]
  if (!screen) return null
  const { path } = screen
  return (
    <Button
      size={size}
      variant={variant}
      icon={screen.icon}
      onClick={() => (path ? navigate(path) : openIntegrations(toolOf(way)))}
    >
      {label ?? screen.label}
    </Button>
  )
}

function Install({ toolId, onMended, ...button }: { toolId: string } & Omit<WayOnProps, 'way' | 'label'>) {
  const { busy, error, run } = useAction<'install'>()
  const openIntegrations = useOpenIntegrations()
  const name = toolName(toolId)
  const install = async () => {
    const installed = await run('install', () => installTool(toolId), `Couldn’t install ${name}.`)
    notifyIntegrationsChanged()
    if (installed.ok) onMended?.()
  }
  const label = error ? 'Try again' : `Install ${name}`

  return (
    <>
      {error && (
        <span role="alert" className={styles.why}>
          {error}
        </span>
      )}
      <Button {...button} icon={Download} loading={busy !== null} onClick={install}>
        {busy ? `Installing ${name}…` : label}
      </Button>
      {error && (
        <Button size={button.size} icon={Plug} onClick={() => openIntegrations(toolId)}>
          Open Integrations
        </Button>
      )}
    </>
  )
}
