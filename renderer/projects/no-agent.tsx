/** Says before a project is made that nobody could work on it, and leads to where that is mended. */
import { useNavigate } from 'react-router'
import { integrationPath } from '../integrations/catalog'
import { useApi } from '../ui/data'
import { Button, InlineAlert } from '../ui/kit'
import { useToolStatuses } from './pipeline/stages/tool-statuses'

const AGENTS = ['claude_code', 'opencode', 'gemini', 'ollama']

/** False while that isn't known. */
function useLacksAgent(): boolean {
  const statuses = useToolStatuses()
  const none =
    statuses !== null && !AGENTS.some(tool => (statuses.get(tool) ?? 'disconnected') !== 'disconnected')
  // Without an agent of the user's own, the platform's models do the work.
  const { data } = useApi(
    'integrations.plovinModels',
    none && (() => window.plovin!.integrations.plovinModels()),
  )
  return none && data !== null && (!data.effective || data.refusal !== undefined)
}

export function NoAgentNotice({ onLeave }: { onLeave: () => void }) {
  const navigate = useNavigate()
  if (!useLacksAgent()) return null
  return (
    <InlineAlert
      tone="warning"
      title="No coding agent is connected"
      actions={
        <Button
          variant="link"
          onClick={() => {
            onLeave()
            void navigate(integrationPath('claude_code'))
          }}
        >
          Connect Claude Code
        </Button>
      }
    >
      The stages can’t begin without one.
    </InlineAlert>
  )
}
