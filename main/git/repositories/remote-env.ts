// What git needs in its environment to reach a repository: the GitHub token or the application's own ssh key, and
// nobody to ask.

import type { Env } from '../../core/platform'
import { GITHUB_HOST } from '../checkout-types'
import { getToken } from '../github/token-store'
import { withToken } from '../token-env'
import { hostOf } from './addresses'
import { getSsh, gitSshCommand } from './ssh-server'

export const gitToken = (): Promise<string | null> => getToken('github')

export async function remoteEnv(origin: string, env: Env): Promise<Env> {
  const quiet: Env = {
    ...env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: env.GIT_SSH_COMMAND || 'ssh -o BatchMode=yes',
  }
  const host = hostOf(origin)
  if (host === GITHUB_HOST && /^https?:/i.test(origin.trim())) {
    const token = await gitToken()
    return token ? withToken(quiet, `https://${GITHUB_HOST}/`, token) : quiet
  }
  const server = getSsh()
  return server && host === server.host ? { ...quiet, GIT_SSH_COMMAND: gitSshCommand(server) } : quiet
}
