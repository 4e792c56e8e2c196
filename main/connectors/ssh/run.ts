// Commands on other machines: one ssh process for each.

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

/** Never throws: whatever happens comes back as a result. */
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

/** True when ssh itself failed, and not the command on the other machine. */
export const sshFailed = ({ code, spawnError }: Pick<ChildRunResult, 'code' | 'spawnError'>): boolean =>
  code === 255 || spawnError !== undefined
