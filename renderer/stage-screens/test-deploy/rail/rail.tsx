/** Beside the steps: where the product answers and with which version, and the conversation with the agent. */
import { Settings } from 'lucide-react'
import { useState } from 'react'
import type { DeployRoute } from '../../../../main/deploy/records'
import { Button, Pane, PaneBody, Tabs } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { AgentChat } from '../chat/agent-chat'
import type { LoadedStage08 } from '../use-stage08'
import { EnvironmentCard } from './environment-card'
import { HistoryCard } from './history-card'
import styles from './rail.module.css'
import { ToolsCard } from './tools-card'

/** What the setup has, as the tooltip of the button that opens it. */
const SETUP_CONTENTS: Record<DeployRoute, string> = {
  docker: 'Test address, port, smoke paths, variables',
  vercel: 'Vercel team and project, test address, smoke paths, variables',
  github_actions: 'GitHub Actions workflow, test address, smoke paths',
}

export interface RailProps {
  handle: LoadedStage08
  /**
   * Called by the settings button; the rail itself holds no setup form.
   */
  onSetup: () => void
}

/**
 * The environment cards exist only while their tab is selected, but AgentChat is rendered under
 * both tabs and told by open whether its tab is the chosen one, so React keeps its state across a
 * switch. It can bring its own tab forward through onOpen.
 */
export function Rail({ handle, onSetup }: RailProps) {
  // The phase does two jobs: while it is running the settings button is gone, so the setup can't
  // be opened from here, and when it is interrupted the history shows an entry still marked
  // running as interrupted. A configuration problem leaves the button visible but disabled.
  const { environment, route, tools, recent, phase, agent } = handle.state
  // Kept here rather than in the handle, so the choice starts at the environment again whenever
  // the rail is mounted anew.
  const [tab, setTab] = useState<'environment' | 'agent'>('environment')
  return (
    <Pane aria-label="Test environment and agent">
      <Tabs
        label="Test environment and agent"
        className={styles.tabs}
        tabs={[
          { id: 'environment', label: 'Test environment' },
          { id: 'agent', label: 'Agent', count: agent.messages.length || undefined },
        ]}
        value={tab}
        onChange={setTab}
        actions={
          phase !== 'running' && (
            <StageActionsGuard allow="canDeploy">
              <Button
                size="sm"
                variant="ghost"
                icon={Settings}
                aria-label="Edit"
                title={SETUP_CONTENTS[route]}
                disabled={handle.isUnavailable || handle.state.configProblem !== null}
                onClick={onSetup}
              />
            </StageActionsGuard>
          )
        }
      />
      {tab === 'environment' && (
        <PaneBody flush>
          <EnvironmentCard env={environment} route={route} />
          <ToolsCard tools={tools} />
          <HistoryCard recent={recent} interrupted={phase === 'interrupted'} />
        </PaneBody>
      )}
      <AgentChat handle={handle} open={tab === 'agent'} onOpen={() => setTab('agent')} />
    </Pane>
  )
}
