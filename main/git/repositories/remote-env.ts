// Gives git what it needs to reach a repository without asking anybody: the GitHub token, a login that came with the
// address, or the application's own ssh key.

import type { Env } from '../../core/platform'
import { withoutQuestions } from '../checkout/open'
import { GITHUB_HOST } from '../checkout-types'
import { getToken } from '../github/token-store'
import { loginSettings } from '../token-env'
import { hostOf } from './addresses'
import { keptLoginSettings } from './logins'
import { getSsh, gitSshCommand } from './ssh-server'

export const gitToken = (): Promise<string | null> => getToken('github')

/** The environment with the ssh command for this address. It has no secrets. */
export async function remoteEnv(origin: string, env: Env): Promise<Env> {
  const server = getSsh()
  const ownCommand = server && hostOf(origin) === server.host && gitSshCommand(server)
  return {
    ...env,
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSH_COMMAND: ownCommand || env.GIT_SSH_COMMAND || withoutQuestions('ssh'),
  }
}

/** Git's settings with the login for this address. Empty: it needs none, or none is known. */
export async function remoteSettings(origin: string): Promise<Record<string, string>> {
  if (!/^https?:/i.test(origin.trim())) return {}
  if (hostOf(origin) !== GITHUB_HOST) return keptLoginSettings(origin)
  const token = await gitToken()
  return token ? loginSettings(`https://${GITHUB_HOST}/`, `x-access-token:${token}`) : {}
}
