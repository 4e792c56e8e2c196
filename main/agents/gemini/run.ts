// One turn of Gemini CLI, for stages that are written for Claude Code.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Env, OS } from '../../core/platform'
import { which } from '../../core/process'
import { type Failure, inIntegrations, newFailure } from '../../core/result'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { readGeminiAuth, vaskFolder } from '../../integrations'
import {
  exitFailure,
  killedFailure,
  notInstalled,
  reasonOfEnd,
  timedOutFailure,
  turnTimeLimit,
} from '../program/endings'
import { refuseOutsideInstructions } from '../program/instructions'
import { mcpServers } from '../program/mcp-servers'
import { withoutOutsideFiles } from '../program/mentions'
import { type EndedAgent, runAgent } from '../program/run-agent'
import { joinTexts } from '../program/turn-text'
import { beginAnew, endedWith, failedTurn, STOPPED, type TurnOptions, type TurnResult } from '../turn'
import { withoutEnvFiles } from './env-files'
import { explainGeminiError, isSignedOut } from './errors'
import { writeExtension } from './extension'
import { geminiPolicy, geminiServer, mayKeepSteps, mayRunAnyCommand } from './policy'
import { expandVaskCommand, geminiPrompt } from './prompt'
import { stepsServer } from './steps-server'
import { geminiStream } from './stream'

const PRODUCT = 'Gemini CLI'

const STALE_SESSION_CODE = 42
const STALE_SESSION = /Error resuming session|Invalid session identifier|session .* not found/i

/** Gemini CLI couldn't read the policy file. It would go on without its rules, so that anything could be allowed, or nothing. */
class PolicyRefused extends Error {}

const geminiAvailable = (env: Env): Promise<string | null> => which('gemini', env)

export async function runGeminiTurn(options: TurnOptions): Promise<TurnResult> {
  const { sessionId } = options
  const bin = await geminiAvailable(options.env)
  if (!bin) {
    const message = `${PRODUCT} isn’t installed on ${OS.thisDevice}. Set up Gemini in Integrations.`
    return failedTurn(notInstalled(message, 'gemini'), { sessionId })
  }
  const refused = refuseOutsideInstructions(PRODUCT, options)
  if (refused) return refused

  const command = await expandVaskCommand(options.prompt)
  if (command && 'missing' in command) return failedTurn(command.missing, { sessionId })
  const vaskBundle = command && vaskFolder()
  const prompt = withoutOutsideFiles('gemini', command?.prompt ?? options.prompt, options.linksOut)

  const { isSessionGone, result } = await inTemporaryFolder('gemini', folder =>
    runInFolder(folder, bin, { ...options, prompt }, vaskBundle),
  )
  if (!isSessionGone) return result
  console.log(`[plovin] Gemini session ${sessionId} can’t be resumed — starting a new one.`)
  return runGeminiTurn(beginAnew(options))
}

/** Writes what the program needs into the turn's temporary folder, and runs it. */
async function runInFolder(
  folder: string,
  bin: string,
  options: TurnOptions,
  vaskBundle: string | null,
): Promise<Attempt> {
  const servers = {
    ...mcpServers(options.mcpConfig),
    ...(mayKeepSteps(options) && (await stepsServer(folder))),
  }
  const names = Object.keys(servers)
  const policy = join(folder, 'policy.toml')
  await writeFile(policy, geminiPolicy(options, names), { mode: 0o600 })
  const { source } = await readGeminiAuth(options.env)
  const env: Env = {
    ...(await withoutEnvFiles(options.env, options.cwd)),
    NO_BROWSER: 'true',
    // The user has signed in with Google once, and neither settings nor environment tell the program to use that.
    ...(source === 'cached' && { GOOGLE_GENAI_USE_GCA: 'true' }),
  }

  // The extension may hold tokens, so nothing that could fail stands between its making and the end that removes it.
  const extension = names.length ? await writeExtension(options.env, servers) : null
  const program: GeminiProgram = {
    bin,
    input: geminiPrompt(options, names, vaskBundle),
    serverNames: names,
    env,
    args: programArgs(options, { policy, extension: extension?.name ?? 'none', names, vaskBundle }),
  }
  try {
    return await attempt(options, program)
  } finally {
    await extension?.remove()
  }
}

interface ProgramFiles {
  /** The path of the file with the rules. */
  policy: string
  /** The name of the extension with the turn's MCP servers. */
  extension: string
  /** The names of these servers. */
  names: readonly string[]
  /** The folder with the files that VASK's commands refer to. Null: the prompt is none of these commands. */
  vaskBundle: string | null
}

function programArgs(options: TurnOptions, { policy, extension, names, vaskBundle }: ProgramFiles): string[] {
  return [
    '--prompt',
    '',
    '--output-format',
    'stream-json',
    '--skip-trust',
    // In the default mode Gemini CLI refuses "rm -rf" and "ln -s" even to an agent that may run any command. The policy holds
    // in both modes.
    '--approval-mode',
    mayRunAnyCommand(options) ? 'yolo' : 'default',
    '--policy',
    policy,
    '--extensions',
    extension,
    // Gemini CLI starts only the servers that are named here, and reads one name from each flag.
    ...(names.length ? names.map(geminiServer) : ['plovin-none']).flatMap(name => [
      '--allowed-mcp-server-names',
      name,
    ]),
    ...(vaskBundle ? ['--include-directories', vaskBundle] : []),
  ]
}

interface GeminiProgram {
  bin: string
  args: string[]
  env: Env
  input: string
  /** The names of the turn's MCP servers, as the stages know them. */
  serverNames: string[]
}

interface Attempt {
  result: TurnResult
  /** Whether the conversation to go on with isn't there any more. */
  isSessionGone: boolean
}

async function attempt(options: TurnOptions, program: GeminiProgram): Promise<Attempt> {
  const { cwd, signal, sessionId } = options
  const timeoutMs = turnTimeLimit(options.timeoutMs)
  const stream = geminiStream(options, program.serverNames)
  const started = performance.now()

  const resultWith = (failure: Failure | null): TurnResult => {
    stream.end()
    const { sessionId: session, model, texts, usage } = stream.turn
    return {
      ...endedWith(failure),
      sessionId: session ?? sessionId,
      model,
      text: joinTexts(texts),
      // Gemini CLI counts tokens, and names no price.
      costUsd: 0,
      durationMs: Math.round(performance.now() - started),
      ...(usage && { usage }),
    }
  }

  try {
    const ended = await runAgent(
      program.bin,
      [...program.args, ...(sessionId ? ['--resume', sessionId] : [])],
      {
        cwd,
        env: program.env,
        input: program.input,
        signal,
        timeoutMs,
        onEvent: stream.take,
        onErrorLine(line) {
          if (line.includes('Policy file error in ')) throw new PolicyRefused(line.trim())
        },
      },
    )
    const isSessionRefused = ended.code === STALE_SESSION_CODE && STALE_SESSION.test(ended.otherOutput)
    return {
      result: resultWith(failureOf(ended, timeoutMs, stream.turn)),
      isSessionGone: !!sessionId && isSessionRefused && !stream.turn.done,
    }
  } catch (error) {
    if (!(error instanceof PolicyRefused)) throw error
    const reason = `${PRODUCT} couldn’t load the stage’s tool rules, so Plovin stopped the turn (${error.message}).`
    const message = `${reason} Update ${PRODUCT} in Integrations.`
    return {
      result: resultWith(newFailure('error', message, inIntegrations('gemini'))),
      isSessionGone: false,
    }
  }
}

function failureOf(
  ended: EndedAgent,
  timeoutMs: number,
  turn: { error: string | null; done: boolean },
): Failure | null {
  const { code, exitSignal } = ended
  if (ended.aborted) return STOPPED
  if (ended.timedOut) return timedOutFailure(PRODUCT, timeoutMs)
  if (exitSignal) return killedFailure(PRODUCT, exitSignal)
  if (turn.error) return explainGeminiError(turn.error, code)
  if (turn.done && !code) return null
  const reason = reasonOfEnd(ended)
  if (isSignedOut(reason, code)) return explainGeminiError(reason, code)
  if (ended.spawnError || code) return exitFailure(PRODUCT, ended)
  return newFailure('error', `${PRODUCT} ended without finishing its turn.`)
}
