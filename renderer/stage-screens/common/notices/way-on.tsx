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

/** Whatever is opened elsewhere has its own button there. */
const SCREENS: Partial<Record<Way['open'], { label: string; icon: LucideIcon; path?: string }>> = {
  pipeline: { label: 'Open pipeline', icon: Layers, path: '/pipeline' },
  repositories: { label: 'Open Repository providers', icon: GitBranch, path: '/settings/repositories' },
  integrations: { label: 'Open Integrations', icon: Plug },
}

interface WayOnProps extends Pick<ButtonProps, 'size' | 'variant'> {
  way: Way | null
  /** In the place of the button’s usual words. */
  label?: string
  /** What failed is tried again once it is mended here. */
  onMended?: () => void
}

export function WayOn({ way, label, size = 'sm', variant, onMended }: WayOnProps) {
  const navigate = useNavigate()
  const openIntegrations = useOpenIntegrations()
  const { selected } = useSelectedProject()
  const { canRun } = useStageAccess()
  // Reviewers can mend none of it, nor go on behind it.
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
  // A newer application may have written down one that this one doesn’t know.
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
  return (
    <>
      {error && (
        <span role="alert" className={styles.why}>
          {error}
        </span>
      )}
      <Button {...button} icon={Download} loading={busy !== null} onClick={install}>
        {busy ? `Installing ${name}…` : error ? 'Try again' : `Install ${name}`}
      </Button>
      {error && (
        <Button size={button.size} icon={Plug} onClick={() => openIntegrations(toolId)}>
          Open Integrations
        </Button>
      )}
    </>
  )
}
