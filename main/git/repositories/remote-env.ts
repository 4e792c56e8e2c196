// What git needs to reach a repository: the GitHub token or the application's own ssh key, and nobody to ask.

import type { Env } from '../../core/platform'
import { GITHUB_HOST } from '../checkout-types'
import { getToken } from '../github/token-store'
import { tokenSettings } from '../token-env'
import { hostOf } from './addresses'
import { getSsh, gitSshCommand } from './ssh-server'

export const gitToken = (): Promise<string | null> => getToken('github')

export async function remoteEnv(origin: string, env: Env): Promise<Env> {
  const server = getSsh()
  const own = server && hostOf(origin) === server.host && gitSshCommand(server)
  return {
    ...env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: own || env.GIT_SSH_COMMAND || 'ssh -o BatchMode=yes',
  }
}

export async function remoteSettings(origin: string): Promise<Record<string, string>> {
  const takesToken = hostOf(origin) === GITHUB_HOST && /^https?:/i.test(origin.trim())
  const token = takesToken ? await gitToken() : null
  return token ? tokenSettings(`https://${GITHUB_HOST}/`, token) : {}
}
