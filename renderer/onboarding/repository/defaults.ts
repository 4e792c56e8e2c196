/** Proposes where the repositories of new projects come from, as long as the user hasn't chosen it. */
import type { RepositoryDefaults } from '../../../main/git/checkout-types'
import type { ReposStatus } from '../../../main/git/repositories/records'

export function withProvider(
  draft: RepositoryDefaults,
  { github, ssh }: Pick<ReposStatus, 'github' | 'ssh'>,
): RepositoryDefaults {
  if (draft.provider) return draft
  if (github.valid && github.login) return { ...draft, provider: 'github', owner: github.login }
  if (ssh.configured) return { ...draft, ...ON_SSH }
  return draft
}

/** What choosing the user's own git server changes: it has no owners as GitHub has, and is reached by SSH alone. */
export const ON_SSH = { provider: 'ssh', owner: null, cloneProtocol: 'ssh' } as const
