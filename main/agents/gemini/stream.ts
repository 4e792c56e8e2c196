// Follows the events of a Gemini CLI turn. Its texts come in pieces, so they are shown once something else follows.

import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { geminiModel } from '../products'
import { initEvent, resultEvent, textEvent, toolResultEvent, toolUseEvent } from '../program/claude-events'
import { toolBlock } from '../program/turn-text'
import type { TurnOptions, TurnUsage } from '../turn'
import { GEMINI_FAILED } from './errors'
import { geminiServer } from './policy'
import { STEPS_TOOL } from './steps-server'

const CLAUDE_NAMES: Readonly<Record<string, string>> = {
  read_file: 'Read',
  read_many_files: 'Read',
  list_directory: 'LS',
  write_file: 'Write',
  replace: 'Edit',
  glob: 'Glob',
  grep_search: 'Grep',
  search_file_content: 'Grep',
  run_shell_command: 'Bash',
  web_fetch: 'WebFetch',
  google_web_search: 'WebSearch',
  write_todos: 'TodoWrite',
  [STEPS_TOOL]: 'TodoWrite',
}

type Listeners = Pick<TurnOptions, 'cwd' | 'onBlock' | 'onEvent'>

export function geminiStream({ cwd, onBlock, onEvent }: Listeners, servers: readonly string[]) {
  const turn = {
    sessionId: null as string | null,
    model: null as string | null,
    texts: [] as string[],
    usage: null as TurnUsage | null,
    error: null as string | null,
    done: false,
  }

  const toolNamesById = new Map<string, string>()
  let pendingText = ''
  let messageCount = 0
  /** The last error that Gemini CLI has told on the way. The turn may succeed all the same. */
  let warning: string | null = null

  const messageId = () => `${turn.sessionId ?? 'gemini'}:${messageCount++}`

  function showPendingText(): void {
    const text = pendingText.trim()
    pendingText = ''
    if (!text) return
    turn.texts.push(text)
    onBlock?.({ kind: 'text', text })
    onEvent?.(textEvent(messageId(), text))
  }

  const handlers: Record<string, (event: Fields, finished: () => void) => void> = {
    init(event) {
      turn.sessionId = textOf(event.session_id) ?? turn.sessionId
      const model = textOf(event.model)
      turn.model = model && geminiModel(model)
      onEvent?.(initEvent(turn.sessionId, turn.model))
    },
    message(event) {
      if (event.role === 'assistant') pendingText += textOf(event.content) ?? ''
    },
    tool_use(event) {
      showPendingText()
      const tool = textOf(event.tool_name) ?? 'tool'
      const name = claudeName(tool, servers)
      const id = textOf(event.tool_id) ?? `${tool}:${messageCount}`
      const input = claudeInput(tool, fieldsOf(event.parameters))
      toolNamesById.set(id, name)
      onBlock?.(toolBlock(name, input, cwd))
      onEvent?.(toolUseEvent(messageId(), { id, name, input }))
    },
    tool_result(event) {
      const id = textOf(event.tool_id) ?? ''
      const failed = event.status === 'error'
      const output = failed
        ? (textOf(fieldsOf(event.error).message) ?? 'failed')
        : (textOf(event.output) ?? '')
      onEvent?.(toolResultEvent({ id, name: toolNamesById.get(id) ?? '' }, output, failed))
    },
    error(event) {
      warning = textOf(event.message)
      if (warning) onBlock?.({ kind: 'tool', name: 'Gemini', summary: warning })
    },
    result(event, finished) {
      showPendingText()
      turn.done = true
      const stats = fieldsOf(event.stats)
      const model = busiestModel(fieldsOf(stats.models))
      if (model) turn.model = geminiModel(model)
      turn.usage = usageOf(stats)
      if (event.status === 'error') {
        turn.error = textOf(fieldsOf(event.error).message) || warning || GEMINI_FAILED
      }
      onEvent?.(
        resultEvent({
          failed: turn.error !== null,
          sessionId: turn.sessionId,
          usage: turn.usage && {
            input_tokens: turn.usage.inputTokens,
            output_tokens: turn.usage.outputTokens,
            cache_read_input_tokens: turn.usage.cacheReadTokens,
          },
          // Gemini CLI counts tokens, and names no price.
          costUsd: 0,
        }),
      )
      finished()
    },
  }

  return {
    turn,
    take: (event: Fields, finished: () => void) => handlers[textOf(event.type) ?? '']?.(event, finished),
    /** To call when the program has ended: shows the text that nothing has followed. */
    end: showPendingText,
  }
}

/** The name that Claude Code has for a tool: "Read", "mcp__figma__get_screenshot". */
function claudeName(tool: string, servers: readonly string[]): string {
  const builtInName = CLAUDE_NAMES[tool]
  if (builtInName) return builtInName
  for (const server of servers) {
    const prefix = `mcp_${geminiServer(server)}_`
    if (tool.startsWith(prefix)) return `mcp__${server}__${tool.slice(prefix.length)}`
  }
  return tool
}

/** The arguments of a tool under the names that Claude Code has for them. */
function claudeInput(tool: string, input: Fields): Fields {
  if (tool === 'write_todos') {
    const todos = listOf(input.todos)
      .map(fieldsOf)
      .filter(({ status }) => status !== 'cancelled')
      .map(({ description, content, status }) => ({
        content: textOf(description) || textOf(content) || 'Step',
        status: status === 'in_progress' || status === 'completed' ? status : 'pending',
      }))
    return { ...input, todos }
  }
  // Gemini CLI has no argument for the address: it stands somewhere in the prompt.
  const url = tool === 'web_fetch' && /https?:\/\/[^\s"'<>)]+/.exec(textOf(input.prompt) ?? '')?.[0]
  return { ...input, ...(url && { url }), ...(input.dir_path !== undefined && { path: input.dir_path }) }
}

/** The model that has used the most tokens. A turn has several, as a small one first decides which of the others answers. */
function busiestModel(models: Fields): string | null {
  const tokens = (name: string) => numberOf(fieldsOf(models[name]).total_tokens)
  return Object.keys(models).sort((one, other) => tokens(other) - tokens(one))[0] ?? null
}

function usageOf(stats: Fields): TurnUsage | null {
  const cached = numberOf(stats.cached)
  const input =
    typeof stats.input === 'number' ? stats.input : Math.max(0, numberOf(stats.input_tokens) - cached)
  const usage = { inputTokens: input, outputTokens: numberOf(stats.output_tokens), cacheReadTokens: cached }
  return Object.values(usage).some(count => count !== 0) ? usage : null
}
