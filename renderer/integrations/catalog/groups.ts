/** In which order and under which headings the tools are listed. */
import { TOOL_CATALOG } from './tools'

export const TOOL_GROUPS: readonly { label: string; tools: readonly string[] }[] = [
  {
    label: 'AI agents',
    tools: ['plovin_platform', 'claude_code', 'opencode', 'chatgpt', 'gemini', 'kimi_code', 'ollama'],
  },
  {
    label: 'Specs & knowledge',
    tools: ['vask', 'openspec', 'spec_kit', 'bmad', 'obsidian', 'notion', 'sharepoint'],
  },
  { label: 'Design', tools: ['pen_dev', 'figma', 'stitch', 'figcraft', 'doop'] },
  {
    label: 'Code & management',
    tools: ['github', 'azure_devops', 'jira', 'asana', 'zoho_sprints', 'linear', 'clickup'],
  },
  {
    label: 'Quality & security',
    tools: [
      'lint_typecheck',
      'semgrep',
      'sonarqube',
      'snyk',
      'veracode',
      'fortify',
      'checkmarx',
      'playwright',
    ],
  },
  { label: 'Build & CI', tools: ['docker', 'github_actions', 'jenkins', 'argocd'] },
  {
    label: 'Deploy & network',
    tools: ['nginx_proxy_manager', 'cloudflare', 'ssh', 'vercel', 'google_cloud', 'aws'],
  },
  { label: 'Notifications', tools: ['slack', 'discord', 'teams', 'email'] },
]

/** The tools that the standard pipeline names come first, every other one after them in catalog order. */
const SPEC_TOOLS = [
  'chatgpt',
  'plovin_platform',
  'vask',
  'claude_code',
  'pen_dev',
  'sonarqube',
  'semgrep',
  'lint_typecheck',
  'docker',
  'playwright',
  'cloudflare',
  'nginx_proxy_manager',
]

const LISTING = [...new Set([...SPEC_TOOLS, ...TOOL_CATALOG.map(tool => tool.id)])]

export const orderRows = <T extends { toolId: string }>(rows: readonly T[]): T[] =>
  rows.toSorted((a, b) => LISTING.indexOf(a.toolId) - LISTING.indexOf(b.toolId))
