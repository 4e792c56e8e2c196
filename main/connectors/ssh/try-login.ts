// Logs in to a machine to see whether it answers, and says what to do where it doesn't.

import type { SshHost } from '../../../common/connections'
import { type Env, OS } from '../../core/platform'
import { type ChildRunResult, tildify } from '../../core/process'
import { readClient, takesPassphrase } from './client'
import { commonWords, explainSsh, type SshProblem } from './problem'
import { ssh, sshFailed } from './run'

const TIMEOUT_MS = 30_000

/** In characters. The answer is one line, after whatever the machine greets with: one that is longer than this never ends. */
const LONGEST_ANSWER = 1_000_000
const WINDOWS_CLIENT = 'https://github.com/PowerShell/Win32-OpenSSH'

interface LoginTry {
  /** Null: ssh wasn't even started. */
  result: ChildRunResult | null
  /** Why the login has failed. Null: the command ran there, whatever its exit code. */
  problem: SshProblem | null
}

interface LoginTryOptions {
  env: Env
  signal?: AbortSignal
  /** What the messages call it. */
  machine: 'host' | 'server'
}

export async function tryLogin(
  host: SshHost,
  command: string,
  { env, signal, machine }: LoginTryOptions,
): Promise<LoginTry> {
  if (host.passphrase && OS.family === 'windows') {
    const version = (await readClient(env))?.version ?? ''
    if (!takesPassphrase(version)) return { result: null, problem: oldClient(version, machine) }
  }

  const tooLong = new AbortController()
  let length = 0
  const result = await ssh(host, command, env, {
    signal: AbortSignal.any([tooLong.signal, ...(signal ? [signal] : [])]),
    timeoutMs: TIMEOUT_MS,
    onLine(_, text) {
      length += text.length + 1
      if (length > LONGEST_ANSWER) tooLong.abort()
    },
  })
  if (tooLong.signal.aborted) return { result, problem: endlessAnswer(host, machine) }
  if (result.aborted) return { result, problem: { message: 'Canceled.', causes: [] } }
  const failed = sshFailed(result) || result.timedOut
  return { result, problem: failed ? loginProblem(result, host, machine) : null }
}

const endlessAnswer = ({ host }: SshHost, machine: string): SshProblem => ({
  message: `${host} doesn’t stop answering.`,
  causes: [`Something that never ends is started on the ${machine} for everybody who logs in.`],
})

const oldClient = (version: string, machine: string): SshProblem => ({
  message: `${version || 'ssh'} on ${OS.thisDevice} can’t take the key’s passphrase from Plovin.`,
  causes: [
    `Add the key to the SSH agent (ssh-add) and edit the ${machine} to log in with the agent.`,
    `Or install OpenSSH for Windows 8.4 or later (${WINDOWS_CLIENT}).`,
  ],
})

/** Why a login has failed, with the advice to edit it: the user has just typed it, or can do so in the panel. */
function loginProblem(
  result: ChildRunResult,
  login: SshHost,
  machine: LoginTryOptions['machine'],
): SshProblem {
  const { host, port, user, auth, passphrase } = login
  const words = commonWords(result, login, machine)
  const key = login.keyPath ?? 'the key'
  /** What ssh calls the machine in its list of known hosts. */
  const knownHost = port === 22 ? host : `[${host}]:${port}`
  return explainSsh(result, {
    ...words,
    open_key: {
      message: `ssh refused ${tildify(key)}: other users can read it.`,
      causes: [
        OS.family === 'windows'
          ? `Leave only your user on it: icacls "${key}" /inheritance:r /grant:r "%USERNAME%:R"`
          : `Make it private to your user: chmod 600 "${key}"`,
      ],
    },
    wrong_passphrase: {
      message: 'The saved passphrase doesn’t unlock the key.',
      causes: [`Edit the ${machine} and enter the key’s passphrase again.`],
    },
    not_let_in: {
      ...words.not_let_in,
      causes:
        auth === 'agent'
          ? [`The SSH agent has no key the ${machine} accepts (ssh-add -l).`]
          : [
              `The key isn’t in ~/.ssh/authorized_keys for ${user} on the ${machine}.`,
              passphrase
                ? `The saved passphrase no longer matches the key: edit the ${machine} and enter it again.`
                : `The key has a passphrase: edit the ${machine} and enter it.`,
            ],
    },
    other_host_key: {
      ...words.other_host_key,
      causes: [
        `The server was reinstalled or replaced: check with its admin, then remove the old key (ssh-keygen -R "${knownHost}").`,
        ...words.other_host_key.causes,
      ],
    },
  })
}
