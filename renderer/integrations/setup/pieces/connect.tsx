/** The last step of every tool's setup: its test runs and, if that passes, connects the tool to the workspace. */
import { Plug } from 'lucide-react'
import { Button } from '../../../ui/kit'
import { useWorkspace } from '../../../ui/session'
import { isNeeded } from '../../catalog'
import type { StepState, StepWords } from './steps'

interface Connection {
  toolId: string
  name: string
  stagesLabel: string
  /** Whether the workspace has the tool as connected, even if it doesn't work at the moment. */
  connected: boolean
  /** Whether the tool works on this computer. */
  ready: boolean
  /** A sentence on how the test works. */
  proof?: string
}

export const connectStep = ({
  toolId,
  name,
  stagesLabel,
  connected,
  ready,
  proof,
}: Connection): StepWords => ({
  state: connectState(ready, connected),
  title: connected ? 'Connected to the pipeline' : `Connect ${name} to the pipeline`,
  detail: connected
    ? null
    : [`${isNeeded(toolId) ? 'Unlocks' : 'Used in'} ${stagesLabel}.`, proof].filter(Boolean).join(' '),
})

function connectState(ready: boolean, connected: boolean): StepState {
  if (!ready) return 'blocked'
  return connected ? 'done' : 'todo'
}

/** Why this user can't connect or disconnect tools for the workspace. Undefined if they can. */
export const useMayNotConnect = (): string | undefined =>
  useWorkspace().me?.permissions.canManageIntegrations === false
    ? 'Admins and product builders connect tools to the workspace.'
    : undefined

interface ConnectButtonProps {
  name: string
  tool: { busy: string | null; test: () => void }
  /** What the button says while the test runs. */
  testing?: string
}

export function ConnectButton({ name, tool, testing = 'Connecting…' }: ConnectButtonProps) {
  const isTesting = tool.busy === 'test'
  const mayNotConnect = useMayNotConnect()
  return (
    <Button
      variant="primary"
      icon={Plug}
      loading={isTesting}
      disabled={mayNotConnect !== undefined || (tool.busy !== null && !isTesting)}
      title={mayNotConnect}
      onClick={tool.test}
    >
      {isTesting ? testing : `Connect ${name}`}
    </Button>
  )
}
