// An OpenCode turn on one provider: with a fresh key when the old one is refused, and in a new session when the old one is
// broken.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ModelProvider } from '../../../common/connections'
import { TOOL_NAMES } from '../../../common/tools'
import { turnTarget } from '../../connectors/ollama/turns'
import type { Env } from '../../core/platform'
import { remember } from '../../core/process'
import { type Failure, newFailure, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { ensureOpenCodeCommands } from '../../integrations'
import { effectiveModel, forgetGatewayKey, gatewayKey, modelPricing } from '../../session'
import { openCodeModel } from '../products'
import { exitFailure, killedFailure, timedOutFailure, turnTimeLimit } from '../program/endings'
import { mcpServers } from '../program/mcp-servers'
import { withoutOutsideFiles } from '../program/mentions'
import { type EndedAgent, runAgent } from '../program/run-agent'
import { joinTexts, usageOf } from '../program/turn-text'
import { vaskPrompt } from '../program/vask-commands'
import { beginAnew, endedWith, failedTurn, STOPPED, type TurnOptions, type TurnResult } from '../turn'
import { configFor, KEY_VARIABLE, type ModelSpec, modelReference } from './config'
import { isSessionGone, loggedReason, withLoggedReason } from './errors'
import { withoutOwnSettings } from './own-settings'
import { openCodeStream } from './stream'

const PRODUCT = 'OpenCode'

/**
 * runOpenCodeTurn takes this flag off again before it returns the result, so it only decides
 * whether the next provider in the order gets a try.
 */
export interface ProviderResult extends TurnResult {
  /** Whether the provider is at fault, so that another one may take the turn over. */
  providerFailure: boolean
}

/**
 * Settles the model first, because the configuration, the shown name and the key all depend on it.
 * A provider that can't even name its model or target counts as being at fault, so the next one
 * may take over.
 */
export async function runOnProvider(
  bin: string,
  options: TurnOptions,
  provider: ModelProvider,
): Promise<ProviderResult> {
  const spec = await specFor(options, provider)
  if (!spec.ok) return { ...failedTurn(spec.error, options), providerFailure: true }
  const model = openCodeModel(provider, spec.data.model)
  return inTemporaryFolder('opencode', async folder => {
    const instructions = join(folder, 'instructions.md')
    // An empty or missing addition to the system prompt is dropped, so the file then holds the
    // tool note alone. The file is written before the program starts, since the configuration is
    // built with its path.
    const parts = [toolNote(provider), options.appendSystemPrompt].filter(Boolean)
    await writeFile(instructions, parts.join('\n\n'), { mode: 0o600 })
    const config = JSON.stringify(configFor(options, spec.data, instructions))
    return runUntilUsable(options, { bin, spec: spec.data, model, config, folder })
  })
}

/**
 * Ollama's model comes from its own target, whatever the options say. On the platform, a model
 * named by the turn wins, and effectiveModel is asked only without one. Pricing may come back
 * empty, and the cost is then reported as unknown.
 */
async function specFor(options: TurnOptions, provider: ModelProvider): Promise<Result<ModelSpec>> {
  if (provider === 'ollama') {
    const target = await turnTarget()
    if (!target.ok) return target
    // From now on, whatever is logged or shown has the variable's name in place of the key.
    if (target.data.key) remember(KEY_VARIABLE.ollama, target.data.key)
    return ok({ provider, model: target.data.model, target: target.data })
  }
  const effective = options.model ? ok({ model: options.model }) : await effectiveModel()
  if (!effective.ok) return effective
  const { model } = effective.data
  return ok({ provider, model, pricing: await modelPricing(model) })
}

/**
 * The counterpart of claudeName in the stream: instructions written for Claude Code are mapped to
 * OpenCode's tool names here, and the events are mapped back there. For a server "docs",
 * mcp__docs__search is docs_search to the model. A tool added to one side belongs in the other as
 * well.
 */
const toolNote = (provider: ModelProvider) =>
  `You run as OpenCode on ${TOOL_NAMES[provider]} models, headless: no tool can ask the user, and nobody approves anything. Where the instructions below say how to ask, that reaches them. Where these instructions name Claude Code tools, use yours: Read → read, Write → write, Edit → edit, Glob → glob, Grep → grep, Bash → bash, WebFetch → webfetch, TodoWrite / TaskCreate / TaskUpdate → todowrite (send the whole list each time, with statuses), and MCP tools named mcp__<server>__<tool> → <server>_<tool>. WebSearch isn’t available. A tool or command that is denied stays denied: work without it.`

interface Prompt {
  /** The name of an OpenCode command: "vask-spec". The message then holds its arguments. Null for a plain prompt. */
  command: string | null
  message: string
}

/** A VASK command runs as a command of OpenCode's own, which may have to be installed first. */
async function promptOf({ prompt, env, linksOut, onBlock }: TurnOptions): Promise<Result<Prompt>> {
  const vaskCall = vaskPrompt(prompt)
  if (!vaskCall) return ok({ command: null, message: prompt })
  // Colons become hyphens: the command "spec:new" is installed and called as "vask-spec-new".
  const command = `vask-${vaskCall.command.replaceAll(':', '-')}`
  const ready = await ensureOpenCodeCommands(env, [command])
  if (!ready.ok) return ready
  if (ready.data.installed) {
    onBlock?.({ kind: 'tool', name: 'vask', summary: 'Installed the VASK commands into OpenCode' })
  }
  // OpenCode runs what stands between !` and ` in a command's text, and this text is the user's.
  const message = vaskCall.args.trim().replaceAll('!`', '! `')
  return ok({ command, message: withoutOutsideFiles('opencode', message, linksOut) })
}

interface OpenCodeProgram {
  bin: string
  spec: ModelSpec
  /** The model's name as people are shown it. */
  model: string
  /** The configuration as JSON. */
  config: string
  /** A temporary folder for this turn alone. */
  folder: string
}

/** Runs the program, up to three times: a refused key is renewed once, and so is a session that OpenCode can't go on with. */
async function runUntilUsable(firstOptions: TurnOptions, program: OpenCodeProgram): Promise<ProviderResult> {
  const { spec, model } = program
  let options = firstOptions
  // Each flag allows its kind of retry once, which is what ends the loop. In the longest case, the
  // first run has its key refused, the second meets a broken session, and the third is final
  // however it ends.
  let hasNewKey = false
  let hasNewSession = false
  for (;;) {
    const { sessionId } = options
    // Made again for each try, because beginAnew may have replaced the options since the last one.
    const prompt = await promptOf(options)
    // Preparing the prompt involves no provider, so a failure here would meet the next one too. A
    // missing key, below, is the provider's fault.
    if (!prompt.ok) return { ...failedTurn(prompt.error, { sessionId, model }), providerFailure: false }
    const key = await keyFor(spec, hasNewKey)
    if (!key.ok) return { ...failedTurn(key.error, { sessionId, model }), providerFailure: true }
    const { turn, ended, reason, result } = await runProgram(
      options,
      { ...program, ...prompt.data },
      key.data,
    )

    // A turn that was stopped or has used up its time isn't repeated, even if an error was
    // recorded before that.
    const mayRetry = !ended.aborted && !ended.timedOut
    // Once a tool has run, it may have changed files or started something, and a second run from
    // the beginning would do that twice. The refusal is then returned as the result.
    if (mayRetry && turn.error?.unauthorized && !turn.toolRan && !hasNewKey) {
      forgetGatewayKey()
      hasNewKey = true
      continue
    }

    // A session can break without an id having been passed in, as a new one may fail too. The
    // check of the program's other output for a lost session only makes sense when an existing one
    // was to be continued.
    const brokenSession = turn.error?.isBroken ? turn.error : null
    if (mayRetry && !hasNewSession && (brokenSession || (sessionId && isSessionGone(ended.otherOutput)))) {
      const session = sessionId ?? 'new session'
      const error = brokenSession ? withLoggedReason(brokenSession, reason).message : 'it is gone'
      console.log(`[plovin] OpenCode ${session} is unusable (${error}) — starting a new one.`)
      hasNewSession = true
      options = beginAnew(options)
      continue
    }
    // Called only here, so the tries that are repeated send no closing event to the listener.
    return result()
  }
}

/**
 * Ollama's key was already found together with its target, so refresh has no effect there. Without
 * a key, the environment gets no variable for it.
 */
async function keyFor(spec: ModelSpec, refresh: boolean): Promise<Result<Env>> {
  if (spec.provider === 'ollama') return ok(spec.target.key ? { [KEY_VARIABLE.ollama]: spec.target.key } : {})
  const key = await gatewayKey({ refresh })
  return key.ok ? ok({ [KEY_VARIABLE.plovin_platform]: key.data }) : key
}

/**
 * Makes a single try. Events feed the stream's turn object and error lines feed loggedError while
 * the program runs, so both are read only after runAgent has returned.
 */
async function runProgram(options: TurnOptions, program: OpenCodeProgram & Prompt, key: Env) {
  const { cwd, sessionId, signal } = options
  const { bin, spec, model, command } = program
  // The stream needs the servers' names to recognise their tools: with "docs" among them,
  // docs_search is told on as mcp__docs__search.
  const servers = Object.keys(mcpServers(options.mcpConfig))
  const stream = openCodeStream({ ...options, provider: spec.provider, model, servers })
  const { turn } = stream
  const timeoutMs = turnTimeLimit(options.timeoutMs)
  const started = performance.now()
  let loggedError: string | null = null

  // The command's name goes in as an argument, the message as input. In the environment, later
  // entries win: the configuration and the key are put over whatever openCodeEnv returns.
  const ended = await runAgent(
    bin,
    [
      'run',
      '--print-logs',
      '--log-level',
      'ERROR',
      '--pure',
      '--format',
      'json',
      '--auto',
      '--title',
      'Plovin Arbenza',
      '--dir',
      cwd,
      '--model',
      modelReference(spec),
      ...(sessionId ? ['--session', sessionId] : []),
      ...(command ? ['--command', command] : []),
    ],
    {
      cwd,
      env: {
        ...(await openCodeEnv(options.env, program.folder)),
        OPENCODE_CONFIG_CONTENT: program.config,
        ...key,
      },
      input: program.message,
      signal,
      timeoutMs,
      onEvent: stream.take,
      // The latest line that holds a reason wins, and lines without one leave the earlier reason
      // in place.
      onErrorLine(line) {
        loggedError = loggedReason(line) ?? loggedError
      },
    },
  )
  const durationMs = Math.round(performance.now() - started)

  /** Only for the last try: it also tells the listener that the turn is over. */
  const result = (): ProviderResult => {
    // Without an exit code, as when the program couldn't start, this counts as failed too, since
    // null isn't 0.
    stream.end(ended.code !== 0)
    const usage = usageOf(turn.usage)
    const failed = failureOf(ended, timeoutMs, turn, loggedError)
    // Such an ending isn't blamed on the provider, even when the turn also holds a provider's
    // error. Otherwise the next provider would begin a turn that was already stopped.
    const stopped = ended.aborted || ended.timedOut
    // Rounding to six decimals removes the noise of adding up the steps: 0.1 + 0.2 is reported as
    // 0.3. The cost is unknown for an Ollama target that isn't local and for a platform model
    // without pricing.
    return {
      ...endedWith(failed),
      sessionId: turn.sessionId ?? sessionId,
      model,
      text: joinTexts(turn.texts),
      costUsd: Number(turn.costUsd.toFixed(6)),
      costUnknown: spec.provider === 'ollama' ? !spec.target.local : !spec.pricing,
      durationMs,
      ...(usage && { usage }),
      providerFailure: failed !== null && !stopped && turn.error?.providerFailure === true,
    }
  }
  // The cast is needed because TypeScript doesn't follow the assignment inside the callback and
  // would take the variable for null here.
  return { turn, ended, reason: loggedError as string | null, result }
}

/**
 * The user's environment comes first, so that the data folder and the switches below replace
 * variables of the same name.
 */
const openCodeEnv = async (env: Env, folder: string): Promise<Env> => ({
  ...(await withoutOwnSettings(env, folder)),
  // OpenCode keeps its conversations there, apart from those that the user has with it.
  XDG_DATA_HOME: shell().app.path('userData'),
  ...Object.fromEntries(
    [
      'OPENCODE_DISABLE_AUTOUPDATE',
      'OPENCODE_DISABLE_PROJECT_CONFIG',
      'OPENCODE_PURE',
      'OPENCODE_DISABLE_CLAUDE_CODE_SKILLS',
      'OPENCODE_EXPERIMENTAL_DISABLE_FILEWATCHER',
      'OPENCODE_PRINT_LOGS',
    ].map(name => [name, '1']),
  ),
})

/**
 * The order matters, as several of these can be true at once. A program ended for running out of
 * time may also report a signal, and should read as a timeout, not a crash. The turn's own error
 * says more than an exit code. An exit with code 0 but no finished step is still a failure.
 */
function failureOf(
  ended: EndedAgent,
  timeoutMs: number,
  turn: ReturnType<typeof openCodeStream>['turn'],
  reason: string | null,
): Failure | null {
  const { code, exitSignal } = ended
  if (ended.aborted) return STOPPED
  if (ended.timedOut) return timedOutFailure(PRODUCT, timeoutMs)
  if (exitSignal) return killedFailure(PRODUCT, exitSignal)
  if (turn.error) return withLoggedReason(turn.error, reason)
  if (ended.spawnError || code) return exitFailure(PRODUCT, ended)
  return turn.steps ? null : newFailure('error', `${PRODUCT} ended without finishing its turn.`)
}
