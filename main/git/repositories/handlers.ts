// Answers the screens that connect GitHub, keep the ssh server and the defaults for repositories, and create new ones.

import type { GitHubStatus } from '../../../common/connections'
import { handle } from '../../core/bridge/handlers'
import { ReposChannels } from '../../core/bridge/repos'
import { fail, ok, type Result } from '../../core/result'
import { setRepositories } from '../checkout-types'
import { messageOf } from '../commands/git-error'
import * as connection from '../github/connection'
import { githubApp, setGithubClientId } from '../github/oauth-app'
import { githubRepo } from './addresses'
import { findCheckout, markEarlierClones } from './checkouts'
import { cloneAnew } from './clone-anew'
import { ensureCheckout, fittingCheckout } from './ensure-checkout'
import { checkNewName, makeRepository } from './new-repositories'
import type { ReposStatus } from './records'
import { gitToken, remoteEnv, remoteSettings } from './remote-env'
import { cloneFolder, getDefaults, saveDefaults, setCloneRoot } from './settings'
import { removeSsh, setUpSsh, sshStatus, testSsh } from './ssh-server'

/** Keeps the workspace's record of the GitHub integration in step. None of them may fail. */
export interface GitHubMirror {
  catchUp(): Promise<void>
  mirrorConnected(status: GitHubStatus): Promise<void>
  mirrorDisconnected(): Promise<void>
}

const textOf = (value: unknown) => String(value ?? '').trim()

export function registerReposHandlers(mirror: GitHubMirror): void {
  markEarlierClones()
  setRepositories({
    getDefaults: async () => getDefaults(),
    findCheckout: async (projectId, address) =>
      address ? fittingCheckout(projectId, address) : findCheckout(projectId),
    ensureCheckout,
    cloneAnew,
    gitToken,
    githubRepo,
    remoteEnv,
    remoteSettings,
  })

  handle(ReposChannels.status, () => answer('internal_error', status))
  handle(ReposChannels.githubApp, () => answer('internal_error', () => ok(githubApp())))
  handle(ReposChannels.setGithubClientId, (_, clientId) =>
    answer('validation_failed', () => setGithubClientId(textOf(clientId))),
  )
  handle(ReposChannels.githubStartConnect, () =>
    answer('connect_failed', async () => {
      const started = await connection.startConnect()
      if (started.ok && started.data.reused) await mirror.catchUp()
      return started
    }),
  )
  handle(ReposChannels.githubFinishConnect, () =>
    answer('connect_failed', async () => {
      const connected = await connection.finishConnect()
      if (!connected.ok) return connected
      await mirror.mirrorConnected(connected.data)
      return status()
    }),
  )
  handle(ReposChannels.githubCancelConnect, () => connection.cancelConnect())
  handle(ReposChannels.githubDisconnect, () =>
    answer('internal_error', async () => {
      await connection.disconnect()
      await mirror.mirrorDisconnected()
      return status()
    }),
  )

  handle(ReposChannels.sshSetup, (_, input) =>
    answer('validation_failed', async () => andStatus(await setUpSsh(input ?? {}))),
  )
  handle(ReposChannels.sshTest, () => answer('test_failed', async () => andStatus(await testSsh())))
  handle(ReposChannels.sshRemove, () =>
    answer('internal_error', () => {
      removeSsh()
      return status()
    }),
  )

  handle(ReposChannels.saveDefaults, (_, defaults) =>
    answer('validation_failed', () => saveDefaults(defaults)),
  )
  handle(ReposChannels.setCloneRoot, (_, path) => answer('validation_failed', () => setCloneRoot(path)))

  handle(ReposChannels.checkName, (_, owner, name) =>
    answer('network_error', () => checkNewName(textOf(owner), textOf(name))),
  )
  handle(ReposChannels.createRepository, (_, input) => {
    const { owner, name, private: hidden, description } = input ?? {}
    const repository = {
      owner: textOf(owner),
      name: textOf(name),
      private: hidden !== false,
      description: typeof description === 'string' ? description : undefined,
    }
    if (!repository.owner || !repository.name) {
      return fail('validation_failed', 'Choose the owner and the repository name.')
    }
    return answer('create_failed', () => makeRepository(repository))
  })
}

async function status(): Promise<Result<ReposStatus>> {
  const [github, ssh, folder] = await Promise.all([connection.status(), sshStatus(), cloneFolder()])
  return ok({
    github,
    ssh,
    defaults: getDefaults(),
    cloneFolder: folder,
    checkedAt: new Date().toISOString(),
  })
}

const andStatus = async (done: Result<null>): Promise<Result<ReposStatus>> => (done.ok ? status() : done)

/** The screens know one code for whatever goes wrong with a request. */
async function answer<T>(code: string, work: () => Result<T> | Promise<Result<T>>): Promise<Result<T>> {
  try {
    const result = await work()
    return result.ok ? result : fail(code, result.error.message)
  } catch (error) {
    return fail(code, messageOf(error))
  }
}
