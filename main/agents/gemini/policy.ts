// What Gemini CLI may do in a turn: the stage's rules for Claude Code, as a policy file.

import { commandPrefixes, listedTools, parseRules, type Rule } from '../program/rules'
import { DEFAULT_TOOLS, type TurnOptions } from '../turn'
import { STEPS_RULE } from './steps-server'

/** Older models have this tool for their list of steps. Newer ones get theirs from the turn, see steps-server.ts. */
const STEP_TOOLS = ['write_todos']

const GEMINI_TOOLS: Readonly<Record<string, readonly string[]>> = {
  Read: ['read_file', 'read_many_files', 'list_directory'],
  Write: ['write_file'],
  Edit: ['replace'],
  MultiEdit: ['replace'],
  NotebookEdit: ['replace'],
  Glob: ['glob', 'list_directory'],
  LS: ['list_directory'],
  Grep: ['grep_search'],
  Bash: ['run_shell_command'],
  WebFetch: ['web_fetch'],
  WebSearch: ['google_web_search'],
  TodoWrite: STEP_TOOLS,
  TaskCreate: STEP_TOOLS,
  TaskUpdate: STEP_TOOLS,
  TaskList: STEP_TOOLS,
  TaskGet: STEP_TOOLS,
  TaskStop: STEP_TOOLS,
}

const SHELL = 'run_shell_command'

/** These commands would read any file of the user's. The agent's own tools for reading do the same, and keep to the checkout. */
const READS_ANYWHERE = /^(?:cat|head|tail|wc|grep|ls|tree)\b/

// Priorities of the rules: where several fit, the one with the highest counts.
const DENY_ALL = 500
const ALLOW = 600
const DENY = 900

/** Whether the stage lets the agent run any command. */
export const mayRunAnyCommand = ({ tools = DEFAULT_TOOLS, allowedTools = [] }: StageLimits): boolean =>
  allowedTools.includes('Bash') && listedTools(tools, GEMINI_TOOLS).includes('Bash')

export const mayKeepSteps = ({ tools = DEFAULT_TOOLS }: StageLimits): boolean =>
  listedTools(tools, GEMINI_TOOLS).some(name => GEMINI_TOOLS[name] === STEP_TOOLS)

type StageLimits = Pick<TurnOptions, 'tools' | 'allowedTools' | 'disallowedTools'>

/**
 * The name under which Gemini CLI knows an MCP server of the turn. It has no underscore, because Gemini CLI takes that for the end
 * of the name. The prefix tells it from the user's own servers: one with the same name would be started in place of ours, with all
 * that the stage allows it.
 */
export const geminiServer = (name: string): string => `plovin-${name.replace(/[^A-Za-z\d-]/g, '-')}`

type PolicyRule = Record<string, string | number | boolean | readonly string[]>

export function geminiPolicy(options: StageLimits, servers: readonly string[]): string {
  const allowed = parseRules([...(options.allowedTools ?? []), STEPS_RULE])
  const denied = parseRules(options.disallowedTools)
  const rules: PolicyRule[] = [
    {
      toolName: '*',
      decision: 'deny',
      priority: DENY_ALL,
      denyMessage: 'This tool isn’t available in this Plovin stage.',
    },
    ...builtInToolRules(options.tools ?? DEFAULT_TOOLS, allowed, denied),
    ...serverRules(allowed, servers).map(tool => ({ ...tool, decision: 'allow', priority: ALLOW })),
    ...serverRules(denied, servers).map(tool => ({ ...tool, decision: 'deny', priority: DENY })),
    ...commandRules(denied, { decision: 'deny', priority: DENY }),
  ]
  return ['# Written by Plovin for one headless turn.', ...rules.map(toToml)].join('\n\n').concat('\n')
}

function builtInToolRules(tools: string, allowed: Rule[], denied: Rule[]): PolicyRule[] {
  const isNamed = (rules: Rule[], name: string) =>
    rules.some(rule => rule.kind === 'tool' && rule.name === name)
  const names = listedTools(tools, GEMINI_TOOLS).filter(name => !isNamed(denied, name))
  const enabled = [...new Set(names.flatMap(name => GEMINI_TOOLS[name]!))]
  const toolsButShell = enabled.filter(name => name !== SHELL)
  const rules: PolicyRule[] = []
  if (toolsButShell.length) rules.push({ toolName: toolsButShell, ...GRANT })
  if (enabled.includes(SHELL)) rules.push(...shellRules(allowed, isNamed(allowed, 'Bash')))
  return rules
}

const GRANT = { decision: 'allow', priority: ALLOW }

function shellRules(allowed: Rule[], mayRunAll: boolean): PolicyRule[] {
  if (mayRunAll) {
    // Without these fields, "npm test 2>&1" would be refused for its redirection.
    return [{ toolName: SHELL, ...GRANT, allowRedirection: true, allowCommandSubstitution: true }]
  }
  return [
    ...commandRules(allowed.filter(staysInCheckout), GRANT),
    // With this option `git diff` compares any two files, wherever they are.
    { toolName: SHELL, argsPattern: '--no-index', decision: 'deny', priority: DENY },
  ]
}

const staysInCheckout = (rule: Rule) => rule.kind !== 'command' || !READS_ANYWHERE.test(rule.prefix)

function commandRules(rules: Rule[], decision: PolicyRule): PolicyRule[] {
  const commandPrefix = commandPrefixes(rules)
  return commandPrefix.length ? [{ toolName: SHELL, commandPrefix, ...decision }] : []
}

const serverRules = (rules: Rule[], servers: readonly string[]) =>
  servers.flatMap(server =>
    rules.flatMap(rule =>
      rule.kind === 'mcp' && rule.server === server
        ? { mcpName: geminiServer(server), toolName: rule.tool ?? '*' }
        : [],
    ),
  )

const toToml = (rule: PolicyRule): string =>
  ['[[rule]]', ...Object.entries(rule).map(([key, value]) => `${key} = ${JSON.stringify(value)}`)].join('\n')
