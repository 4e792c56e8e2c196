/** Sets up a service or a desktop application with an MCP server, each by its own panel. */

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

export function McpSetup(props: McpSetupProps) {
  const { toolId, connected, tool } = props
  const { status, checking, busy, detect, test } = tool
  const title = MCP_TOOL[toolId]!.product
  if (!status) {
    return (
      <Section title={title}>
        {checking ? (
          <Loading>Checking the MCP server…</Loading>
        ) : (
          <>
            <Note tone="warning" icon={TriangleAlert}>
              Couldn’t check the MCP server.
            </Note>
            <Button icon={RefreshCw} onClick={detect}>
              Check again
            </Button>
          </>
        )}
      </Section>
    )
  }

  const Panel = PANELS[toolId as ServiceId]
  // What the workspace knows of the tool names its server, its user and its settings.
  const configure = async (input: unknown) => {
    const saved = await tool.configure(input)
    if (saved && connected) void test()
    return saved
  }
  return (
    <Section title={title} onRefresh={busy || checking ? undefined : detect} refreshing={checking}>
      <Panel {...props} tool={{ ...tool, configure }} status={status} />
      {isUsable(status) && status.tools.length > 0 && <ToolList tools={status.tools} />}
      {/* What the workspace knows of the tool names the model. */}
      {toolId === 'plovin_platform' && <PlovinModelPicker connected={connected} onSaved={test} />}
    </Section>
  )
}
