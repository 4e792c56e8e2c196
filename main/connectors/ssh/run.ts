// Runs commands on other machines, each with an ssh process of its own.

import type { SshHost } from '../../../common/connections'
import type { Env } from '../../core/platform'
import { type ChildRunResult, type RunOptions, run } from '../../core/process'
import { expectedSsh, findSsh } from './client'
import { sshCommand } from './command'
import { throughShared } from './shared'

const TIMEOUT_MS = 60_000

export type SshOptions = Pick<
  RunOptions,
  'timeoutMs' | 'signal' | 'input' | 'onStdin' | 'onLine' | 'onShown' | 'isPrivate'
>

/** Never throws: the result tells what has gone wrong. */
export async function ssh(
  host: SshHost,
  command: string,
  env: Env,
  { timeoutMs = TIMEOUT_MS, ...options }: SshOptions = {},
): Promise<ChildRunResult> {
  const call = sshCommand(host, env)
  const program = (await findSsh(env)) ?? expectedSsh(env)
  const { args, leave } = throughShared(host)
  try {
    // When an option is given twice, ssh takes the first: the shared connection's options go in front.
    return await run(program, [...args, ...call.args, command], {
      ...options,
      env: call.env,
      timeoutMs,
      windowsHide: true,
    })
  } finally {
    leave()
  }
}

/** Whether ssh itself has failed, and not the command on the other machine. Ssh's own exit code for that is 255. */
export const sshFailed = ({ code, spawnError }: Pick<ChildRunResult, 'code' | 'spawnError'>): boolean =>
  code === 255 || spawnError !== undefined
