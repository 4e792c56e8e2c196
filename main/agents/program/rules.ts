// The stages say what an agent may do in Claude Code's own form: "Bash(npm test:*)", "mcp__figma". This reads such rules, so that
// they can be translated for the other agents.

export type Rule =
  | { kind: 'tool'; name: string }
  /** Commands that begin like this. */
  | { kind: 'command'; prefix: string }
  /** One tool of an MCP server, or null for all of them. */
  | { kind: 'mcp'; server: string; tool: string | null }

const COMMAND = /^Bash\(([\s\S]*?)(?::\*)?\)$/
const MCP_TOOL = /^mcp__([^_].*?)__(.+)$/
const MCP_SERVER = /^mcp__([^_].*)$/

function parseRule(rule: string): Rule {
  const command = COMMAND.exec(rule)
  if (command) return { kind: 'command', prefix: command[1]! }
  const tool = MCP_TOOL.exec(rule)
  if (tool) return { kind: 'mcp', server: tool[1]!, tool: tool[2]! }
  const server = MCP_SERVER.exec(rule)
  return server ? { kind: 'mcp', server: server[1]!, tool: null } : { kind: 'tool', name: rule }
}

export const parseRules = (rules: readonly string[] = []): Rule[] => rules.map(parseRule)

export const commandPrefixes = (rules: readonly Rule[]): string[] =>
  rules.flatMap(rule => (rule.kind === 'command' ? rule.prefix : []))

/** Those tools of a list ("Read,Bash,Task*") that are keys of the table. "Task*" stands for every key that begins with "Task". */
export const listedTools = (list: string, table: Readonly<Record<string, unknown>>): string[] => [
  ...new Set(
    list
      .split(',')
      .map(name => name.trim())
      .flatMap(name => {
        if (name.endsWith('*')) return Object.keys(table).filter(key => key.startsWith(name.slice(0, -1)))
        return Object.hasOwn(table, name) ? name : []
      }),
  ),
]
