/** One tool beside the table: what its state means, the way to set it up, what the workspace knows of it. */
import { KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { ConnectorStatus } from '../../../common/connections'
import { useApi } from '../../ui/data'
import { OS } from '../../ui/format'
import { Button, Drawer, InlineAlert, keepInView } from '../../ui/kit'
import {
  CONNECTION_LABEL,
  type IntegrationRow,
  STATUS_META,
  stagesProse,
  TOOL_CATALOG,
  toolIconComponent,
} from '../catalog'
import { type LocalToolController, useLocalTool } from '../controllers/local-tool'
import { type McpToolController, useMcpTool } from '../controllers/mcp-tool'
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
import { DrawerActions } from './drawer-actions'
import { useReconciling } from './reconcile'
import { alertContent, lackingHere, overLimit } from './status-alert'

interface IntegrationDrawerProps {
  row: IntegrationRow
  onClose: () => void
  /** Called when the workspace may know something new of the tool. */
  onChanged: () => void
}

/** Belongs to one tool: give it the tool’s id as key. */
export function IntegrationDrawer({ row, onClose, onChanged }: IntegrationDrawerProps) {
  const { toolId, name, setup, status, connectionType } = row
  const isRegistered = status !== 'disconnected'
  const stages = stagesProse(row.stagesUsed)

  // Only the one that fits the tool's setup asks for a status; the other stays empty.
  const local = useLocalTool({ toolId, enabled: setup === 'cli', onChanged })
  const mcp = useMcpTool({ toolId, enabled: setup === 'mcp', onChanged })
  const tool = setup === 'mcp' ? mcp : local
  const session = useTerminal(toolId)

  const isProgramReady = setup === 'cli' && local.status !== null && isReady(local.status)
  const isServiceReady = setup !== 'cli' && mcp.status !== null && isUsable(mcp.status)
  const saysNothing = tool.notice === null && tool.error === null
  useReconciling({
    status,
    ready: isProgramReady || isServiceReady,
    // GitHub Actions uses the same connection, but whoever has disconnected it wants it so.
    connectedInSettings: toolId === 'github',
    tokenLasts: hasLastingToken(mcp.status),
    // What has just been tested, or has failed, needs no other test.
    isCertain: saysNothing && tool.status !== null && !tool.checking && tool.busy === null,
    test: tool.test,
  })

  // Every test is among the newest calls, also one that has changed nothing else.
  const checks = useApi(
    'integrations.listChecks',
    () => window.plovin!.integrations.listChecks(toolId),
    [toolId],
    { asOf: `${status} ${row.lastUsedAt} ${row.recentCalls[0]?.at}` },
  )
  const lastCheck = checks.data?.[0]
  const lastFailure = lastCheck && !lastCheck.ok ? lastCheck.message : null
  const isLackingHere = isRegistered && local.status !== null && !isProgramReady
  const alert = alertContent(row, lastFailure, mcp.status?.ollama) ?? alertOfThisComputer(row, isLackingHere)

  // Users can always end their own access, also when they may not end the workspace’s connection.
  const mayNotConnect = useMayNotConnect()
  const hasOwnAccess = mcp.status !== null && keepsOwnAccess(mcp.status)
  const onlyHere = hasOwnAccess && (!isRegistered || mayNotConnect !== undefined)

  const [isDisconnecting, setIsDisconnecting] = useState(false)
  // Counts the clicks on “Rotate token” for tools whose token is replaced in a form: each click opens that form.
  const [rotateSignal, setRotateSignal] = useState(0)
  const panel = { toolId, name, stagesLabel: stages, connected: isRegistered, session }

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
      {alert && (setup || isRegistered) && (
        <InlineAlert tone={alert.tone} title={alert.title}>
          {alert.body}
        </InlineAlert>
      )}
      {status === 'token_expiring' && (
        <RotateButton tool={mcp} onOpenForm={() => setRotateSignal(last => last + 1)} />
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
      <OperationOutcome tool={tool} />
      <Configuration row={row} signedOut={local.status?.auth.state === 'signed_out'} />
      <RecentCalls calls={row.recentCalls} />
      {(isRegistered || Boolean(checks.data?.length)) && <Checks checks={checks} />}
      {(isRegistered || hasOwnAccess || isProgramReady) && (
        <DrawerActions
          tool={tool}
          program={isProgramReady ? local : null}
          canTest={setup !== null && isRegistered}
          canDisconnect={isRegistered || hasOwnAccess}
          onlyHere={onlyHere}
          onDisconnect={() => setIsDisconnecting(true)}
        />
      )}
      {isDisconnecting && (
        <DisconnectDialog
          row={row}
          local={local.status}
          service={mcp.status}
          onlyHere={onlyHere}
          onClose={() => setIsDisconnecting(false)}
          onDisconnected={remainingStep => {
            setIsDisconnecting(false)
            onChanged()
            void tool.forget(remainingStep)
          }}
        />
      )}
    </Drawer>
  )
}

const SETUP_TOOL_NAMES = new Intl.ListFormat('en-GB').format(
  TOOL_CATALOG.filter(tool => tool.setup).map(tool => tool.name),
)

/** What is wrong with a tool on this computer alone, while its connection in the workspace is fine. */
function alertOfThisComputer({ name, limitedUntil }: IntegrationRow, isLackingHere: boolean) {
  if (isLackingHere) return lackingHere(name)
  return limitedUntil ? overLimit(limitedUntil) : null
}

/** Whether the SonarQube token on this computer works for longer. Each user pastes one of their own. */
const hasLastingToken = (status: ConnectorStatus | null) =>
  Boolean(status?.sonar?.user) && !expiryOf(status!.sonar!.tokenExpiry).soon

/**
 * Whether this computer keeps something that gives this user access to the tool. It counts even if the service can't be
 * reached or refuses it by now. Servers, models and GitHub are removed in their own panels.
 */
function keepsOwnAccess({ kind, authorized, error, ...parts }: ConnectorStatus): boolean {
  if (kind === 'oauth') return authorized || error !== null
  return Boolean(parts.sonar ?? parts.proxyManager?.url ?? (parts.slack?.token || parts.obsidian?.key))
}

/** So that the keyboard goes on in the drawer. */
const takeFocus = (drawer: HTMLElement | null) => drawer?.focus()

/** Replaces a token that expires soon: at once where the service gives a new one, else in the form for it. */
function RotateButton({ tool, onOpenForm }: { tool: McpToolController; onOpenForm: () => void }) {
  if (!tool.status) return null
  const { kind, authorized } = tool.status
  const canRotate = kind === 'token' || (kind === 'oauth' && authorized)
  if (!canRotate) return null
  return (
    <Button
      variant="primary"
      icon={KeyRound}
      loading={tool.busy === 'rotate'}
      disabled={tool.busy !== null && tool.busy !== 'rotate'}
      onClick={kind === 'oauth' ? tool.rotate : onOpenForm}
    >
      Rotate token
    </Button>
  )
}

/** How the last operation on the tool went. */
const OperationOutcome = ({ tool }: { tool: LocalToolController | McpToolController }) => (
  <>
    {tool.error && (
      <InlineAlert
        ref={keepInView}
        tone="danger"
        actions={
          tool.blocked && (
            <Button size="sm" onClick={tool.unblock}>
              Stop it
            </Button>
          )
        }
      >
        {tool.error}
      </InlineAlert>
    )}
    {tool.notice && (
      <InlineAlert ref={keepInView} tone={tool.notice.ok ? 'success' : 'warning'}>
        {tool.notice.text}
      </InlineAlert>
    )}
  </>
)
