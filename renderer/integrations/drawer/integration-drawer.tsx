/** One tool beside the table: what its state means, the way to set it up, what the workspace knows of it. */
import { Activity, KeyRound, Play, Unplug, X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { ConnectorStatus } from '../../../common/connections'
import type { IntegrationStatus } from '../../../main/integrations/records'
import type { Step2 } from '../../../main/integrations/tool-adapter'
import { useApi } from '../../ui/data'
import { OS, usable } from '../../ui/format'
import { Button, Drawer, InlineAlert, reveal } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import {
  CONNECTION_LABEL,
  type IntegrationRow,
  STATUS_META,
  stagesProse,
  TOOL_CATALOG,
  toolIconComponent,
} from '../catalog'
import { type LocalToolController, useLocalTool } from '../controllers/local-tool'
import { useMcpTool } from '../controllers/mcp-tool'
import { useTerminal } from '../controllers/terminal'
import { CliSetup } from '../setup/cli/cli-setup'
import { isReady } from '../setup/cli/words'
import { McpSetup } from '../setup/mcp/mcp-setup'
import { isUsable } from '../setup/mcp/words'
import { useMayNotConnect } from '../setup/pieces'
import { expiryOf } from '../setup/sonarqube/expiry'
import { Checks, Configuration, RecentCalls } from './activity'
import { DisconnectDialog } from './disconnect-dialog'
import styles from './drawer.module.css'
import { alertContent, lackingHere, overLimit } from './status-alert'

const SETUP_TOOL_NAMES = new Intl.ListFormat('en-GB').format(
  TOOL_CATALOG.filter(tool => tool.setup).map(tool => tool.name),
)

interface IntegrationDrawerProps {
  row: IntegrationRow
  onClose: () => void
  /** The workspace may know something else of the tool now. */
  onChanged: () => void
}

/** Belongs to one tool: give it the tool’s id as key. */
export function IntegrationDrawer({ row, onClose, onChanged }: IntegrationDrawerProps) {
  const { toolId, name, setup, status, connectionType } = row
  const registered = status !== 'disconnected'
  const stages = stagesProse(row.stagesUsed)

  const local = useLocalTool(toolId, setup === 'cli', onChanged)
  const mcp = useMcpTool(toolId, setup === 'mcp', onChanged)
  const active = setup === 'mcp' ? mcp : local
  const session = useTerminal(toolId)
  const ready =
    setup === 'cli'
      ? local.status !== null && isReady(local.status)
      : mcp.status !== null && isUsable(mcp.status)
  const quiet = active.notice === null && active.error === null
  useReconciling({
    status,
    ready,
    // GitHub Actions lives on the same connection, but who has taken it out wants it out.
    shared: toolId === 'github',
    lasts: hasLastingToken(mcp.status),
    // What has just been tested, or has failed, is no longer in question.
    known: quiet && active.status !== null && !active.checking && active.busy === null,
    test: active.test,
  })

  // Every test is among the newest calls, also one that has changed nothing else.
  const checks = useApi(
    'integrations.listChecks',
    () => window.plovin!.integrations.listChecks(toolId),
    [toolId],
    { asOf: `${status} ${row.lastUsedAt} ${row.recentCalls[0]?.at}` },
  )
  const lastCheck = checks.data?.[0]
  const lacksHere = registered && local.status !== null && !ready
  const alert =
    alertContent(row, lastCheck && !lastCheck.ok ? lastCheck.message : null, mcp.status?.ollama) ??
    (lacksHere ? lackingHere(name) : row.limitedUntil ? overLimit(row.limitedUntil) : null)
  const [disconnecting, setDisconnecting] = useState(false)
  const mayNotConnect = useMayNotConnect()
  // What a user has allowed for themselves they can take back, also when the workspace’s connection isn’t theirs to end.
  const isOwn = mcp.status !== null && keepsOwnAccess(mcp.status)
  const onlyHere = isOwn && (!registered || mayNotConnect !== undefined)
  const [rotateSignal, setRotateSignal] = useState(0)
  const panel = { toolId, name, stagesLabel: stages, connected: registered, session }

  return (
    <Drawer
      title={name}
      subtitle={
        <span className={styles.subtitle}>
          {CONNECTION_LABEL[connectionType]} · used in {stages}
        </span>
      }
      icon={toolIconComponent(toolId)}
      tone={status === 'connected' ? 'neutral' : STATUS_META[status].tone}
      onClose={onClose}
      ref={takeFocus}
      tabIndex={-1}
      className={styles.drawer}
    >
      {alert && (setup || registered) && (
        <InlineAlert tone={alert.tone} title={alert.title}>
          {alert.body}
        </InlineAlert>
      )}
      {status === 'token_expiring' && mcp.status && rotatable(mcp.status) && (
        <Button
          variant="primary"
          icon={KeyRound}
          loading={mcp.busy === 'rotate'}
          disabled={mcp.busy !== null && mcp.busy !== 'rotate'}
          // A token that was pasted is replaced in its own form.
          onClick={mcp.status.kind === 'oauth' ? mcp.rotate : () => setRotateSignal(last => last + 1)}
        >
          Rotate token
        </Button>
      )}
      {setup === 'cli' && <CliSetup {...panel} tool={local} />}
      {setup === 'mcp' && (
        <McpSetup {...panel} integrationStatus={status} rotateSignal={rotateSignal} tool={mcp} />
      )}
      {!setup && (
        <InlineAlert tone="info">
          Plovin can’t set up {name} from {OS.thisDevice} yet. So far {SETUP_TOOL_NAMES} can be set up here;
          the others follow.
        </InlineAlert>
      )}
      {active.error && (
        <InlineAlert
          ref={reveal}
          tone="danger"
          actions={
            active.blocked && (
              <Button size="sm" onClick={active.unblock}>
                Stop it
              </Button>
            )
          }
        >
          {active.error}
        </InlineAlert>
      )}
      {active.notice && (
        <InlineAlert ref={reveal} tone={active.notice.ok ? 'success' : 'warning'}>
          {active.notice.text}
        </InlineAlert>
      )}
      <Configuration row={row} signedOut={local.status?.auth.state === 'signed_out'} />
      <RecentCalls calls={row.recentCalls} />
      {(registered || Boolean(checks.data?.length)) && <Checks checks={checks} />}
      {(registered || isOwn || (setup === 'cli' && ready)) && (
        <div className={styles.actions}>
          {setup === 'cli' && ready && <ProbeButton tool={local} />}
          <div className={styles.pair}>
            {setup && registered && (
              <Button
                icon={Activity}
                loading={active.busy === 'test'}
                disabled={active.busy !== null && active.busy !== 'test'}
                onClick={active.test}
              >
                Test connection
              </Button>
            )}
            {(registered || isOwn) && (
              <Button
                variant="ghost"
                icon={Unplug}
                disabled={active.busy !== null || (mayNotConnect !== undefined && !onlyHere)}
                title={onlyHere ? undefined : mayNotConnect}
                onClick={() => setDisconnecting(true)}
              >
                {onlyHere ? `Remove from ${OS.thisDevice}` : 'Disconnect'}
              </Button>
            )}
          </div>
        </div>
      )}
      {disconnecting && (
        <DisconnectDialog
          row={row}
          local={local.status}
          service={mcp.status}
          onlyHere={onlyHere}
          onClose={() => setDisconnecting(false)}
          onDisconnected={left => {
            setDisconnecting(false)
            onChanged()
            void active.forget(left)
          }}
        />
      )}
    </Drawer>
  )
}

/** Everybody pastes one of their own. */
const hasLastingToken = (status: ConnectorStatus | null) =>
  Boolean(status?.sonar?.user) && !expiryOf(status!.sonar!.tokenExpiry).soon

/**
 * Whether something is kept on this machine that lets this user in, also while the service can't be reached or doesn't take it any
 * more. Servers, models and GitHub have a removal of their own.
 */
const keepsOwnAccess = ({ kind, authorized, error, ...parts }: ConnectorStatus): boolean =>
  kind === 'oauth'
    ? authorized || error !== null
    : Boolean(parts.sonar ?? parts.proxyManager?.url ?? (parts.slack?.token || parts.obsidian?.key))

const rotatable = ({ kind, authorized }: ConnectorStatus) =>
  kind === 'token' || (kind === 'oauth' && authorized)

/** The user goes on in the drawer, also without a mouse. */
const takeFocus = (drawer: HTMLElement | null) => drawer?.focus()

const PROBE_HINT: Record<Step2, string> = {
  sign_in: 'Sends a one-line prompt through the CLI and checks the answer',
  agents: 'Starts Claude Code headless and checks it lists the commands — no model call',
  browser:
    'Starts the MCP server and, in a headless browser, opens a local test page, clicks a link and takes a screenshot',
  account: 'Scans a planted file with a local rule, offline — no account needed',
  provider: 'Sends a one-line prompt through OpenCode on its provider’s default model',
}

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

interface Standing {
  status: IntegrationStatus
  /** Here and now. */
  ready: boolean
  /** Settings connect it too, and the workspace may not have heard of it. */
  shared: boolean
  /** The token that the workspace knows to expire is a colleague's. */
  lasts: boolean
  known: boolean
  test: () => void
}

/**
 * Where the workspace takes a tool for lost that works here, one test tells it. Never the other way round: a tool that
 * only this machine lacks would be lost for everybody.
 */
function useReconciling({ status, ready, shared, lasts, known, test }: Standing) {
  const settled = useRef<IntegrationStatus>(null)
  const mayTell = useWorkspace().me?.permissions.canManageIntegrations === true
  const isWrong =
    status === 'unreachable' || (shared ? !usable(status) : lasts && status === 'token_expiring')
  const mendable = mayTell && ready && isWrong
  const tell = useEffectEvent((disputed: IntegrationStatus) => {
    if (settled.current === disputed) return
    settled.current = disputed
    test()
  })
  useEffect(() => {
    if (!known || !mendable) return
    // A form that has just been saved has its own test made.
    const timer = setTimeout(() => tell(status))
    return () => clearTimeout(timer)
  }, [known, mendable, status])
}
