// One headless turn of an AI coding agent, in the same terms whichever tool runs it.

import type { AgentPick } from '../../common/who-can'
import type { Env } from '../core/platform'
import { type Failure, newFailure, type WayOn, wayOf } from '../core/result'
import type { TurnContext } from '../pipeline'

export type { AgentEngine } from '../core/bridge/agent-labels'

export interface AgentChoice extends AgentPick {
  /** A line for the user: why it isn't the agent that they would expect, and what runs in its place. */
  reason: string | null
  /** The first half of `reason`: why it isn't the agent that they would expect. */
  why?: string
  /** Only after a usage limit: who took over. */
  via?: 'opencode' | 'same_agent'
}

/** What every tool is given. Tools and rules are written as Claude Code names them; the others translate. */
export interface TurnOptions {
  /** The checkout that the agent works in. */
  cwd: string
  prompt: string
  /** In place of the prompt for an agent that doesn't know the conversation: another one, or one whose session is gone. */
  anew?: string
  /** The conversation to go on with; null begins a new one. */
  sessionId: string | null
  model?: string
  /** "Read,Write,Bash"; an empty text is none at all. */
  tools?: string
  /** JSON with `mcpServers`. */
  mcpConfig?: string
  /** "Bash(git status:*)", "mcp__figma__get_metadata", "mcp__playwright" */
  allowedTools?: readonly string[]
  disallowedTools?: readonly string[]
  appendSystemPrompt?: string
  /**
   * The turn judges the repository: its own instructions to agents are a part of that, and none to this one. Only Claude Code can
   * be kept from all of them (Gemini CLI reads GEMINI.md, OpenCode the AGENTS.md of folders), so the prompt has to say it too.
   */
  judges?: boolean
  /** Links of the checkout that lead out of it: the agent's file tools stay away from them. */
  linksOut?: readonly string[]
  timeoutMs?: number
  /** The environment of the user's login shell. */
  env: Env
  signal?: AbortSignal
  onBlock?: (block: TurnBlock) => void
  onEvent?: (event: TurnEvent) => void
  /** A line that tells what the agent waits for. It holds until something else is shown. */
  onWait?: (line: string) => void
  /** Claude Code alone hears messages while it works: `say` sends one, null comes when it has stopped listening. */
  onSay?: (say: ((text: string) => boolean) | null) => void
}

export interface AgentTurnOptions extends TurnOptions {
  /** Left out, the user's agents and their limits decide. */
  agent?: AgentChoice
  /** Another agent begins to work on the turn, because of a usage limit. */
  onTakeOver?: (choice: AgentChoice) => void
  /** Lines to show before the turn. */
  notes?: readonly string[]
  /** The run that the turn belongs to: it is counted there. */
  record?: TurnContext
}

/** What a turn shows while it runs. The application's own notes are tool blocks named "Plovin". */
export type TurnBlock =
  | { kind: 'text'; text: string }
  | { kind: 'tool'; name: string; summary: string; input?: Record<string, unknown> }

/** What a turn streams, as Claude Code writes it, whichever agent runs. Its fields come from outside. */
export interface TurnEvent {
  type: string
  [field: string]: unknown
}

export interface TurnUsage {
  inputTokens: number
  outputTokens: number
  cacheReadTokens: number
}

export interface TurnResult {
  /** True exactly when `error` is null. */
  ok: boolean
  sessionId: string | null
  /** As people are shown it: "OpenCode · qwen3". */
  model: string | null
  /** What the agent itself said; what its helpers said is left out. */
  text: string
  costUsd: number
  /** The model has no known price. */
  costUnknown?: boolean
  durationMs: number
  /** One line; "Stopped." when the caller has stopped it. */
  error: string | null
  /** The error for the program: a `FailureKind`, "refused" for a key, "session_gone" … */
  code: string | null
  /** What the user can open to mend the error. Null: no place is known. */
  way: WayOn | null
  usage?: TurnUsage
  /** The agent has already tried again for minutes: another turn would only do the same. */
  exhausted?: boolean
}

/** With the agent that really ran. */
export type AgentTurnResult = TurnResult & AgentChoice

export const STOPPED = newFailure('canceled', 'Stopped.')

/** For an agent that only works on files. */
export const FILE_TOOLS = 'Read,Write,Edit,Glob,Grep'
export const DEFAULT_TOOLS = `${FILE_TOOLS},WebSearch,WebFetch`

/** The same turn in a new conversation. */
export const beginAnew = <T extends Pick<TurnOptions, 'prompt' | 'anew' | 'sessionId'>>(turn: T): T => ({
  ...turn,
  prompt: turn.anew ?? turn.prompt,
  sessionId: null,
})

/** The part of a turn's result that tells how it ended. */
export const endedWith = (failure: Failure | null): Pick<TurnResult, 'ok' | 'error' | 'code' | 'way'> => ({
  ok: failure === null,
  error: failure?.message ?? null,
  code: failure?.code ?? null,
  way: wayOf(failure),
})

/** For a turn that couldn't even begin. */
export const failedTurn = (
  failure: Failure,
  { sessionId = null, model = null }: Partial<Pick<TurnResult, 'sessionId' | 'model'>> = {},
): TurnResult => ({ ...endedWith(failure), sessionId, model, text: '', costUsd: 0, durationMs: 0 })
