/** Every tool that the pipeline can call: its name, what it does, how it is reached and which stages call it. */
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
  id: string,
  name: string,
  connectionType: ConnectionType,
  stagesUsed: readonly number[],
  setup: ToolSetup | null,
  purpose: string,
]

const ROWS: Row[] = [
  ['chatgpt', 'ChatGPT', 'terminal', [3], 'cli', 'Image and styleguide generation'],
  ['plovin_platform', 'Plovin Platform', 'mcp', [1, 2, 5], 'mcp', 'Specs, product docs and build plans'],
  ['vask', 'VASK', 'cli', [6], 'cli', 'SPEC-driven feature breakdown'],
  ['claude_code', 'Claude Code', 'terminal', [6, 7, 9], 'cli', 'Implementation and LLM review'],
  [
    'opencode',
    'OpenCode',
    'terminal',
    [1, 2, 3, 4, 5, 6, 7],
    'cli',
    'Coding agent on Plovin Platform (or Ollama) models, the default when none is connected',
  ],
  ['pen_dev', 'Pen.dev', 'mcp', [4], 'mcp', 'Screen flow and design tokens'],
  ['github', 'GitHub', 'api', [6, 8, 10], 'mcp', 'Repositories, pull requests and releases'],
  ['stitch', 'Stitch', 'mcp', [3], null, 'UI and visual identity generation'],
  ['sonarqube', 'SonarQube', 'mcp', [7], 'mcp', 'Quality gate and hotspots'],
  ['semgrep', 'Semgrep', 'cli', [7], 'cli', 'Static security analysis'],
  ['lint_typecheck', 'Lint and Typecheck', 'cli', [7], null, 'ESLint and tsc'],
  ['docker', 'Docker', 'cli', [7, 8, 10], 'mcp', 'Image build and container run'],
  ['playwright', 'Playwright', 'mcp', [7, 9], 'cli', 'UI tests and environment validation'],
  ['cloudflare', 'Cloudflare', 'mcp', [8, 10], 'mcp', 'DNS and tunnels for test and prod'],
  [
    'nginx_proxy_manager',
    'Nginx Proxy Manager',
    'mcp',
    [8, 10],
    'mcp',
    'Routing to the test and production environments',
  ],
  ['figma', 'Figma', 'mcp', [3, 4], 'mcp', 'Design files, components and screen references'],
  ['figcraft', 'FigCraft', 'mcp', [4], null, 'Open-source interface design with Dev Mode code'],
  ['doop', 'Doop', 'mcp', [3, 4], null, 'Canvas where agents design frames in HTML'],
  ['kimi_code', 'Kimi Code', 'terminal', [6, 7], null, 'Implementation with Kimi models'],
  ['gemini', 'Gemini', 'terminal', [6, 7], 'cli', 'Implementation and long-context review'],
  [
    'ollama',
    'Ollama',
    'api',
    [1, 2, 3, 4, 5, 6, 7],
    'mcp',
    `Open models on ${OS.thisDevice}, an alternative provider for OpenCode`,
  ],
  ['obsidian', 'Obsidian', 'mcp', [1, 2], 'mcp', 'Notes and knowledge base for specs'],
  ['openspec', 'OpenSpec', 'cli', [1, 5, 6], null, 'Change proposals and spec deltas'],
  ['spec_kit', 'Spec Kit', 'cli', [1, 5, 6], null, 'Spec, plan and tasks per feature'],
  ['bmad', 'BMAD Method', 'cli', [1, 5, 6], null, 'Agent team from brief to stories'],
  ['notion', 'Notion', 'mcp', [1, 2], null, 'Pages and databases for specs'],
  ['sharepoint', 'Microsoft SharePoint', 'api', [1, 2], null, 'Documents and sites for specs'],
  ['snyk', 'Snyk', 'cli', [7], null, 'Dependency, code and container vulnerabilities'],
  ['veracode', 'Veracode', 'cli', [7], null, 'Static and dependency scans with policy checks'],
  ['fortify', 'Fortify', 'cli', [7], null, 'Static application security testing'],
  ['checkmarx', 'Checkmarx', 'cli', [7], null, 'SAST, SCA and IaC scans on Checkmarx One'],
  ['jenkins', 'Jenkins', 'mcp', [7, 8, 10], null, 'CI builds and deploy jobs'],
  ['github_actions', 'GitHub Actions', 'api', [7, 8, 10], 'mcp', 'CI workflows and deploys on GitHub'],
  ['azure_devops', 'Azure DevOps', 'mcp', [6, 8, 10], null, 'Repositories, pipelines and work items'],
  ['jira', 'Jira Cloud', 'mcp', [5, 6], null, 'Epics and issues from the build plan'],
  ['asana', 'Asana', 'mcp', [5, 6], null, 'Projects and tasks from the build plan'],
  ['zoho_sprints', 'Zoho Sprints', 'api', [5, 6], null, 'Sprints and work items from the build plan'],
  ['linear', 'Linear', 'mcp', [5, 6], 'mcp', 'Projects and issues from the build plan'],
  ['clickup', 'ClickUp', 'mcp', [5, 6], null, 'Lists and tasks from the build plan'],
  ['ssh', 'SSH', 'ssh', [8, 10], 'mcp', 'Deploys and commands on remote servers'],
  ['argocd', 'Argo CD', 'mcp', [8, 10], null, 'GitOps sync for test and prod'],
  ['vercel', 'Vercel', 'mcp', [8, 10], 'mcp', 'Preview and production deploys'],
  ['google_cloud', 'Google Cloud', 'mcp', [8, 10], null, 'Cloud Run deploys and GCP resources'],
  ['aws', 'AWS', 'mcp', [8, 10], null, 'Deploys and infrastructure on AWS'],
  ['slack', 'Slack', 'api', [], 'mcp', 'Approval requests and run updates'],
  ['discord', 'Discord', 'api', [], null, 'Run updates through a bot or webhook'],
  ['teams', 'Microsoft Teams', 'api', [], null, 'Approval requests and run updates'],
  ['email', 'Email', 'smtp', [], null, 'Approval requests and run summaries'],
]

export const TOOL_CATALOG: readonly ToolCatalogEntry[] = ROWS.map(
  ([id, name, connectionType, stagesUsed, setup, purpose]) => ({
    id,
    name,
    purpose,
    connectionType,
    stagesUsed,
    setup,
    fallback: id === 'opencode',
    provider: id === 'ollama',
  }),
)

const BY_ID = new Map(TOOL_CATALOG.map(tool => [tool.id, tool]))

export const catalogTool = (id: string): ToolCatalogEntry | undefined => BY_ID.get(id)
