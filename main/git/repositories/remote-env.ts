// What git needs to reach a repository: the GitHub token, a login that came with the address or the application's own ssh
// key, and nobody to ask.

import type { Env } from '../../core/platform'
import { withoutQuestions } from '../checkout/open'
import { GITHUB_HOST } from '../checkout-types'
import { getToken } from '../github/token-store'
import { loginSettings } from '../token-env'
import { hostOf } from './addresses'
import { keptLoginSettings } from './logins'
import { getSsh, gitSshCommand } from './ssh-server'

export const gitToken = (): Promise<string | null> => getToken('github')

export async function remoteEnv(origin: string, env: Env): Promise<Env> {
  const server = getSsh()
  const own = server && hostOf(origin) === server.host && gitSshCommand(server)
  return {
    ...env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: own || env.GIT_SSH_COMMAND || withoutQuestions('ssh'),
  }
}

export async function remoteSettings(origin: string): Promise<Record<string, string>> {
  if (!/^https?:/i.test(origin.trim())) return {}
  if (hostOf(origin) !== GITHUB_HOST) return keptLoginSettings(origin)
  const token = await gitToken()
  return token ? loginSettings(`https://${GITHUB_HOST}/`, `x-access-token:${token}`) : {}
}
