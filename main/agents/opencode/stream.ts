// Follows the events that OpenCode prints during a turn, and tells them on as Claude Code would.

import type { ModelProvider } from '../../../common/connections'
import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { initEvent, resultEvent, textEvent, toolResultEvent, toolUseEvent } from '../program/claude-events'
import { toolBlock } from '../program/turn-text'
import type { TurnOptions } from '../turn'
import { type ExplainedError, explainError } from './errors'

const CLAUDE_NAMES: Readonly<Record<string, string>> = {
  read: 'Read',
  write: 'Write',
  edit: 'Edit',
  glob: 'Glob',
  grep: 'Grep',
  bash: 'Bash',
  webfetch: 'WebFetch',
  todowrite: 'TodoWrite',
  task: 'Task',
  skill: 'Skill',
}

/** OpenCode's reasons for the end of a step after which it goes on with another one. With any other reason, the turn is over. */
const REASONS_TO_GO_ON: ReadonlySet<unknown> = new Set(['tool-calls', 'unknown', undefined])

interface StreamOptions extends Pick<TurnOptions, 'cwd' | 'onBlock' | 'onEvent'> {
  provider: ModelProvider
  /** The model's name as people are shown it. */
  model: string
  servers: readonly string[]
}

export function openCodeStream({ cwd, onBlock, onEvent, provider, model, servers }: StreamOptions) {
  const turn = {
    sessionId: null as string | null,
    texts: [] as string[],
    error: null as ExplainedError | null,
    toolRan: false,
    steps: 0,
    usage: {
      input_tokens: 0,
      output_tokens: 0,
      cache_creation_input_tokens: 0,
      cache_read_input_tokens: 0,
    },
    costUsd: 0,
  }

  function claudeName(tool: string): string {
    const server = servers.find(name => tool.startsWith(`${name}_`))
    return server ? `mcp__${server}__${tool.slice(server.length + 1)}` : (CLAUDE_NAMES[tool] ?? tool)
  }

  const handlers: Record<
    string,
    (details: { part: Fields; messageId: string | null; event: Fields; finished: () => void }) => void
  > = {
    text({ part, messageId }) {
      const text = textOf(part.text)?.trim()
      if (!text) return
      turn.texts.push(text)
      onBlock?.({ kind: 'text', text })
      onEvent?.(textEvent(messageId, text))
    },
    tool_use({ part, messageId }) {
      turn.toolRan = true
      const tool = textOf(part.tool) ?? 'tool'
      const state = fieldsOf(part.state)
      const name = claudeName(tool)
      const input = claudeInput(tool, fieldsOf(state.input))
      const id = textOf(part.callID) || textOf(part.id) || `${messageId}:${tool}`
      const failed = state.status === 'error'
      const output = failed ? (textOf(state.error) ?? 'failed') : (textOf(state.output) ?? '')
      onBlock?.(toolBlock(name, input, cwd))
      onEvent?.(toolUseEvent(messageId, { id, name, input }))
      onEvent?.(toolResultEvent({ id, name }, output, failed))
    },
    step_finish({ part, messageId, finished }) {
      const tokens = fieldsOf(part.tokens)
      const cache = fieldsOf(tokens.cache)
      const usage = {
        input_tokens: numberOf(tokens.input),
        output_tokens: numberOf(tokens.output) + numberOf(tokens.reasoning),
        cache_creation_input_tokens: numberOf(cache.write),
      }
      turn.steps++
      turn.costUsd += Math.max(0, numberOf(part.cost))
      turn.usage.input_tokens += usage.input_tokens
      turn.usage.output_tokens += usage.output_tokens
      turn.usage.cache_creation_input_tokens += usage.cache_creation_input_tokens
      turn.usage.cache_read_input_tokens += numberOf(cache.read)
      // Claude Code tells its usage with each message. Here that is a message without any content.
      onEvent?.({ type: 'assistant', message: { id: `${messageId}:${textOf(part.id)}`, content: [], usage } })
      if (!REASONS_TO_GO_ON.has(part.reason)) finished()
    },
    error({ event }) {
      turn.error = explainError(fieldsOf(event.error), provider)
    },
  }

  return {
    turn,
    /** `finished` is called after the turn's last event, since the program may not end by itself. */
    take(event: Fields, finished: () => void): void {
      const session = textOf(event.sessionID)
      if (session && !turn.sessionId) onEvent?.(initEvent(session, model))
      turn.sessionId = session ?? turn.sessionId
      const part = fieldsOf(event.part)
      handlers[textOf(event.type) ?? '']?.({ part, messageId: textOf(part.messageID), event, finished })
    },
    /** To call when the program has ended: tells the listener how the turn went. */
    end(failed: boolean): void {
      const { sessionId, usage, costUsd } = turn
      onEvent?.(resultEvent({ failed: failed || turn.error !== null, sessionId, usage, costUsd }))
    },
  }
}

/** The arguments of a tool under the names that Claude Code has for them. */
function claudeInput(tool: string, input: Fields): Fields {
  const renamed = Object.entries({ filePath: 'file_path', oldString: 'old_string', newString: 'new_string' })
    .filter(([name]) => name in input)
    .map(([name, nameInClaude]) => [nameInClaude, input[name]])
  const todos =
    tool === 'todowrite' &&
    Array.isArray(input.todos) &&
    listOf(input.todos)
      .map(fieldsOf)
      .map(item => ({ ...item, content: textOf(item.content) || textOf(item.title) || 'Step' }))
  return { ...input, ...Object.fromEntries(renamed), ...(todos && { todos }) }
}
