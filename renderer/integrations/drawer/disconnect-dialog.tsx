/** Asks before a tool is disconnected, and says which stages that stops and what stays on this computer. */
import { Unplug } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ConnectorStatus } from '../../../common/connections'
import type { ServiceId } from '../../../common/tools'
import type { ToolStatus } from '../../../main/integrations/tool-adapter'
import { useAction } from '../../ui/data'
import { OS } from '../../ui/format'
import { ConfirmDialog } from '../../ui/kit'
import { type IntegrationRow, MCP_TOOL, unusedTool } from '../catalog'
import { ExternalLink } from '../setup/pieces'

/**
 * Asks for confirmation and then ends either this user's own access to a tool or the workspace's
 * connection, depending on `onlyHere`. The same flag picks the wording and goes along with the
 * request, so what is announced and what is asked for agree. The sentence on what remains comes
 * from `local` for command line tools and from `service` for the others. On success the remaining
 * step is handed to the parent, which has to close the dialog; after a failure it stays open with
 * the error.
 */
interface DisconnectDialogProps {
  row: IntegrationRow
  local: ToolStatus | null
  service: ConnectorStatus | null
  /** Removes only this user's own access. The workspace keeps its connection. */
  onlyHere: boolean
  onClose: () => void
  /** Gets a sentence with what the user still has to do, or null. */
  onDisconnected: (remainingStep: string | null) => void
}

export function DisconnectDialog({
  row,
  local,
  service,
  onlyHere,
  onClose,
  onDisconnected,
}: DisconnectDialogProps) {
  const { toolId, name, stagesUsed } = row
  const { busy, error, run } = useAction<'disconnect'>()
  const disconnect = async () => {
    const request = () => window.plovin!.integrations.disconnect(toolId, onlyHere)
    // `run` gets the request as a function, so nothing is sent before the user confirms. Its
    // `busy` and `error` feed the dialog below.
    const result = await run('disconnect', request, `Couldn’t disconnect ${name}.`)
    if (result.ok) onDisconnected(result.data)
  }

  // Can be null or undefined for a service without a status or without an entry in the table;
  // React then renders nothing in its place. A command line tool gets a sentence even while
  // `local` is null.
  const whatStays = row.setup === 'cli' ? programStays(local) : service && serviceStays(service)

  return (
    <ConfirmDialog
      icon={Unplug}
      title={onlyHere ? `Remove ${name} from ${OS.thisDevice}?` : `Disconnect ${name}?`}
      confirm={onlyHere ? 'Remove' : 'Disconnect'}
      confirmIcon={Unplug}
      busy={busy !== null}
      error={error}
      onClose={onClose}
      onConfirm={disconnect}
    >
      {onlyHere ? (
        <p>{whatStays} Nothing changes for the others in the workspace.</p>
      ) : (
        <p>
          {stagesUsed.length
            ? unusedTool(row, 'it’s connected again')
            : 'Notifications stop until it’s connected again.'}{' '}
          This is for everybody in the workspace
          {toolId === 'claude_code' && '; Talk with AI teammates goes on wherever it’s signed in'}.{' '}
          {whatStays}
        </p>
      )}
    </ConfirmDialog>
  )
}

function programStays(status: ToolStatus | null): string {
  const product = status?.product
  // `product` is undefined without a status, but such a call ends in the default branch, which
  // doesn't use it. The `sign_in` step ends there too.
  switch (status?.step2) {
    case 'agents':
      return `The CLI and its commands stay installed on ${OS.thisDevice}.`
    case 'browser':
      return `${product} and its browser stay installed on ${OS.thisDevice}.`
    case 'account':
      return `${product} stays installed (and signed in, if it is) on ${OS.thisDevice}.`
    case 'provider':
      return `${product} stays installed, and coding stages still fall back to it when no other agent is connected.`
    default:
      return `The CLI stays installed and signed in on ${OS.thisDevice}.`
  }
}

/** What stays or ends when a service is disconnected. Nothing is said of services that aren't in the table below. */
const serviceStays = (status: ConnectorStatus): ReactNode =>
  status.kind === 'oauth'
    ? `Plovin’s access to your ${MCP_TOOL[status.toolId]?.account ?? 'account'} is revoked.`
    : SERVICE_STAYS[status.toolId as ServiceId]?.(status)

/**
 * Looked up by tool id, and only for kinds other than `oauth`. The entries are functions because
 * some sentences depend on the status. A tool without an entry yields undefined.
 */
const SERVICE_STAYS: Partial<Record<ServiceId, (status: ConnectorStatus) => ReactNode>> = {
  // With a remote host set, the sentence goes on after “stays installed” with the removal of the
  // host and its passphrase; with `remote` null or no Docker facts it ends there.
  docker: ({ docker }) =>
    `Docker stays installed on ${OS.thisDevice}${docker?.remote ? '; the remote host and its saved passphrase are removed' : ''}.`,
  ssh: () =>
    `The saved servers and their passphrases are removed from ${OS.thisDevice}; your keys and known_hosts stay as they are.`,
  sonarqube: () =>
    `The token is removed from ${OS.thisDevice}; it stays valid in SonarQube until you revoke it there.`,
  slack: () =>
    `The bot token is removed from ${OS.thisDevice} and nothing more is posted from it; the app stays installed in your Slack workspace until you remove it there.`,
  obsidian: () =>
    `The API key and export settings are removed from ${OS.thisDevice}; the plugin keeps running in Obsidian until you turn it off there.`,
  ollama: () =>
    `The server, its key and the provider choice are removed from ${OS.thisDevice}: OpenCode runs on the Plovin Platform again. Ollama and its models stay installed.`,
  nginx_proxy_manager: () =>
    `The login is removed from ${OS.thisDevice}; the user stays in Nginx Proxy Manager.`,
  github_actions: () =>
    `GitHub stays connected on ${OS.thisDevice}. Only GitHub Actions is unregistered from the pipeline.`,
  // Holds a link, so it is JSX and not a string; this is why the table's functions return
  // `ReactNode`.
  github: ({ github }) => (
    <>
      Plovin forgets the GitHub token on {OS.thisDevice}, as Disconnect in Repository providers does: cloning,
      repository creation, pull requests and GitHub Actions stop until you connect again. To revoke it
      everywhere, also remove Plovin in <ExternalLink href={github?.manageUrl}>GitHub settings</ExternalLink>.
    </>
  ),
}
