// The tools that a pipeline can call: one record for each. What main process, services and screens know of a tool
// follows from it; only its code, its panel and its mark stand elsewhere, in tables that don't compile without them.

export const CONNECTION_TYPES = ['terminal', 'cli', 'mcp', 'api', 'ssh', 'smtp'] as const
/**
 * Derived from the array above, whose `as const` keeps the literals; without it this would be
 * plain `string`. A new way to connect is added to the array, and the union follows.
 */
export type ConnectionType = (typeof CONNECTION_TYPES)[number]

/**
 * Shared by the `github` and `github_actions` entries as their `noRotation`, so both give the same
 * reason in the same words.
 */
const GITHUB_RENEWS = 'GitHub renews its token by itself. If it stops working, connect GitHub again.'

/** The headings under which tools are listed, in their order. */
export const TOOL_HEADINGS = [
  'AI agents',
  'Specs & knowledge',
  'Design',
  'Code & management',
  'Quality & security',
  'Build & CI',
  'Deploy & network',
  'Notifications',
] as const

/** A program on the user's computer. */
interface ToolProgram {
  /**
   * What `productOf` returns for the tool. It can differ from the tool's own name: the tool
   * "ChatGPT" has the product "Codex CLI".
   */
  product: string
  /** What the program is connected to once it is installed: the account that signs it in, or whatever else it needs. */
  account: string
  /** Named when a broken copy of the program has to go. */
  npmPackage?: string
  /** The program gives up the last sign-in before it begins another, which then may not come about. */
  signsOutFirst?: boolean
}

/** A server, or a desktop application with one. */
export interface ToolService {
  /**
   * `productOf` falls back to this when the tool has no `program`. For several tools it names the
   * server and not the brand, as in "Figma MCP" for "Figma".
   */
  product: string
  /** What the user authorises with. */
  account: string
  /** Where the user approves the access. */
  portal?: string
  /** A warning beside the authorisation. */
  note?: string
  /** Why the token isn't renewed from here. */
  noRotation?: string
}

/** A tool that is neither a program nor a service can't be set up yet. */
export interface Tool {
  /**
   * The name that sentences about the tool are built from: `toolName` and `TOOL_NAMES` both read
   * it, and `attentionMessage` puts it before "is unreachable" or "’s token is expiring". It has
   * to read well in those places.
   */
  name: string
  /** "{thisDevice}" stands for this computer, in the word of its system. */
  purpose: string
  /** The tool's heading, and its place below that. */
  group: readonly [heading: (typeof TOOL_HEADINGS)[number], place: number]
  /** The stages that call the tool, ascending. Tools for notices have none: they report on every stage and hold none back. */
  stages: readonly number[]
  /**
   * Says nothing about whether the tool has a `program` or a `service`. Semgrep and Docker are
   * both "cli", yet the first has a program and the second a service; Playwright is "mcp" and has
   * a program.
   */
  connectionType: ConnectionType
  /**
   * Its presence alone makes the tool's id a `ProgramId`, so adding or removing it changes which
   * ids the compiler accepts wherever that type is asked for.
   */
  program?: ToolProgram
  /**
   * The counterpart for `ServiceId`. The type would allow a tool both parts, but no entry below
   * has both; if one did, its id would belong to both unions and `productOf` would name the
   * program.
   */
  service?: ToolService
}

/** In the order of the catalog. */
export const TOOLS = {
  chatgpt: {
    name: 'ChatGPT',
    purpose: 'Image and styleguide generation',
    group: ['AI agents', 4],
    stages: [3],
    connectionType: 'terminal',
    program: { product: 'Codex CLI', account: 'ChatGPT', npmPackage: '@openai/codex', signsOutFirst: true },
  },
  plovin_platform: {
    name: 'Plovin Platform',
    purpose: 'Specs, product docs and build plans',
    group: ['AI agents', 1],
    stages: [1, 2, 5],
    connectionType: 'mcp',
    service: { product: 'Plovin Platform MCP', account: 'Plovin account', portal: 'Plovin account portal' },
  },
  vask: {
    name: 'VASK',
    purpose: 'SPEC-driven feature breakdown',
    group: ['Specs & knowledge', 1],
    stages: [6],
    connectionType: 'cli',
    program: { product: 'VASK', account: 'Claude Code', npmPackage: '@plovin/vask' },
  },
  claude_code: {
    name: 'Claude Code',
    purpose: 'Implementation and LLM review',
    group: ['AI agents', 2],
    stages: [6, 7, 9],
    connectionType: 'terminal',
    program: { product: 'Claude Code', account: 'Claude', npmPackage: '@anthropic-ai/claude-code' },
  },
  opencode: {
    name: 'OpenCode',
    purpose: 'Coding agent on Plovin Platform (or Ollama) models, the default when none is connected',
    group: ['AI agents', 3],
    stages: [1, 2, 3, 4, 5, 6, 7],
    connectionType: 'terminal',
    program: { product: 'OpenCode', account: 'Plovin Platform', npmPackage: 'opencode-ai' },
  },
  pen_dev: {
    name: 'Pen.dev',
    purpose: 'Screen flow and design tokens',
    group: ['Design', 1],
    stages: [4],
    connectionType: 'mcp',
    service: { product: 'Pen.dev MCP', account: 'Pen.dev account' },
  },
  github: {
    name: 'GitHub',
    purpose: 'Repositories, pull requests and releases',
    group: ['Code & management', 1],
    stages: [6, 8, 10],
    connectionType: 'api',
    service: { product: 'GitHub', account: 'GitHub account', portal: 'GitHub', noRotation: GITHUB_RENEWS },
  },
  stitch: {
    name: 'Stitch',
    purpose: 'UI and visual identity generation',
    group: ['Design', 3],
    stages: [3],
    connectionType: 'mcp',
  },
  sonarqube: {
    name: 'SonarQube',
    purpose: 'Quality gate and hotspots',
    group: ['Quality & security', 3],
    stages: [7],
    connectionType: 'mcp',
    service: {
      product: 'SonarQube MCP',
      account: 'SonarQube user token',
      noRotation: 'Paste a new SonarQube user token to rotate it.',
    },
  },
  semgrep: {
    name: 'Semgrep',
    purpose: 'Static security analysis',
    group: ['Quality & security', 2],
    stages: [7],
    connectionType: 'cli',
    program: { product: 'Semgrep', account: 'Semgrep' },
  },
  lint_typecheck: {
    name: 'Lint and Typecheck',
    purpose: 'ESLint and tsc',
    group: ['Quality & security', 1],
    stages: [7],
    connectionType: 'cli',
  },
  docker: {
    name: 'Docker',
    purpose: 'Image build and container run',
    group: ['Build & CI', 1],
    stages: [7, 8, 10],
    connectionType: 'cli',
    service: { product: 'Docker', account: 'Docker engine' },
  },
  playwright: {
    name: 'Playwright',
    purpose: 'UI tests and environment validation',
    group: ['Quality & security', 8],
    stages: [7, 9],
    connectionType: 'mcp',
    program: { product: 'Playwright MCP', account: 'a browser', npmPackage: '@playwright/mcp' },
  },
  cloudflare: {
    name: 'Cloudflare',
    purpose: 'DNS and tunnels for test and prod',
    group: ['Deploy & network', 2],
    stages: [8, 10],
    connectionType: 'mcp',
    service: { product: 'Cloudflare MCP', account: 'Cloudflare account', portal: 'Cloudflare dashboard' },
  },
  nginx_proxy_manager: {
    name: 'Nginx Proxy Manager',
    purpose: 'Routing to the test and production environments',
    group: ['Deploy & network', 1],
    stages: [8, 10],
    connectionType: 'mcp',
    service: { product: 'Nginx Proxy Manager MCP', account: 'Nginx Proxy Manager login' },
  },
  figma: {
    name: 'Figma',
    purpose: 'Design files, components and screen references',
    group: ['Design', 2],
    stages: [3, 4],
    connectionType: 'mcp',
    service: { product: 'Figma MCP', account: 'Figma account' },
  },
  figcraft: {
    name: 'FigCraft',
    purpose: 'Open-source interface design with Dev Mode code',
    group: ['Design', 4],
    stages: [4],
    connectionType: 'mcp',
  },
  doop: {
    name: 'Doop',
    purpose: 'Canvas where agents design frames in HTML',
    group: ['Design', 5],
    stages: [3, 4],
    connectionType: 'mcp',
  },
  kimi_code: {
    name: 'Kimi Code',
    purpose: 'Implementation with Kimi models',
    group: ['AI agents', 6],
    stages: [6, 7],
    connectionType: 'terminal',
  },
  gemini: {
    name: 'Gemini',
    purpose: 'Implementation and long-context review',
    group: ['AI agents', 5],
    stages: [6, 7],
    connectionType: 'terminal',
    program: { product: 'Gemini CLI', account: 'Google', npmPackage: '@google/gemini-cli' },
  },
  ollama: {
    name: 'Ollama',
    purpose: 'Open models on {thisDevice}, an alternative provider for OpenCode',
    group: ['AI agents', 7],
    stages: [1, 2, 3, 4, 5, 6, 7],
    connectionType: 'api',
    service: { product: 'Ollama', account: 'Ollama server' },
  },
  obsidian: {
    name: 'Obsidian',
    purpose: 'Notes and knowledge base for specs',
    group: ['Specs & knowledge', 5],
    stages: [1, 2],
    connectionType: 'mcp',
    service: { product: 'Obsidian MCP', account: 'Local REST API key' },
  },
  openspec: {
    name: 'OpenSpec',
    purpose: 'Change proposals and spec deltas',
    group: ['Specs & knowledge', 2],
    stages: [1, 5, 6],
    connectionType: 'cli',
  },
  spec_kit: {
    name: 'Spec Kit',
    purpose: 'Spec, plan and tasks per feature',
    group: ['Specs & knowledge', 3],
    stages: [1, 5, 6],
    connectionType: 'cli',
  },
  bmad: {
    name: 'BMAD Method',
    purpose: 'Agent team from brief to stories',
    group: ['Specs & knowledge', 4],
    stages: [1, 5, 6],
    connectionType: 'cli',
  },
  notion: {
    name: 'Notion',
    purpose: 'Pages and databases for specs',
    group: ['Specs & knowledge', 6],
    stages: [1, 2],
    connectionType: 'mcp',
  },
  sharepoint: {
    name: 'Microsoft SharePoint',
    purpose: 'Documents and sites for specs',
    group: ['Specs & knowledge', 7],
    stages: [1, 2],
    connectionType: 'api',
  },
  snyk: {
    name: 'Snyk',
    purpose: 'Dependency, code and container vulnerabilities',
    group: ['Quality & security', 4],
    stages: [7],
    connectionType: 'cli',
  },
  veracode: {
    name: 'Veracode',
    purpose: 'Static and dependency scans with policy checks',
    group: ['Quality & security', 5],
    stages: [7],
    connectionType: 'cli',
  },
  fortify: {
    name: 'Fortify',
    purpose: 'Static application security testing',
    group: ['Quality & security', 6],
    stages: [7],
    connectionType: 'cli',
  },
  checkmarx: {
    name: 'Checkmarx',
    purpose: 'SAST, SCA and IaC scans on Checkmarx One',
    group: ['Quality & security', 7],
    stages: [7],
    connectionType: 'cli',
  },
  jenkins: {
    name: 'Jenkins',
    purpose: 'CI builds and deploy jobs',
    group: ['Build & CI', 3],
    stages: [7, 8, 10],
    connectionType: 'mcp',
  },
  github_actions: {
    name: 'GitHub Actions',
    purpose: 'CI workflows and deploys on GitHub',
    group: ['Build & CI', 2],
    stages: [7, 8, 10],
    connectionType: 'api',
    service: {
      product: 'GitHub Actions',
      account: 'GitHub account',
      portal: 'GitHub',
      noRotation: GITHUB_RENEWS,
    },
  },
  azure_devops: {
    name: 'Azure DevOps',
    purpose: 'Repositories, pipelines and work items',
    group: ['Code & management', 2],
    stages: [6, 8, 10],
    connectionType: 'mcp',
  },
  jira: {
    name: 'Jira Cloud',
    purpose: 'Epics and issues from the build plan',
    group: ['Code & management', 3],
    stages: [5, 6],
    connectionType: 'mcp',
  },
  asana: {
    name: 'Asana',
    purpose: 'Projects and tasks from the build plan',
    group: ['Code & management', 4],
    stages: [5, 6],
    connectionType: 'mcp',
  },
  zoho_sprints: {
    name: 'Zoho Sprints',
    purpose: 'Sprints and work items from the build plan',
    group: ['Code & management', 5],
    stages: [5, 6],
    connectionType: 'api',
  },
  linear: {
    name: 'Linear',
    purpose: 'Projects and issues from the build plan',
    group: ['Code & management', 6],
    stages: [5, 6],
    connectionType: 'mcp',
    service: {
      product: 'Linear MCP',
      account: 'Linear account',
      portal: 'Linear web app',
      note: 'Linear gives Plovin read and write access to the workspace you pick. Pick the workspace the build plan’s projects and issues go to.',
    },
  },
  clickup: {
    name: 'ClickUp',
    purpose: 'Lists and tasks from the build plan',
    group: ['Code & management', 7],
    stages: [5, 6],
    connectionType: 'mcp',
  },
  ssh: {
    name: 'SSH',
    purpose: 'Deploys and commands on remote servers',
    group: ['Deploy & network', 3],
    stages: [8, 10],
    connectionType: 'ssh',
    service: { product: 'SSH', account: 'SSH login' },
  },
  argocd: {
    name: 'Argo CD',
    purpose: 'GitOps sync for test and prod',
    group: ['Build & CI', 4],
    stages: [8, 10],
    connectionType: 'mcp',
  },
  vercel: {
    name: 'Vercel',
    purpose: 'Preview and production deploys',
    group: ['Deploy & network', 4],
    stages: [8, 10],
    connectionType: 'mcp',
    service: {
      product: 'Vercel MCP',
      account: 'Vercel account',
      portal: 'Vercel dashboard',
      note: 'Vercel gives every MCP client read and write access to the team you pick, purchases included. Pick the team Plovin deploys to.',
    },
  },
  google_cloud: {
    name: 'Google Cloud',
    purpose: 'Cloud Run deploys and GCP resources',
    group: ['Deploy & network', 5],
    stages: [8, 10],
    connectionType: 'mcp',
  },
  aws: {
    name: 'AWS',
    purpose: 'Deploys and infrastructure on AWS',
    group: ['Deploy & network', 6],
    stages: [8, 10],
    connectionType: 'mcp',
  },
  slack: {
    name: 'Slack',
    purpose: 'Approval requests and run updates',
    group: ['Notifications', 1],
    stages: [],
    connectionType: 'api',
    service: {
      product: 'Slack',
      account: 'Slack workspace',
      portal: 'Slack',
      noRotation: 'Slack bot tokens don’t expire. To replace it, paste the new token in the Slack setup.',
    },
  },
  discord: {
    name: 'Discord',
    purpose: 'Run updates through a bot or webhook',
    group: ['Notifications', 2],
    stages: [],
    connectionType: 'api',
  },
  teams: {
    name: 'Microsoft Teams',
    purpose: 'Approval requests and run updates',
    group: ['Notifications', 3],
    stages: [],
    connectionType: 'api',
  },
  email: {
    name: 'Email',
    purpose: 'Approval requests and run summaries',
    group: ['Notifications', 4],
    stages: [],
    connectionType: 'smtp',
  },
} as const satisfies Record<string, Tool>

/**
 * The exact ids, such as 'chatgpt' or 'ssh'. This works because the table is checked with
 * `satisfies` and not annotated as `Record<string, Tool>`, which would widen its keys to `string`
 * and let any text pass as a tool.
 */
export type ToolId = keyof typeof TOOLS
/**
 * The ids of the tools whose entry has the given part. A mapped type first turns each id into
 * itself or `never`; indexing it with `ToolId` then gathers the values into a union, from which
 * `never` vanishes.
 */
type ToolWith<Part extends keyof Tool> = {
  /**
   * The test looks at the literal type of the entry and not at `Tool`, where the parts are
   * optional. For 'program', `semgrep` maps to 'semgrep' while `figma` maps to `never`; `stitch`
   * has neither part and drops out both times.
   */
  [Id in ToolId]: (typeof TOOLS)[Id] extends Record<Part, unknown> ? Id : never
}[ToolId]
/**
 * Follows from the table: an entry that gains a `program` joins by itself, and a record keyed by
 * this type then stops compiling until it has a line for the new id.
 */
export type ProgramId = ToolWith<'program'>
/**
 * Tools with neither part, such as `notion` or `jira`, are in neither union, so `productOf` can't
 * be called with their ids without a cast.
 */
export type ServiceId = ToolWith<'service'>

/**
 * Asks for own keys, because `in` would also find inherited ones and take "toString" or
 * "constructor" for a tool. After a true answer the compiler lets the id index `TOOLS`, which the
 * next two functions rely on.
 */
export const isTool = (id: string): id is ToolId => Object.hasOwn(TOOLS, id)
/**
 * An unknown id comes back unchanged, so a message can still name something: "pen_dev" gives
 * "Pen.dev", "my_tool" gives "my_tool".
 */
export const toolName = (id: string): string => (isTool(id) ? TOOLS[id].name : id)
/**
 * Decided by the empty `stages` and not by the heading. `blockingTools` disregards the status of
 * these tools, so an entry left with no stages for another reason would never hold a stage back
 * either. An unknown id isn't for notices and gives false.
 */
export const isForNotices = (id: string): boolean => isTool(id) && TOOLS[id].stages.length === 0

/** What gets installed, or answers. */
export function productOf(id: ProgramId | ServiceId): string {
  // The annotation widens the entry to `Tool`. The literal types each have just one of the two
  // keys, and destructuring both from their union wouldn't compile.
  const { program, service }: Tool = TOOLS[id]
  // The parameter's type promises that at least one part is there, which is what the `!` rests on;
  // an id forced in by a cast, with neither, would throw here. 'gemini' gives "Gemini CLI" from
  // its program, 'ollama' gives "Ollama" from its service.
  return (program ?? service)!.product
}

/**
 * Built once when the module loads. `Object.fromEntries` loses the exact keys, so the cast
 * restores them; it holds because the keys come straight from `TOOLS`. Use `toolName` for an id
 * that may be unknown: it has a fallback, and this lookup has none.
 */
export const TOOL_NAMES = Object.fromEntries(
  Object.entries(TOOLS).map(([id, { name }]) => [id, name]),
) as Record<ToolId, string>

/**
 * 'token_expiring' counts on both sides: `needsAttention` lets it block a stage, while
 * `isConnected` in who-can still treats the tool as connected. Whoever changes its meaning has to
 * look at both.
 */
export const INTEGRATION_STATUSES = ['connected', 'token_expiring', 'unreachable', 'disconnected'] as const
/**
 * A status added to the list compiles without touching `needsAttention` or `isConnected`. Both
 * would answer false for it, so it would neither block a stage nor count as connected until it is
 * named there.
 */
export type IntegrationStatus = (typeof INTEGRATION_STATUSES)[number]

/** A stage that needs the tool doesn't start like this. */
export const needsAttention = (status: IntegrationStatus): status is 'token_expiring' | 'unreachable' =>
  status === 'token_expiring' || status === 'unreachable'

/** Why a stage doesn't start, and what to do about it. */
export function attentionMessage(tools: readonly { name: string; status: IntegrationStatus }[]): string {
  // Whatever isn't 'token_expiring' is called unreachable, even 'connected'. Callers therefore
  // pass just the tools for which `needsAttention` is true, as `blockingTools` returns them. The
  // order of the tools is kept in the sentence.
  const states = tools.map(({ name, status }) =>
    status === 'token_expiring' ? `${name}’s token is expiring` : `${name} is unreachable`,
  )
  // One expiring token among the tools is enough for the hint. The space at its end belongs to it,
  // so that the sentence has no double space when the hint is left out.
  const rotate = tools.some(({ status }) => status === 'token_expiring') ? '(or rotate its token) ' : ''
  // With SSH unreachable and Cloudflare expiring: "SSH is unreachable and Cloudflare’s token is
  // expiring. Test its connection (or rotate its token) in Integrations, then start the stage
  // again." The list must hold at least one tool, or the text would begin with the full stop.
  return `${states.join(' and ')}. Test its connection ${rotate}in Integrations, then start the stage again.`
}
