// The tools that a pipeline can call. What the screens know of them besides is in their catalog.

export const TOOL_NAMES = {
  chatgpt: 'ChatGPT',
  plovin_platform: 'Plovin Platform',
  vask: 'VASK',
  claude_code: 'Claude Code',
  opencode: 'OpenCode',
  pen_dev: 'Pen.dev',
  github: 'GitHub',
  stitch: 'Stitch',
  sonarqube: 'SonarQube',
  semgrep: 'Semgrep',
  lint_typecheck: 'Lint and Typecheck',
  docker: 'Docker',
  playwright: 'Playwright',
  cloudflare: 'Cloudflare',
  nginx_proxy_manager: 'Nginx Proxy Manager',
  figma: 'Figma',
  figcraft: 'FigCraft',
  doop: 'Doop',
  kimi_code: 'Kimi Code',
  gemini: 'Gemini',
  ollama: 'Ollama',
  obsidian: 'Obsidian',
  openspec: 'OpenSpec',
  spec_kit: 'Spec Kit',
  bmad: 'BMAD Method',
  notion: 'Notion',
  sharepoint: 'Microsoft SharePoint',
  snyk: 'Snyk',
  veracode: 'Veracode',
  fortify: 'Fortify',
  checkmarx: 'Checkmarx',
  jenkins: 'Jenkins',
  github_actions: 'GitHub Actions',
  azure_devops: 'Azure DevOps',
  jira: 'Jira Cloud',
  asana: 'Asana',
  zoho_sprints: 'Zoho Sprints',
  linear: 'Linear',
  clickup: 'ClickUp',
  ssh: 'SSH',
  argocd: 'Argo CD',
  vercel: 'Vercel',
  google_cloud: 'Google Cloud',
  aws: 'AWS',
  slack: 'Slack',
  discord: 'Discord',
  teams: 'Microsoft Teams',
  email: 'Email',
} as const
export type ToolId = keyof typeof TOOL_NAMES

export const isTool = (id: string): id is ToolId => Object.hasOwn(TOOL_NAMES, id)
export const toolName = (id: string): string => (isTool(id) ? TOOL_NAMES[id] : id)

/** They report on every stage and hold none back. */
const NOTIFICATION_TOOLS: readonly string[] = ['slack', 'discord', 'teams', 'email']
export const isForNotices = (id: string): boolean => NOTIFICATION_TOOLS.includes(id)

export const INTEGRATION_STATUSES = ['connected', 'token_expiring', 'unreachable', 'disconnected'] as const
export type IntegrationStatus = (typeof INTEGRATION_STATUSES)[number]

/** A stage that needs the tool doesn't start like this. */
export const needsAttention = (status: IntegrationStatus): status is 'token_expiring' | 'unreachable' =>
  status === 'token_expiring' || status === 'unreachable'

/** Why a stage doesn't start, and what to do about it. */
export function attentionMessage(tools: readonly { name: string; status: IntegrationStatus }[]): string {
  const states = tools.map(({ name, status }) =>
    status === 'token_expiring' ? `${name}’s token is expiring` : `${name} is unreachable`,
  )
  const rotate = tools.some(({ status }) => status === 'token_expiring') ? '(or rotate its token) ' : ''
  return `${states.join(' and ')}. Test its connection ${rotate}in Integrations, then start the stage again.`
}
