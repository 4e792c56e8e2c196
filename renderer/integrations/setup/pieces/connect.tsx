/** The last step of every tool: the pipeline gets to know it, once its test passes. */
import { Plug } from 'lucide-react'
import { Button } from '../../../ui/kit'
import type { StepProps } from './steps'

interface Connection {
  name: string
  stagesLabel: string
  /** The workspace knows the tool, whether or not it works just now. */
  connected: boolean
  /** It works on this machine. */
  ready: boolean
}

export const connectStep = ({ name, stagesLabel, connected, ready }: Connection): Omit<StepProps, 'n'> => ({
  state: !ready ? 'blocked' : connected ? 'done' : 'todo',
  title: connected ? 'Connected to the pipeline' : `Connect ${name} to the pipeline`,
  detail: connected ? null : `Unlocks ${stagesLabel}.`,
})

export interface ConnectButtonProps {
  name: string
  tool: { busy: string | null; test: () => void }
}

export function ConnectButton({ name, tool: { busy, test } }: ConnectButtonProps) {
  const testing = busy === 'test'
  return (
    <Button
      variant="primary"
      icon={Plug}
      loading={testing}
      disabled={busy !== null && !testing}
      onClick={test}
    >
      {testing ? 'Connecting…' : `Connect ${name}`}
    </Button>
  )
}
