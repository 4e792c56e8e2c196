// Answers the screens on which a project's repository is chosen. What it says itself of a failure is in Portuguese.

import { handle } from '../../core/bridge/handlers'
import { McpChannels } from '../../core/bridge/mcp'
import { fail, ok, type Result } from '../../core/result'
import { type GitHubMirror, github, githubRepo } from '../../git'
import type { ProviderId } from '../../git/github'
import {
  cancelConnect,
  codeHost,
  disconnect,
  finishConnect,
  listCodeHosts,
  messageOf,
  startConnect,
} from './connection'

/** `mirror` tells the workspace's record of the GitHub integration when somebody connects or disconnects GitHub here. */
export function registerMcpHandlers(mirror: GitHubMirror): void {
  // Takes no provider, so it goes to `orInternalError` directly instead of through `withCodeHost`.
  handle(McpChannels.listProviders, () => orInternalError(async () => ok(await listCodeHosts())))
  handle(McpChannels.startConnect, (_, provider) => withCodeHost(provider, id => startConnect(id, mirror)))
  handle(McpChannels.finishConnect, (_, provider) => withCodeHost(provider, id => finishConnect(id, mirror)))
  // Answers nothing, and an id that belongs to no host is ignored. The screen learns of the cancel
  // from the pending `finishConnect`, which then fails.
  handle(McpChannels.cancelConnect, (_, provider) => {
    const host = codeHost(provider)
    if (host) cancelConnect(host.id)
  })
  handle(McpChannels.disconnectProvider, (_, provider) =>
    withCodeHost(provider, async id => ok(await disconnect(id, mirror))),
  )

  handle(McpChannels.listRepositories, (_, provider) =>
    withCodeHost(provider, (id, label) =>
      listFromGitHub(id, label, `A listagem via ${label} ainda não é suportada.`, github.listRepositories),
    ),
  )
  handle(McpChannels.listBranches, (_, provider, repository) =>
    withCodeHost(provider, (id, label) => {
      // The argument comes from a screen and may be missing; null and undefined become an empty
      // text. A bad name only counts for GitHub: with GitLab, even "a/b" has to get the answer
      // that listing isn't supported.
      const name = githubRepo(String(repository ?? ''))
      if (id === 'github' && !name) {
        return fail('not_supported', `${repository ?? ''} não é um repositório do ${label}.`)
      }
      const unsupported = `A listagem de branches via ${label} ainda não é suportada.`
      // The fallback is never sent to GitHub. For GitHub the name has been checked above, and for
      // other hosts `listFromGitHub` returns before it calls this function.
      return listFromGitHub(id, label, unsupported, () => github.listBranches(name ?? ''))
    }),
  )
}

/**
 * Checks the host first and the token second, and calls `list` only when both are there. A failure
 * of `list` keeps its message, but its code becomes `provider_error`.
 */
async function listFromGitHub<T>(
  id: ProviderId,
  label: string,
  unsupported: string,
  list: () => Promise<Result<T>>,
): Promise<Result<T>> {
  if (id !== 'github') return fail('not_supported', unsupported)
  if (!(await github.hasToken(id))) return fail('not_connected', `${label} não está conectado.`)
  const listed = await list()
  return listed.ok ? listed : fail('provider_error', listed.error.message)
}

/**
 * Turns whatever the screen sent into an id from `PROVIDERS`. The functions in `connection.ts`
 * look the id up again without expecting a miss, so they must not get one that hasn't passed here.
 */
function withCodeHost<T>(
  provider: unknown,
  work: (id: ProviderId, label: string) => Result<T> | Promise<Result<T>>,
): Promise<Result<T>> {
  const host = codeHost(provider)
  return orInternalError(async () =>
    host ? work(host.id, host.label) : fail('not_supported', 'Este provedor não é suportado.'),
  )
}

async function orInternalError<T>(work: () => Promise<Result<T>>): Promise<Result<T>> {
  try {
    // The `await` is needed: without it a rejected promise would leave the `try` unhandled, and
    // the caller would get the rejection instead of `internal_error`.
    return await work()
  } catch (error) {
    return fail('internal_error', messageOf(error))
  }
}
