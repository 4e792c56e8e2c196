/** The last step of every tool: the pipeline gets to know it, once its test passes. */
import { Plug } from 'lucide-react'
import { Button } from '../../../ui/kit'
import { useWorkspace } from '../../../ui/session'
import { isNeeded } from '../../catalog'
import type { StepProps } from './steps'

interface Connection {
  toolId: string
  name: string
  stagesLabel: string
  /** The workspace knows the tool, whether or not it works just now. */
  connected: boolean
  /** The tool works on this machine. */
  ready: boolean
  /** How the test finds out. */
  proof?: string
}

export const connectStep = ({
  toolId,
  name,
  stagesLabel,
  connected,
  ready,
  proof,
}: Connection): Omit<StepProps, 'n'> => ({
  state: !ready ? 'blocked' : connected ? 'done' : 'todo',
  title: connected ? 'Connected to the pipeline' : `Connect ${name} to the pipeline`,
  detail: connected
    ? null
    : [`${isNeeded(toolId) ? 'Unlocks' : 'Used in'} ${stagesLabel}.`, proof].filter(Boolean).join(' '),
})

/** Why the user can neither connect nor disconnect tools: both are the workspace's. */
export const useMayNotConnect = (): string | undefined =>
  useWorkspace().me?.permissions.canManageIntegrations === false
    ? 'Admins and product builders connect tools to the workspace.'
    : undefined

interface ConnectButtonProps {
  name: string
  tool: { busy: string | null; test: () => void }
  /** What the test does meanwhile. */
  testing?: string
}

export function ConnectButton({ name, tool, testing = 'Connecting…' }: ConnectButtonProps) {
  const busy = tool.busy === 'test'
  const refused = useMayNotConnect()
  return (
    <Button
      variant="primary"
      icon={Plug}
      loading={busy}
      disabled={refused !== undefined || (tool.busy !== null && !busy)}
      title={refused}
      onClick={tool.test}
    >
      {busy ? testing : `Connect ${name}`}
    </Button>
  )
}
