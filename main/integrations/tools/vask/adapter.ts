// The adapter for VASK, a pack of slash commands that the stages use in the coding agents. Installing it brings the `vask` program.
// In place of a sign-in, that copies the commands into the agents. The test shows whether Claude Code loads them.

import { z } from 'zod'
import { objectIn } from '../../../../common/json'
import { explainFailure, run, which } from '../../../core/process'
import { inTemporaryFolder } from '../../../core/temporary-folder'
import {
  binaryPath,
  detectBinaries,
  type FindVersion,
  notAnsweredInTime,
  PATIENCE_MS,
} from '../../programs/binaries'
import { type InstallSpec, runInstaller } from '../../programs/installers'
import { runShown } from '../../programs/run-shown'
import { programRows, toolStatus, UNKNOWN_AUTH } from '../../programs/status'
import { newer } from '../../programs/versions'
import type { ProbeResult, ToolAdapter, ToolContext, ToolStatus } from '../../tool-adapter'
import { cleanEnv } from '../claude-env'
import { NO_ANSWER, seconds } from '../test-prompt'
import { readInstall, type VaskInstall } from './installed'
import { cliVersionOf, newestVersion, VASK_PACKAGE, vaskSource } from './package'

const COPY_MS = 2 * 60_000
const CHECK_MS = 60_000

/** Without the variable, the package would copy its commands into the agents at once. Here the user does that in a step of its own. */
const installSpec = (): InstallSpec => {
  // The folder is null until `setVaskSource` was called, and the spec is empty then. Being a
  // function, this looks at the folder on each call and not once when the module loads.
  const folder = vaskSource()
  return folder ? { npm: { pkg: VASK_PACKAGE, folder }, env: { VASK_SKIP_POSTINSTALL: '1' } } : {}
}

export const vask: ToolAdapter = {
  toolId: 'vask',
  cli: 'vask',

  async detect(env) {
    // `findVersion` may answer "unknown" for a program that works. `knownVersion` makes that null
    // before anything is compared with it.
    const binaries = await detectBinaries('vask', env, { npm: VASK_PACKAGE }, findVersion)
    const version = knownVersion(binaries.binary?.version)
    // Neither needs the other, so both run at once. The copied commands are looked up when the
    // program is ready. Otherwise `install` is null, which leads to an unknown sign-in and no
    // modes to choose from.
    const [latest, install] = await Promise.all([
      newestVersion(),
      binaries.state === 'ready' ? readInstall(version) : null,
    ])
    return toolStatus(vask, installSpec(), env, {
      binaries,
      latest,
      auth: install ? authOf(install) : UNKNOWN_AUTH,
      step2: 'agents',
      signInModes: install ? agentModes(install, version) : [],
      probeLabel: 'Check in Claude Code',
    })
  },

  install: (method, current, context) => runInstaller(installSpec(), method, current, context),

  // The modes come from `agentModes`. "codex" runs `vask install --opencode --codex`, and every
  // other mode runs `vask install --opencode`. Claude Code has no flag of its own here.
  async signIn(mode, current, context) {
    // OpenCode always gets the commands, because stages go on there when another agent can't.
    const args = ['install', '--opencode', ...(mode === 'codex' ? ['--codex'] : [])]
    const command = `vask ${args.join(' ')}`
    const result = await runShown(command, binaryPath(current), args, context, { timeoutMs: COPY_MS })
    // Has to come before the look at the exit code, or a canceled run could be shown as a failure.
    if (result.aborted) return { ok: false, message: 'Installation canceled.' }
    if (result.code === 0) return { ok: true, message: 'Commands installed.' }
    return { ok: false, message: explainFailure(result) }
  },

  // Without the variables of a session of Claude Code, which this application may have been started in.
  probe: (_, context) => checkInClaude({ ...context, env: cleanEnv(context.env) }),

  // Reads the manifest again, because the status carries just the finished texts and not the
  // number of files or the list of agents. Unless Claude Code has all its files, the last two rows
  // are left out, as spreading `false` adds nothing.
  async configFor(status) {
    const install = await readInstall(knownVersion(status.binary?.version))
    const installed = install.state === 'signed_in'
    return {
      ...programRows(status),
      ...(installed && {
        commands: `v${install.version ?? '?'} · ${install.files} files`,
        agents: install.agents.join(', '),
      }),
    }
  },
}

/** The version of a program that works, but whose package can't be read. */
const UNKNOWN_VERSION = 'unknown'

const knownVersion = (version: string | null | undefined): string | null =>
  version && version !== UNKNOWN_VERSION ? version : null

/**
 * Two sources are combined: the package.json that belongs to the real path gives the version, and
 * running `vask help` proves that the program starts. A version on disk alone isn't enough.
 */
const findVersion: FindVersion = async (path, real, env) => {
  const version = await cliVersionOf(real)
  const result = await run(path, ['help'], { env, timeoutMs: PATIENCE_MS })
  // A program that is merely slow keeps the version found on disk, next to the error. One that
  // fails, below, loses it.
  if (result.timedOut) return { ...notAnsweredInTime('help', PATIENCE_MS), version }
  const output = `${result.stderr}\n${result.stdout}`
  if (result.code !== 0) return { version: null, error: explainFailure(result.spawnError ?? output) }
  // Without a readable package, output that mentions "vask" in any case still counts as the
  // program, with the version "unknown". If the word is missing too, the version is null and there
  // is no error.
  return { version: version ?? (/vask/i.test(output) ? UNKNOWN_VERSION : null), error: null }
}

/**
 * For Claude Code and OpenCode, " Also in OpenCode." is added to the detail. With a single agent
 * or none, the detail stays as `readInstall` wrote it.
 */
function authOf({ state, label, detail, agents }: VaskInstall): ToolStatus['auth'] {
  const others = agents.filter(agent => agent !== 'Claude Code')
  return { state, label, detail: agents.length > 1 ? `${detail} Also in ${others.join(', ')}.` : detail }
}

/**
 * The order of the cases matters: first no complete installation in Claude Code, then one that is
 * newer than the program, then the usual one. `signIn` gets the chosen `mode` back, so a new mode
 * here needs its arguments there.
 */
function agentModes(install: VaskInstall, cliVersion: string | null): ToolStatus['signInModes'] {
  const { state, version, agents } = install
  if (state === 'signed_out') {
    return [
      { mode: 'claude_code', label: 'Install the commands into Claude Code and OpenCode' },
      { mode: 'codex', label: 'Install for Claude Code, OpenCode and Codex' },
    ]
  }
  // With v2.1.0 copied and a program of v2.0.0, going on would be a step back, so replacing is the
  // one choice and its label says so. If either version is null, they can't be compared and the
  // usual choices follow.
  if (cliVersion && version && newer(version, cliVersion)) {
    const label = `Replace with v${cliVersion} from the CLI (older than v${version})`
    return [{ mode: 'claude_code', label }]
  }
  // `signIn` passes `--opencode` either way. The addition just tells the user that OpenCode
  // doesn't have all the commands yet.
  const alsoOpenCode = agents.includes('OpenCode') ? '' : ' (and add them to OpenCode)'
  const codex = { mode: 'codex', label: 'Also install them for Codex' }
  return [
    { mode: 'claude_code', label: `Reinstall the commands${alsoOpenCode}` },
    ...(agents.includes('Codex') ? [] : [codex]),
  ]
}

// ── Check ────────────────────────────────────────────────────────────────────────────────────────────────────────

const text = z.string().nullable().catch(null)

/**
 * `type` and `subtype` must match exactly, which is how this line is told from the others in the
 * stream. The other fields are lenient: a missing model becomes null, and an unusable list of
 * commands becomes an empty one, which the check reports as no commands.
 */
const SessionStart = z.object({
  type: z.literal('system'),
  subtype: z.literal('init'),
  model: text,
  session_id: text,
  slash_commands: z.array(z.string()).catch([]),
})

/** Claude Code prints at its start which commands it knows. It is stopped right then, before it asks its model anything. */
async function checkInClaude({ env, signal, emit }: ToolContext): Promise<ProbeResult> {
  const freeAnswer = { ...NO_ANSWER, tokensUsed: 0, costUsd: 0 }
  const claude = await which('claude', env)
  if (!claude) {
    const message = 'Claude Code isn’t installed — VASK runs inside it.'
    return { ...freeAnswer, durationMs: 0, message }
  }
  emit({ type: 'command', command: 'claude -p --output-format stream-json  (stops at session init)' })

  const started = performance.now()
  // Kept apart from the caller's `signal`, so that `signal.aborted` further down still means that
  // the check was canceled from outside, and not that it had seen enough.
  const stop = new AbortController()
  let start: z.infer<typeof SessionStart> | undefined
  const result = await inTemporaryFolder('vask', cwd => {
    const plain = ['--no-session-persistence', '--tools', '', '--strict-mcp-config']
    const args = ['-p', '--output-format', 'stream-json', '--verbose', ...plain, 'ping']
    return run(claude, args, {
      cwd,
      env,
      signal: AbortSignal.any([signal, stop.signal]),
      timeoutMs: CHECK_MS,
      onLine(stream, text) {
        // A line that doesn't match gives undefined, so `??=` tries again with the next one. After
        // the first match, later lines change nothing, and aborting again has no effect.
        if (stream === 'stdout') start ??= SessionStart.safeParse(objectIn(text)).data
        if (start) stop.abort()
      },
    })
  })
  const durationMs = Math.round(performance.now() - started)

  // The compiler doesn't see that `onLine` may have set it.
  const sessionStart = start as z.infer<typeof SessionStart> | undefined
  // Success depends on whether the start was seen and not on `result`, since a process that is
  // stopped on purpose doesn't end normally. `result` explains what went wrong when no start came.
  if (!sessionStart) {
    emit({ type: 'exit', code: result.code, ok: false })
    const message = signal.aborted ? 'Check canceled.' : explainFailure(result)
    return { ...freeAnswer, durationMs, message }
  }

  const allCommands = sessionStart.slash_commands
  // `filter` makes a new array, so sorting it leaves the list from Claude Code as it was.
  // "vask:start" becomes "/vask:start", as a user would type it.
  const commands = allCommands
    .filter(name => name.startsWith('vask:'))
    .sort()
    .map(name => `/${name}`)
  const ok = commands.length > 0
  const reply = commands.join(' ')
  const line = (text: string) => emit({ type: 'line', stream: 'stdout', text })
  line(`session init · ${allCommands.length} slash commands loaded`)
  line(`vask: ${reply || 'none'}`)
  // The code is 0 although the process was aborted, because that was intended. `ok` is still false
  // when no VASK command was listed.
  emit({ type: 'exit', code: 0, ok })
  const message = ok
    ? `Claude Code loads ${commands.length} VASK commands (${seconds(durationMs)}, no model call)`
    : 'Claude Code started, but it doesn’t list any /vask:* command. Install them again.'
  const { model, session_id: sessionId } = sessionStart
  return { ...freeAnswer, ok, reply, model, sessionId, durationMs, message }
}
