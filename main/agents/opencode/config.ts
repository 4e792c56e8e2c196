// Writes the configuration of one OpenCode turn. The stage's rules are written for Claude Code and translated here. Keys to the
// models stand in the environment: the configuration only names the variables.

import type { ModelProvider } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import type { OllamaTurnTarget } from '../../connectors/ollama/turns'
import { OS } from '../../core/platform'
import type { ModelPricing } from '../../session'
import { gatewayUrl } from '../../session'
import { type McpServer, mcpServers } from '../program/mcp-servers'
import { commandPrefixes, listedTools, parseRules } from '../program/rules'
import { DEFAULT_TOOLS, type TurnOptions } from '../turn'

export type ModelSpec =
  | { provider: 'plovin_platform'; model: string; pricing: ModelPricing | null }
  | { provider: 'ollama'; model: string; target: OllamaTurnTarget }

/** The name of each provider within the configuration. */
const PROVIDER_KEY: Readonly<Record<ModelProvider, string>> = {
  plovin_platform: 'plovin',
  ollama: 'ollama',
}

export const KEY_VARIABLE: Readonly<Record<ModelProvider, string>> = {
  plovin_platform: 'PLOVIN_API_TOKEN',
  ollama: 'PLOVIN_OLLAMA_API_KEY',
}

/** Claude Code's tools and what OpenCode calls them. Null where it has nothing like it. */
const OPENCODE_TOOLS: Readonly<Record<string, string | null>> = {
  Read: 'read',
  Write: 'write',
  Edit: 'edit',
  MultiEdit: 'edit',
  NotebookEdit: 'edit',
  Glob: 'glob',
  LS: 'glob',
  Grep: 'grep',
  Bash: 'bash',
  WebFetch: 'webfetch',
  WebSearch: null,
  TodoWrite: 'todowrite',
  TaskCreate: 'todowrite',
  TaskUpdate: 'todowrite',
  TaskList: 'todowrite',
  TaskGet: 'todowrite',
  TaskStop: 'todowrite',
}

export const modelReference = ({ provider, model }: ModelSpec): string => `${PROVIDER_KEY[provider]}/${model}`

export function configFor(options: TurnOptions, spec: ModelSpec, instructionsPath: string): object {
  const servers = mcpServers(options.mcpConfig)
  const model = modelReference(spec)
  return {
    $schema: 'https://opencode.ai/config.json',
    autoupdate: false,
    share: 'disabled',
    // Nobody undoes a headless turn, and copying a large checkout would hold it up.
    snapshot: false,
    provider: providerBlock(spec),
    model,
    small_model: model,
    instructions: [instructionsPath],
    tools: toolSwitches(options, Object.keys(servers)),
    permission: { bash: commandRules(options), ...fileRules(options) },
    ...(Object.keys(servers).length && {
      mcp: Object.fromEntries(Object.entries(servers).map(([name, server]) => [name, mcpBlock(server)])),
    }),
  }
}

const enabledTools = (list: string): string[] => [
  ...new Set(listedTools(list, OPENCODE_TOOLS).flatMap(name => OPENCODE_TOOLS[name] ?? [])),
]

function toolSwitches(options: TurnOptions, servers: readonly string[]): Record<string, boolean> {
  const switches: Record<string, boolean> = { '*': false }
  for (const tool of enabledTools(options.tools ?? DEFAULT_TOOLS)) switches[tool] = true
  const allowed = parseRules(options.allowedTools)
  for (const server of servers) {
    for (const rule of allowed) {
      if (rule.kind === 'mcp' && rule.server === server) switches[`${server}_${rule.tool ?? '*'}`] = true
    }
  }
  for (const rule of parseRules(options.disallowedTools)) {
    if (rule.kind === 'mcp') switches[`${rule.server}_${rule.tool ?? '*'}`] = false
    const tool = rule.kind === 'tool' && rule.name !== 'Bash' && OPENCODE_TOOLS[rule.name]
    if (tool) switches[tool] = false
  }
  return switches
}

function commandRules(options: TurnOptions): Record<string, 'allow' | 'deny'> {
  const allowed = parseRules(options.allowedTools)
  const mayRunAnyCommand = allowed.some(rule => rule.kind === 'tool' && rule.name === 'Bash')
  const rules: Record<string, 'allow' | 'deny'> = { '*': mayRunAnyCommand ? 'allow' : 'deny' }
  // "gh*" would allow "ghc" as well. "gh *" allows "gh" with and without arguments.
  for (const prefix of commandPrefixes(allowed)) rules[`${prefix} *`] = 'allow'
  for (const prefix of commandPrefixes(parseRules(options.disallowedTools))) rules[`${prefix} *`] = 'deny'
  return rules
}

/**
 * Agents mustn't write into git's folder, because git runs programs that are named there. macOS takes all of these names for the
 * same folder, while OpenCode tells them apart.
 */
const GIT_FOLDERS =
  OS.family === 'mac' ? ['.git', '.Git', '.gIt', '.giT', '.GIt', '.GiT', '.gIT', '.GIT'] : ['.git']

/**
 * Keeps the file tools away from links that lead out of the checkout, since OpenCode follows them. Searching goes through all links,
 * so it isn't allowed at all when there is one. Where several rules fit a path, the last one counts.
 */
function fileRules({ tools = DEFAULT_TOOLS, linksOut = [] }: TurnOptions) {
  const enabled = enabledTools(tools)
  // OpenCode would take "~" or "$HOME" at the beginning for the home folder. "?" stands for any character.
  const outsidePaths = linksOut.map(path => path.replace(/^[~$]/, '?')).flatMap(path => [path, `${path}/*`])
  const gitPaths = GIT_FOLDERS.flatMap(name => [name, `${name}/*`, `*/${name}`, `*/${name}/*`])
  const allExcept = (paths: readonly string[]) => ({
    '*': 'allow',
    ...Object.fromEntries(paths.map(path => [path, 'deny'])),
  })
  return {
    ...(enabled.includes('read') && { read: allExcept(outsidePaths) }),
    ...((enabled.includes('edit') || enabled.includes('write')) && {
      edit: allExcept([...gitPaths, ...outsidePaths]),
    }),
    ...(linksOut.length && { grep: 'deny', glob: 'deny' }),
  }
}

function mcpBlock(server: McpServer): object {
  if (server.type === 'http') {
    const { url, headers } = server
    return { type: 'remote', url, ...(headers && { headers }), oauth: false, enabled: true }
  }
  const { command, args, env } = server
  return { type: 'local', command: [command, ...args], ...(env && { environment: env }), enabled: true }
}

function providerBlock(spec: ModelSpec): object {
  const { provider, model } = spec
  const apiKey = `{env:${KEY_VARIABLE[provider]}}`
  const options =
    spec.provider === 'ollama'
      ? { baseURL: spec.target.baseURL, ...(spec.target.key && { apiKey }) }
      : { baseURL: gatewayUrl(), apiKey }
  const cost = costOf(spec)
  const modelBlock = {
    name: model,
    ...(spec.provider === 'ollama' && { tool_call: true }),
    ...(cost && { cost }),
  }
  return {
    [PROVIDER_KEY[provider]]: {
      npm: '@ai-sdk/openai-compatible',
      name: TOOL_NAMES[provider],
      options,
      models: { [model]: modelBlock },
    },
  }
}

/** Dollars for a million tokens, from which OpenCode counts what a turn costs. Null when the price isn't known. */
function costOf(spec: ModelSpec): Record<string, number> | null {
  if (spec.provider === 'ollama') {
    return spec.target.local ? { input: 0, output: 0, cache_read: 0, cache_write: 0 } : null
  }
  if (!spec.pricing) return null
  const { input, output, cacheRead, cacheWrite } = spec.pricing
  return { input, output, cache_read: cacheRead ?? input, cache_write: cacheWrite ?? input }
}
