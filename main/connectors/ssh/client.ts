// Finds the system's own ssh. It is used, and no library, so that the user's configuration and agent count.

import { posix, win32 } from 'node:path'
import type { SshClient } from '../../../common/connections'
import { answersAt } from '../../core/answers-at'
import { config } from '../../core/config'
import { type Env, type Family, OS } from '../../core/platform'
import { firstLine, isExecutable, run, tildify, which } from '../../core/process'

const AGENT_PIPE = '\\\\.\\pipe\\openssh-ssh-agent'
const VERSION_MS = 5000

/** Where ssh may lie: `before` is tried before the search path, and `after` when ssh isn't in that. */
function sshLocations(family: Family, env: Env): { before: string[]; after: string[] } {
  if (family === 'windows') {
    const system = env.SystemRoot || env.SYSTEMROOT || env.windir || 'C:\\Windows'
    return {
      before: [win32.join(system, 'System32', 'OpenSSH', 'ssh.exe')],
      after: [win32.join(env.ProgramFiles || 'C:\\Program Files', 'Git', 'usr', 'bin', 'ssh.exe')],
    }
  }
  const brew = family === 'mac' ? ['/opt/homebrew/bin/ssh'] : []
  return { before: ['/usr/bin/ssh'], after: [...brew, posix.join('/usr/local/bin', 'ssh')] }
}

/** Where ssh should be. Messages name it when there is none. */
export const expectedSsh = (env: Env): string =>
  config().sshCommand ?? sshLocations(OS.family, env).before[0] ?? 'ssh'

export async function findSsh(env: Env): Promise<string | null> {
  const { sshCommand } = config()
  if (sshCommand) return sshCommand
  const { before, after } = sshLocations(OS.family, env)
  for (const path of before) {
    if (await isExecutable(path)) return path
  }
  const inSearchPath = await which('ssh', env)
  if (inSearchPath) return inSearchPath
  for (const path of after) {
    if (await isExecutable(path)) return path
  }
  return null
}

export async function readClient(env: Env): Promise<SshClient | null> {
  const path = await findSsh(env)
  if (!path) return null
  const { spawnError, stderr, stdout } = await run(path, ['-V'], {
    env,
    timeoutMs: VERSION_MS,
    windowsHide: true,
  })
  if (spawnError) return null
  const output = `${stderr}\n${stdout}`
  const version = /OpenSSH_\S+?(?=[,\s]|$)/.exec(output)?.[0] ?? firstLine(output).split(',', 1)[0] ?? ''
  return { path: tildify(path), version }
}

/** Whether this ssh lets a program answer for the passphrase. On Windows, clients before 8.4 don't. */
export function takesPassphrase(version: string, family = OS.family): boolean {
  if (family !== 'windows') return true
  const [, major, minor] = /OpenSSH_(?:for_Windows_)?(\d+)\.(\d+)/.exec(version) ?? []
  if (!major) return true
  return Number(major) > 8 || (Number(major) === 8 && Number(minor) >= 4)
}

export async function sshAgentRunning(env: Env): Promise<boolean> {
  if (env.SSH_AUTH_SOCK) return true
  return OS.family === 'windows' && answersAt({ path: AGENT_PIPE })
}
