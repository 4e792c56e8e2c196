// Commands on the host of an environment, as the steps of a deployment run them.

import { hostLabel } from '../../connectors/ssh/host'
import { sshProblem } from '../../connectors/ssh/problem'
import { type SshOptions, ssh, sshFailed } from '../../connectors/ssh/run'
import type { ChildRunResult } from '../../core/process'
import { noHost, StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext } from '../steps/records'

const LONGEST_ECHO = 160

export interface OnHostOptions extends Omit<SshOptions, 'signal'> {
  /** False: the log doesn't show the command. */
  echo?: boolean
  /** The error when the command takes too long. Without it, the host counts as unreachable. */
  late?: StepError
}

/**
 * A context whose commands aren't cut off by a cancel. Some would go on at the host all the same, and what follows the cancel has
 * to find them done.
 */
export const uncancelable = <Context extends Pick<StepContext, 'signal'>>(context: Context): Context => ({
  ...context,
  signal: new AbortController().signal,
})

/** Runs a command on the host. When it fails, the answer has its exit code; when the host can't be reached, it throws. */
export async function onHost(
  { host, env, signal, add }: Pick<StepContext, 'host' | 'env' | 'signal' | 'add'>,
  command: string,
  { echo = true, late, ...options }: OnHostOptions = {},
): Promise<ChildRunResult> {
  if (!host) throw noHost()
  if (echo) {
    const shortCommand = command.length > LONGEST_ECHO ? `${command.slice(0, LONGEST_ECHO - 3)}…` : command
    add(`ssh ${hostLabel(host)} ${shortCommand}`, 'cmd')
  }

  const result = await ssh(host, command, env, { ...options, signal })
  throwIfCanceled(signal)
  if (!sshFailed(result) && !result.timedOut) return result
  if (result.timedOut && late) throw late
  const { message, causes } = sshProblem(result, host)
  throw new StepError(message, causes, { toolId: 'docker', unreachable: true, code: 'no_ssh' })
}
