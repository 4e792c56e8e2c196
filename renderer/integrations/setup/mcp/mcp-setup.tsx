/** The panel that connects a service or a desktop application. What is in it differs by tool. */
import { RefreshCw, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { ServiceId } from '../../../../common/tools'
import { Button, Loading } from '../../../ui/kit'
import { MCP_TOOL } from '../../catalog'
import { DockerSetup } from '../docker/docker-setup'
import { ObsidianSetup } from '../obsidian/obsidian-setup'
import { OllamaSetup } from '../ollama/ollama-setup'
import type { McpPanelProps, McpSetupProps } from '../panel'
import { Note, Section, ToolList } from '../pieces'
import { ProxyManagerSetup } from '../proxy-manager/proxy-manager-setup'
import { SlackSetup } from '../slack/slack-setup'
import { SonarQubeSetup } from '../sonarqube/sonarqube-setup'
import { SshSetup } from '../ssh/ssh-setup'
import { GithubSetup } from './github-setup'
import { LocalAppSteps } from './local-app-steps'
import { OauthSteps } from './oauth-steps'
import { PlovinModelPicker } from './plovin-models'
import { isUsable } from './words'

/**
 * The `Record` makes the type checker ask for a panel for each `ServiceId`, so a new service can't
 * be added without one. Tools that connect in the same way share a component.
 */
const PANELS: Record<ServiceId, (props: McpPanelProps) => ReactNode> = {
  plovin_platform: OauthSteps,
  pen_dev: LocalAppSteps,
  github: GithubSetup,
  sonarqube: SonarQubeSetup,
  docker: DockerSetup,
  cloudflare: OauthSteps,
  nginx_proxy_manager: ProxyManagerSetup,
  figma: LocalAppSteps,
  ollama: OllamaSetup,
  obsidian: ObsidianSetup,
  github_actions: GithubSetup,
  linear: OauthSteps,
  ssh: SshSetup,
  vercel: OauthSteps,
  slack: SlackSetup,
}

interface WithoutStatusProps {
  title: string
  checking: boolean
  onRetry: () => void
}

const WithoutStatus = ({ title, checking, onRetry }: WithoutStatusProps) => (
  <Section title={title}>
    {checking ? (
      <Loading>Checking the MCP server…</Loading>
    ) : (
      <>
        <Note tone="warning" icon={TriangleAlert}>
          Couldn’t check the MCP server.
        </Note>
        <Button icon={RefreshCw} onClick={onRetry}>
          Check again
        </Button>
      </>
    )}
  </Section>
)

export function McpSetup(props: McpSetupProps) {
  const { toolId, connected, tool } = props
  const { status, checking, busy, detect, test } = tool
  const title = MCP_TOOL[toolId]!.product
  // Panels take a status that is not null, so this has to return before one is rendered. Once
  // there is a status, a further check leaves the panel in place and only marks the section as
  // refreshing.
  if (!status) return <WithoutStatus title={title} checking={checking} onRetry={detect} />

  // After a change, the test tells the workspace the tool's new server, user and settings.
  const configure = async (input: unknown) => {
    const isSaved = await tool.configure(input)
    // Not awaited, so the form that saved gets its answer without waiting for the test. A failed
    // save starts no test, and neither does a tool that isn't connected.
    if (isSaved && connected) void test()
    return isSaved
  }
  // The cast is a promise to the type checker: an id without an entry in `PANELS` would give
  // undefined here, and rendering would throw.
  const Panel = PANELS[toolId as ServiceId]
  // The wrapped `configure` comes after the spread and so replaces the controller's own; a panel
  // that saves through its `tool` gets the test as well. Refreshing by hand is withheld while the
  // tool is busy or being checked.
  return (
    <Section title={title} onRefresh={busy || checking ? undefined : detect} refreshing={checking}>
      <Panel {...props} tool={{ ...tool, configure }} status={status} />
      {isUsable(status) && status.tools.length > 0 && <ToolList tools={status.tools} />}
      {/* The test tells the workspace which model is the default. */}
      {toolId === 'plovin_platform' && <PlovinModelPicker connected={connected} onSaved={test} />}
    </Section>
  )
}
