// One turn of the Codex CLI, which users know as ChatGPT. Each begins a conversation of its own.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Fields, fieldsOf, listOf, numberOf, textOf } from '../../../common/json'
import { OS } from '../../core/platform'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { linksOut } from '../../git'
import { noteSuccessfulUse } from '../../integrations'
import { gatewayUrl } from '../../session'
import {
  CODEX_LIMIT_MS,
  failureInWords,
  killedFailure,
  notInstalled,
  reasonOfEnd,
  timedOutFailure,
} from '../program/endings'
import { outsideInstructions } from '../program/instructions'
import { type EndedAgent, runAgent } from '../program/run-agent'
import { firstLineOf, joinTexts, withinCheckout } from '../program/turn-text'
import {
  endedWith,
  failedTurn,
  STOPPED,
  type TurnBlock,
  type TurnOptions,
  type TurnResult,
  type TurnUsage,
} from '../turn'
import { codexAvailable, configuredModel, withoutPlovinServer } from './account'

const PRODUCT = 'ChatGPT'
const LONGEST_COMMAND = 160
const UNEXPLAINED = `${PRODUCT} reported an error.`

/** Writes stay inside the working folder; reading elsewhere is allowed. */
const SANDBOX_ARGS = ['--skip-git-repo-check', '--ephemeral', '--sandbox', 'workspace-write']

interface CodexTurnOptions
  extends Pick<TurnOptions, 'cwd' | 'prompt' | 'env' | 'signal' | 'onBlock' | 'timeoutMs'> {
  /** Set for a turn on a model of the platform. The token is the key to its gateway. */
  plovin?: { model: string; token: string }
}

export async function runCodexTurn(options: CodexTurnOptions): Promise<TurnResult> {
  const bin = await codexAvailable(options.env)
  if (!bin) {
    const message = `The Codex CLI isn’t installed on ${OS.thisDevice}. Set up ChatGPT in Integrations.`
    return failedTurn(notInstalled(message, 'chatgpt'))
  }
  const { plovin } = options
  if (!plovin) return runProgram(bin, options, await configuredModel(options.env))
  return inTemporaryFolder('codex', async home => {
    await writeFile(join(home, 'config.toml'), plovinConfig(plovin.model), { mode: 0o600 })
    const env = { ...options.env, CODEX_HOME: home, PLOVIN_API_TOKEN: plovin.token }
    return runProgram(bin, { ...options, env }, `${PRODUCT} · ${plovin.model}`)
  })
}

const plovinConfig = (model: string) => `model_provider = "plovin"
model = ${JSON.stringify(model)}

[model_providers.plovin]
name = "Plovin"
base_url = ${JSON.stringify(gatewayUrl())}
env_key = "PLOVIN_API_TOKEN"
wire_api = "responses"

# Tests and other commands of the repository have no use for it.
[shell_environment_policy]
exclude = ["PLOVIN_API_TOKEN"]
`

async function runProgram(bin: string, options: CodexTurnOptions, model: string | null): Promise<TurnResult> {
  const { cwd, prompt, env, signal, plovin, timeoutMs = CODEX_LIMIT_MS } = options
  const stream = codexStream(options)
  const startedAt = performance.now()

  const linkedInstructions = outsideInstructions(cwd, await linksOut(cwd, env))
  const ended = await runAgent(
    bin,
    [
      'exec',
      '--json',
      '--color',
      'never',
      ...SANDBOX_ARGS,
      '-C',
      cwd,
      ...(plovin ? ['--model', plovin.model] : []),
      ...(await withoutPlovinServer(env)),
      // An AGENTS.md that links out of the checkout must not be read. With a limit of 0 bytes Codex reads none.
      ...(linkedInstructions ? ['--config', 'project_doc_max_bytes=0'] : []),
      '-',
    ],
    { cwd, env, signal, timeoutMs, input: prompt, onEvent: stream.take },
  )

  const result = stream.result(ended, timeoutMs)
  if (result.ok) noteSuccessfulUse(plovin ? 'plovin_platform' : 'chatgpt')
  return { ...result, model, durationMs: Math.round(performance.now() - startedAt) }
}

function codexStream({ cwd, onBlock, plovin }: CodexTurnOptions) {
  const texts: string[] = []
  let sessionId: string | null = null
  let usage: TurnUsage | null = null
  let completed = false
  let error: string | null = null

  /**
   * By the type of the event. `item` is the part of the turn that the event is about, such as a message or a command. `finished` is
   * called after the turn's last event: from then on, the program has little time to end.
   */
  const handlers: Record<string, (event: Fields, item: Fields, finished: () => void) => void> = {
    'thread.started'(event) {
      sessionId = textOf(event.thread_id)
    },
    'item.started'(_, item) {
      const block = toolBlock(item, cwd)
      if (block) onBlock?.(block)
    },
    'item.completed'(_, item) {
      const text = item.type === 'agent_message' && textOf(item.text)?.trim()
      if (!text) return
      texts.push(text)
      onBlock?.({ kind: 'text', text })
    },
    'turn.completed'(event, _, finished) {
      completed = true
      usage = codexUsage(fieldsOf(event.usage))
      finished()
    },
    'turn.failed'(event, _, finished) {
      error = firstLineOf(fieldsOf(event.error).message, UNEXPLAINED)
      finished()
    },
    // Codex also tells an error while it reconnects. The turn may still complete after that.
    error(event) {
      error ??= firstLineOf(event.message, UNEXPLAINED)
    },
  }

  return {
    take: (event: Fields, finished: () => void) =>
      handlers[textOf(event.type) ?? '']?.(event, fieldsOf(event.item), finished),
    result(ended: EndedAgent, timeoutMs: number): Omit<TurnResult, 'model' | 'durationMs'> {
      return {
        ...endedWith(failureOf(ended, { timeoutMs, completed, error, isOwnAccount: !plovin })),
        sessionId,
        text: joinTexts(texts),
        // Codex tells how many tokens a turn took, but no price.
        costUsd: 0,
        ...(usage && { usage }),
      }
    },
  }
}

interface TurnEnd {
  timeoutMs: number
  /** Codex has reported that the turn is complete. */
  completed: boolean
  /** What Codex has reported to be wrong. */
  error: string | null
  /** The turn ran on the user's own account, not on a model of the platform. */
  isOwnAccount: boolean
}

/** Why the turn has failed. Null: it hasn't. */
function failureOf(
  ended: EndedAgent,
  { timeoutMs, completed, error, isOwnAccount }: TurnEnd,
): Failure | null {
  if (ended.aborted) return STOPPED
  if (ended.timedOut) return timedOutFailure(PRODUCT, timeoutMs)
  if (completed) return null
  if (!error && ended.exitSignal) return killedFailure(PRODUCT, ended.exitSignal)
  const reason = error ?? reasonOfEnd(ended)
  return isOwnAccount && REFUSES_ACCOUNT.test(reason) ? signedOut(reason) : failureInWords(reason)
}

/** How Codex words that the account is signed out, or that its API key isn't valid. */
const REFUSES_ACCOUNT =
  /\b401\b|unauthorized|not logged in|log ?in again|(?:incorrect|invalid) api key|refresh token/i

const signedOut = (reason: string): Failure =>
  newFailure(
    'signed_out',
    `ChatGPT isn’t signed in (or its sign-in expired). Sign in again in Integrations › ChatGPT. (${reason})`,
    inIntegrations('chatgpt'),
  )

function codexUsage(usage: Fields): TurnUsage {
  const cached = numberOf(usage.cached_input_tokens)
  return {
    inputTokens: Math.max(0, numberOf(usage.input_tokens) - cached),
    outputTokens: numberOf(usage.output_tokens),
    cacheReadTokens: cached,
  }
}

/** Codex runs every command through a shell: "/bin/bash -lc 'npm test'". People are only shown what is in the quotes. */
const SHELL_WRAPPER = /^\S*\/(?:ba|z|da|k|fi)?sh -l?c (['"])([\s\S]*)\1$/

function toolBlock(item: Fields, cwd: string): TurnBlock | null {
  const name = textOf(item.type) ?? ''
  if (name === 'command_execution' && typeof item.command === 'string') {
    const script = withinCheckout(SHELL_WRAPPER.exec(item.command)?.[2] ?? item.command, cwd)
    return { kind: 'tool', name, summary: `$ ${firstLineOf(script, '').slice(0, LONGEST_COMMAND)}` }
  }
  if (name === 'file_change' && Array.isArray(item.changes)) {
    const paths = listOf(item.changes).flatMap(change => textOf(fieldsOf(change).path) ?? [])
    return { kind: 'tool', name, summary: `Write ${paths.map(path => withinCheckout(path, cwd)).join(', ')}` }
  }
  return null
}
