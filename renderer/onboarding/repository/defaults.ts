/** Which provider new projects use as long as nobody has chosen one. */
import type { RepositoryDefaults } from '../../../main/git/checkout-types'
import type { ReposStatus } from '../../../main/git/repositories/records'

export function withProvider(
  draft: RepositoryDefaults,
  { github, ssh }: Pick<ReposStatus, 'github' | 'ssh'>,
): RepositoryDefaults {
  if (draft.provider) return draft
  if (github.valid && github.login) return { ...draft, provider: 'github', owner: github.login }
  return ssh.configured ? { ...draft, ...ON_SSH } : draft
}

export const ON_SSH = { provider: 'ssh', owner: null, cloneProtocol: 'ssh' } as const
