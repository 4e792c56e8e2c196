/** Every tool that the pipeline can call: its name, what it does, how it is reached and which stages call it. */
import { TOOL_NAMES, type ToolId } from '../../../common/tools'
import type { ConnectionType } from '../../../main/integrations/records'
import { OS } from '../../ui/format/platform'

/** Which panel sets the tool up: a program on this machine, or a server to connect to. */
export type ToolSetup = 'cli' | 'mcp'

export interface ToolCatalogEntry {
  id: string
  name: string
  purpose: string
  connectionType: ConnectionType
  /** Ascending; empty for the tools that notify, which no stage calls. */
  stagesUsed: readonly number[]
  /** None: can't be set up yet. */
  setup: ToolSetup | null
  /** The coding agent that runs the coding stages when no other is connected. */
  fallback?: boolean
  /** Serves models to another tool. */
  provider?: boolean
}

type Row = [
  connectionType: ConnectionType,
  stagesUsed: readonly number[],
  setup: ToolSetup | null,
  purpose: string,
]

const ROWS: Record<ToolId, Row> = {
  chatgpt: ['terminal', [3], 'cli', 'Image and styleguide generation'],
  plovin_platform: ['mcp', [1, 2, 5], 'mcp', 'Specs, product docs and build plans'],
  vask: ['cli', [6], 'cli', 'SPEC-driven feature breakdown'],
  claude_code: ['terminal', [6, 7, 9], 'cli', 'Implementation and LLM review'],
  opencode: [
    'terminal',
    [1, 2, 3, 4, 5, 6, 7],
    'cli',
    'Coding agent on Plovin Platform (or Ollama) models, the default when none is connected',
  ],
  pen_dev: ['mcp', [4], 'mcp', 'Screen flow and design tokens'],
  github: ['api', [6, 8, 10], 'mcp', 'Repositories, pull requests and releases'],
  stitch: ['mcp', [3], null, 'UI and visual identity generation'],
  sonarqube: ['mcp', [7], 'mcp', 'Quality gate and hotspots'],
  semgrep: ['cli', [7], 'cli', 'Static security analysis'],
  lint_typecheck: ['cli', [7], null, 'ESLint and tsc'],
  docker: ['cli', [7, 8, 10], 'mcp', 'Image build and container run'],
  playwright: ['mcp', [7, 9], 'cli', 'UI tests and environment validation'],
  cloudflare: ['mcp', [8, 10], 'mcp', 'DNS and tunnels for test and prod'],
  nginx_proxy_manager: ['mcp', [8, 10], 'mcp', 'Routing to the test and production environments'],
  figma: ['mcp', [3, 4], 'mcp', 'Design files, components and screen references'],
  figcraft: ['mcp', [4], null, 'Open-source interface design with Dev Mode code'],
  doop: ['mcp', [3, 4], null, 'Canvas where agents design frames in HTML'],
  kimi_code: ['terminal', [6, 7], null, 'Implementation with Kimi models'],
  gemini: ['terminal', [6, 7], 'cli', 'Implementation and long-context review'],
  ollama: [
    'api',
    [1, 2, 3, 4, 5, 6, 7],
    'mcp',
    `Open models on ${OS.thisDevice}, an alternative provider for OpenCode`,
  ],
  obsidian: ['mcp', [1, 2], 'mcp', 'Notes and knowledge base for specs'],
  openspec: ['cli', [1, 5, 6], null, 'Change proposals and spec deltas'],
  spec_kit: ['cli', [1, 5, 6], null, 'Spec, plan and tasks per feature'],
  bmad: ['cli', [1, 5, 6], null, 'Agent team from brief to stories'],
  notion: ['mcp', [1, 2], null, 'Pages and databases for specs'],
  sharepoint: ['api', [1, 2], null, 'Documents and sites for specs'],
  snyk: ['cli', [7], null, 'Dependency, code and container vulnerabilities'],
  veracode: ['cli', [7], null, 'Static and dependency scans with policy checks'],
  fortify: ['cli', [7], null, 'Static application security testing'],
  checkmarx: ['cli', [7], null, 'SAST, SCA and IaC scans on Checkmarx One'],
  jenkins: ['mcp', [7, 8, 10], null, 'CI builds and deploy jobs'],
  github_actions: ['api', [7, 8, 10], 'mcp', 'CI workflows and deploys on GitHub'],
  azure_devops: ['mcp', [6, 8, 10], null, 'Repositories, pipelines and work items'],
  jira: ['mcp', [5, 6], null, 'Epics and issues from the build plan'],
  asana: ['mcp', [5, 6], null, 'Projects and tasks from the build plan'],
  zoho_sprints: ['api', [5, 6], null, 'Sprints and work items from the build plan'],
  linear: ['mcp', [5, 6], 'mcp', 'Projects and issues from the build plan'],
  clickup: ['mcp', [5, 6], null, 'Lists and tasks from the build plan'],
  ssh: ['ssh', [8, 10], 'mcp', 'Deploys and commands on remote servers'],
  argocd: ['mcp', [8, 10], null, 'GitOps sync for test and prod'],
  vercel: ['mcp', [8, 10], 'mcp', 'Preview and production deploys'],
  google_cloud: ['mcp', [8, 10], null, 'Cloud Run deploys and GCP resources'],
  aws: ['mcp', [8, 10], null, 'Deploys and infrastructure on AWS'],
  slack: ['api', [], 'mcp', 'Approval requests and run updates'],
  discord: ['api', [], null, 'Run updates through a bot or webhook'],
  teams: ['api', [], null, 'Approval requests and run updates'],
  email: ['smtp', [], null, 'Approval requests and run summaries'],
}

export const TOOL_CATALOG: readonly ToolCatalogEntry[] = (Object.keys(ROWS) as ToolId[]).map(id => {
  const [connectionType, stagesUsed, setup, purpose] = ROWS[id]
  return {
    id,
    name: TOOL_NAMES[id],
    purpose,
    connectionType,
    stagesUsed,
    setup,
    fallback: id === 'opencode',
    provider: id === 'ollama',
  }
})

const BY_ID = new Map(TOOL_CATALOG.map(tool => [tool.id, tool]))

export const catalogTool = (id: string): ToolCatalogEntry | undefined => BY_ID.get(id)
