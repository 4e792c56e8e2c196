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
  /** What it means when the command takes too long. Otherwise the host is to blame. */
  late?: StepError
}

/** For a command that would go on there when it is cut off here: what follows a cancel has to find it done. */
export const toItsEnd = <Context extends Pick<StepContext, 'signal'>>(context: Context): Context => ({
  ...context,
  signal: new AbortController().signal,
})

/** The command's own failures are its exit code; a host that can't be reached ends the step. */
export async function onHost(
  { host, env, signal, add }: Pick<StepContext, 'host' | 'env' | 'signal' | 'add'>,
  command: string,
  { echo = true, late, ...options }: OnHostOptions = {},
): Promise<ChildRunResult> {
  if (!host) throw noHost()
  if (echo) {
    const shown = command.length > LONGEST_ECHO ? `${command.slice(0, LONGEST_ECHO - 3)}…` : command
    add(`ssh ${hostLabel(host)} ${shown}`, 'cmd')
  }
  const result = await ssh(host, command, env, { ...options, signal })
  throwIfCanceled(signal)
  if (!sshFailed(result) && !result.timedOut) return result
  if (result.timedOut && late) throw late
  const { message, causes } = sshProblem(result, host)
  throw new StepError(message, causes, { toolId: 'docker', unreachable: true, code: 'no_ssh' })
}
