// What Gemini CLI may do in a turn: the stage's rules for Claude Code, as a policy file.

import { commandPrefixes, listedTools, parseRules, type Rule } from '../program/rules'
import { DEFAULT_TOOLS, type TurnOptions } from '../turn'
import { STEPS_RULE } from './steps-server'

/** Older models have this tool; the newer ones have what the turn brings along. */
const STEPS = ['write_todos']

const TOOLS: Readonly<Record<string, readonly string[]>> = {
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
  TodoWrite: STEPS,
  TaskCreate: STEPS,
  TaskUpdate: STEPS,
  TaskList: STEPS,
  TaskGet: STEPS,
  TaskStop: STEPS,
}

const SHELL = 'run_shell_command'

/** These commands would read whatever the user may read; the agent's own tools do the same, and keep to the checkout. */
const READS_ANYWHERE = /^(?:cat|head|tail|wc|grep|ls|tree)\b/
const DENY_ALL = 500
const ALLOW = 600
const DENY = 900

/** The stage lets the agent run any command. */
export const hasWholeShell = ({ tools = DEFAULT_TOOLS, allowedTools = [] }: Limits): boolean =>
  allowedTools.includes('Bash') && listedTools(tools, TOOLS).includes('Bash')

export const keepsSteps = ({ tools = DEFAULT_TOOLS }: Limits): boolean =>
  listedTools(tools, TOOLS).some(name => TOOLS[name] === STEPS)

type Limits = Pick<TurnOptions, 'tools' | 'allowedTools' | 'disallowedTools'>

/**
 * Gemini CLI takes an underscore for the end of a server's name. A server of the user's own with the same name would be started
 * in place of ours, with all that the stage allows it: their own browser, for one.
 */
export const geminiServer = (name: string): string => `plovin-${name.replace(/[^A-Za-z\d-]/g, '-')}`

type PolicyRule = Record<string, string | number | boolean | readonly string[]>

export function geminiPolicy(options: Limits, servers: readonly string[]): string {
  const allowed = parseRules([...(options.allowedTools ?? []), STEPS_RULE])
  const denied = parseRules(options.disallowedTools)
  const rules: PolicyRule[] = [
    {
      toolName: '*',
      decision: 'deny',
      priority: DENY_ALL,
      denyMessage: 'This tool isn’t available in this Plovin stage.',
    },
    ...builtIn(options.tools ?? DEFAULT_TOOLS, allowed, denied),
    ...ofServers(allowed, servers).map(tool => ({ ...tool, decision: 'allow', priority: ALLOW })),
    ...ofServers(denied, servers).map(tool => ({ ...tool, decision: 'deny', priority: DENY })),
    ...commands(denied, { decision: 'deny', priority: DENY }),
  ]
  return ['# Written by Plovin for one headless turn.', ...rules.map(toToml)].join('\n\n').concat('\n')
}

function builtIn(tools: string, allowed: Rule[], denied: Rule[]): PolicyRule[] {
  const isNamed = (rules: Rule[], name: string) =>
    rules.some(rule => rule.kind === 'tool' && rule.name === name)
  const names = listedTools(tools, TOOLS).filter(name => !isNamed(denied, name))
  const enabled = [...new Set(names.flatMap(name => TOOLS[name]!))]
  const others = enabled.filter(name => name !== SHELL)
  const grant = { decision: 'allow', priority: ALLOW }
  return [
    ...(others.length ? [{ toolName: others, ...grant }] : []),
    ...(enabled.includes(SHELL)
      ? isNamed(allowed, 'Bash')
        ? // Otherwise "npm test 2>&1" would be refused for its redirection.
          [{ toolName: SHELL, ...grant, allowRedirection: true, allowCommandSubstitution: true }]
        : [
            ...commands(allowed.filter(isKeptIn), grant),
            // Git compares any two files so.
            { toolName: SHELL, argsPattern: '--no-index', decision: 'deny', priority: DENY },
          ]
      : []),
  ]
}

const isKeptIn = (rule: Rule) => rule.kind !== 'command' || !READS_ANYWHERE.test(rule.prefix)

function commands(rules: Rule[], decision: PolicyRule): PolicyRule[] {
  const commandPrefix = commandPrefixes(rules)
  return commandPrefix.length ? [{ toolName: SHELL, commandPrefix, ...decision }] : []
}

const ofServers = (rules: Rule[], servers: readonly string[]) =>
  servers.flatMap(server =>
    rules.flatMap(rule =>
      rule.kind === 'mcp' && rule.server === server
        ? { mcpName: geminiServer(server), toolName: rule.tool ?? '*' }
        : [],
    ),
  )

const toToml = (rule: PolicyRule): string =>
  ['[[rule]]', ...Object.entries(rule).map(([key, value]) => `${key} = ${JSON.stringify(value)}`)].join('\n')
