/** The buttons at the end of a tool's drawer: try it out, test its connection, disconnect it. */
import { Activity, Play, Unplug, X } from 'lucide-react'
import type { Step2 } from '../../../main/integrations/tool-adapter'
import { OS } from '../../ui/format'
import { Button } from '../../ui/kit'
import type { LocalToolController } from '../controllers/local-tool'
import type { McpToolController } from '../controllers/mcp-tool'
import { useMayNotConnect } from '../setup/pieces'
import styles from './drawer.module.css'

interface DrawerActionsProps {
  tool: LocalToolController | McpToolController
  /** The program that can be tried out. Null for services, and while the program isn't ready. */
  program: LocalToolController | null
  canTest: boolean
  canDisconnect: boolean
  /** Disconnecting removes only this user's own access, which needs no permission. */
  onlyHere: boolean
  onDisconnect: () => void
}

export function DrawerActions({
  tool,
  program,
  canTest,
  canDisconnect,
  onlyHere,
  onDisconnect,
}: DrawerActionsProps) {
  const mayNotConnect = useMayNotConnect()
  return (
    <div className={styles.actions}>
      {program && <ProbeButton tool={program} />}
      <div className={styles.pair}>
        {canTest && (
          <Button
            icon={Activity}
            loading={tool.busy === 'test'}
            disabled={tool.busy !== null && tool.busy !== 'test'}
            onClick={tool.test}
          >
            Test connection
          </Button>
        )}
        {canDisconnect && (
          <Button
            variant="ghost"
            icon={Unplug}
            disabled={tool.busy !== null || (mayNotConnect !== undefined && !onlyHere)}
            title={onlyHere ? undefined : mayNotConnect}
            onClick={onDisconnect}
          >
            {onlyHere ? `Remove from ${OS.thisDevice}` : 'Disconnect'}
          </Button>
        )}
      </div>
    </div>
  )
}

const PROBE_HINT: Record<Step2, string> = {
  sign_in: 'Sends a one-line prompt through the CLI and checks the answer',
  agents: 'Starts Claude Code headless and checks it lists the commands — no model call',
  browser:
    'Starts the MCP server and, in a headless browser, opens a local test page, clicks a link and takes a screenshot',
  account: 'Scans a planted file with a local rule, offline — no account needed',
  provider: 'Sends a one-line prompt through OpenCode on its provider’s default model',
}

/** Has the program do something small, which shows more than a test of its connection. */
function ProbeButton({ tool: { status, busy, probe, cancel } }: { tool: LocalToolController }) {
  if (busy === 'probe') {
    return (
      <Button icon={X} onClick={cancel}>
        Cancel
      </Button>
    )
  }
  return (
    <Button icon={Play} title={PROBE_HINT[status!.step2]} disabled={busy !== null} onClick={probe}>
      {status!.probeLabel || 'Run test prompt'}
    </Button>
  )
}
