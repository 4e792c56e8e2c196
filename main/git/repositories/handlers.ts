// Answers the screens for repositories: connecting GitHub and an ssh server, the defaults, and creating new repositories.

import type { GitHubStatus } from '../../../common/connections'
import { handle } from '../../core/bridge/handlers'
import { ReposChannels } from '../../core/bridge/repos'
import { fail, ok, type Result } from '../../core/result'
import { setRepositories } from '../checkout-types'
import { messageOf } from '../commands/git-error'
import * as connection from '../github/connection'
import { githubApp, setGithubClientId } from '../github/oauth-app'
import { githubRepo } from './addresses'
import { findCheckout } from './checkouts'
import { cloneAnew } from './clone-anew'
import { ensureCheckout, fittingCheckout } from './ensure-checkout'
import { checkNewName, makeRepository } from './new-repositories'
import type { ReposStatus } from './records'
import { gitToken, remoteEnv, remoteSettings } from './remote-env'
import { cloneFolder, getDefaults, saveDefaults, setCloneRoot } from './settings'
import { removeSsh, setUpSsh, sshStatus, testSsh } from './ssh-server'

/** Tells the workspace's record of the GitHub integration what has changed here. None of these functions may fail. */
export interface GitHubMirror {
  /**
   * A rejection from one of these would reach withErrorCode, and the screen would show a failure
   * although the connection itself has changed as asked.
   */
  catchUp(): Promise<void>
  mirrorConnected(status: GitHubStatus): Promise<void>
  mirrorDisconnected(): Promise<void>
}

/**
 * Screens can send anything: null and undefined become "", 12 becomes "12", and " acme " becomes
 * "acme".
 */
const textOf = (value: unknown) => String(value ?? '').trim()

export function registerReposHandlers(mirror: GitHubMirror): void {
  setRepositories({
    getDefaults: async () => getDefaults(),
    // With an address, the lookup may fetch from it and point the clone's origin there. Without
    // one, or with an empty one, it goes by the remembered folder and what is on disk.
    findCheckout: async (projectId, address) =>
      address ? fittingCheckout(projectId, address) : findCheckout(projectId),
    ensureCheckout,
    cloneAnew,
    gitToken,
    githubRepo,
    remoteEnv,
    remoteSettings,
  })

  handle(ReposChannels.status, () => withErrorCode('internal_error', status))
  handle(ReposChannels.githubApp, () => withErrorCode('internal_error', () => ok(githubApp())))
  handle(ReposChannels.setGithubClientId, (_, clientId) =>
    withErrorCode('validation_failed', () => setGithubClientId(textOf(clientId))),
  )
  handle(ReposChannels.githubStartConnect, () =>
    withErrorCode('connect_failed', async () => {
      const started = await connection.startConnect()
      // The stored token still works, so there is nothing to finish. But the workspace may not know of the connection.
      if (started.ok && started.data.reused) await mirror.catchUp()
      return started
    }),
  )
  handle(ReposChannels.githubFinishConnect, () =>
    withErrorCode('connect_failed', async () => {
      const connected = await connection.finishConnect()
      if (!connected.ok) return connected
      // Comes before status(), so the workspace has been told when the screen gets its answer. A
      // failed connection returns above and leaves the record alone.
      await mirror.mirrorConnected(connected.data)
      return status()
    }),
  )
  // Has no error code of its own: what cancelConnect returns or throws goes to `handle` as it is.
  handle(ReposChannels.githubCancelConnect, () => connection.cancelConnect())
  handle(ReposChannels.githubDisconnect, () =>
    withErrorCode('internal_error', async () => {
      // When this throws, the mirror isn't told, so the workspace keeps its record of a connection
      // that may still stand.
      await connection.disconnect()
      await mirror.mirrorDisconnected()
      return status()
    }),
  )

  handle(ReposChannels.sshSetup, (_, input) =>
    withErrorCode('validation_failed', async () => statusAfter(await setUpSsh(input ?? {}))),
  )
  handle(ReposChannels.sshTest, () => withErrorCode('test_failed', async () => statusAfter(await testSsh())))
  handle(ReposChannels.sshRemove, () =>
    withErrorCode('internal_error', () => {
      // status() must come after it, else the answer could still describe the removed server.
      removeSsh()
      return status()
    }),
  )

  handle(ReposChannels.saveDefaults, (_, defaults) =>
    withErrorCode('validation_failed', () => saveDefaults(defaults)),
  )
  handle(ReposChannels.setCloneRoot, (_, path) =>
    withErrorCode('validation_failed', () => setCloneRoot(path)),
  )

  handle(ReposChannels.checkName, (_, owner, name) =>
    withErrorCode('network_error', () => checkNewName(textOf(owner), textOf(name))),
  )
  handle(ReposChannels.createRepository, (_, input) => {
    // Without input each field is undefined, so the check below answers with a failure instead of
    // an exception here.
    const { owner, name, private: isPrivate, description } = input ?? {}
    // Only an explicit false asks for a public repository. A missing value, or "false" as text,
    // gives private: true.
    const repository = {
      owner: textOf(owner),
      name: textOf(name),
      private: isPrivate !== false,
      description: typeof description === 'string' ? description : undefined,
    }
    // Both texts are trimmed by now, so "  " counts as empty. This answer doesn't pass through
    // withErrorCode and so keeps validation_failed instead of create_failed.
    if (!repository.owner || !repository.name) {
      return fail('validation_failed', 'Choose the owner and the repository name.')
    }
    return withErrorCode('create_failed', () => makeRepository(repository))
  })
}

async function status(): Promise<Result<ReposStatus>> {
  // The three run at the same time, and one rejection rejects the whole status. The handlers call
  // it inside withErrorCode, which turns that into a failure with their code.
  const [github, ssh, folder] = await Promise.all([connection.status(), sshStatus(), cloneFolder()])
  return ok({
    github,
    ssh,
    defaults: getDefaults(),
    cloneFolder: folder,
    checkedAt: new Date().toISOString(),
  })
}

/** The new status after an operation that went well, else its failure. */
const statusAfter = async (result: Result<null>): Promise<Result<ReposStatus>> =>
  result.ok ? status() : result

/** Gives every failure of `work` the same code: the screens expect one for each kind of request. */
async function withErrorCode<T>(
  code: string,
  work: () => Result<T> | Promise<Result<T>>,
): Promise<Result<T>> {
  try {
    // The await matters: without it, a rejected promise would get past the catch. A failure that
    // is returned keeps its message but loses its own code.
    const result = await work()
    return result.ok ? result : fail(code, result.error.message)
  } catch (error) {
    return fail(code, messageOf(error))
  }
}
