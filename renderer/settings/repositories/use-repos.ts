/** The places that repositories come from, and everything that can be changed about them. */
import { useRef, useState } from 'react'
import type { Result } from '../../../main/core/result'
import type { RepositoryDefaults } from '../../../main/git/checkout-types'
import type { StartedConnection } from '../../../main/git/github/connection'
import type { ReposStatus, SshSetup } from '../../../main/git/repositories/records'
import { notifyIntegrationsChanged } from '../../integrations/catalog'
import { useGitHubApp } from '../../projects/import/github-app'
import { ask, NO_ANSWER_FROM_APP, useApi } from '../../ui/data'
import { OS } from '../../ui/format'

const REPOS_KEY = 'repos.status'

type ReposOperation =
  | 'github_connect'
  | 'github_disconnect'
  | 'ssh_setup'
  | 'ssh_test'
  | 'ssh_remove'
  | 'defaults'
  | 'clone_folder'

export type Repos = ReturnType<typeof useRepos>

const NO_DIALOG =
  OS.family === 'linux'
    ? 'No file dialog could be opened. Install zenity or kdialog.'
    : 'The file dialog couldn’t be opened.'

export function useRepos() {
  const loaded = useApi(REPOS_KEY, () => window.plovin!.repos.status(), [], {
    failure: 'Couldn’t load the repository providers.',
  })
  const [busy, setBusy] = useState<ReposOperation | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [device, setDevice] = useState<StartedConnection | null>(null)
  const { app, reload: reloadApp } = useGitHubApp()
  const [askingApp, setAskingApp] = useState(false)
  const canceled = useRef(false)

  const clearError = () => {
    setError(null)
    loaded.clearError()
  }

  function apply(changed: Partial<ReposStatus>) {
    if (loaded.data) loaded.set(last => ({ ...last!, ...changed }))
    loaded.reload()
  }

  async function run<T>(
    operation: ReposOperation,
    request: () => Promise<Result<T>>,
    changed: (answer: T) => Partial<ReposStatus>,
  ): Promise<boolean> {
    setBusy(operation)
    clearError()
    const result = await ask(request, NO_ANSWER_FROM_APP)
    setBusy(null)
    if (result.ok) apply(changed(result.data))
    else setError(result.error.message)
    return result.ok
  }
  const whole = (answer: ReposStatus) => answer
  /** GitHub is one of the workspace’s tools too. */
  const told = (changed: boolean) => {
    if (changed) notifyIntegrationsChanged()
    return changed
  }
  const { repos, pickDirectory } = window.plovin!

  async function signIn(): Promise<Result<ReposStatus>> {
    canceled.current = false
    const started = await repos.githubStartConnect()
    if (!started.ok) return started
    if (started.data.reused) return repos.status()
    // A cancel before this found nothing that it could end.
    if (canceled.current) await repos.githubCancelConnect()
    else setDevice(started.data)
    try {
      return await repos.githubFinishConnect()
    } finally {
      setDevice(null)
    }
  }

  const connect = () => run('github_connect', signIn, whole).then(told)

  return {
    status: loaded.data,
    loading: loaded.loading,
    busy,
    error: error ?? loaded.error,
    /** What to type on GitHub, while that is waited for. */
    device,
    reload: loaded.reload,
    clearError,
    /** The OAuth app, while the user is asked for it. */
    askedApp: askingApp ? app : null,
    /** One that was typed can be typed anew, until it has served. */
    changeGithubApp: app?.clientId && !app.fixed ? () => setAskingApp(true) : null,
    closeGithubApp: () => setAskingApp(false),
    connectGithub() {
      if (app && !app.clientId) return setAskingApp(true)
      return void connect()
    },
    githubAppSaved() {
      setAskingApp(false)
      reloadApp()
      void connect()
    },
    async cancelGithub() {
      canceled.current = true
      await repos.githubCancelConnect().catch(() => {})
    },
    disconnectGithub: () => run('github_disconnect', repos.githubDisconnect, whole).then(told),
    setupSsh: (server: SshSetup) => run('ssh_setup', () => repos.sshSetup(server), whole),
    testSsh: () => run('ssh_test', repos.sshTest, whole),
    removeSsh: () => run('ssh_remove', repos.sshRemove, whole),
    saveDefaults: (defaults: RepositoryDefaults) =>
      run(
        'defaults',
        () => repos.saveDefaults(defaults),
        saved => ({ defaults: saved }),
      ),
    /** Null, or why the chosen folder can't be used. */
    async chooseCloneFolder(): Promise<string | null> {
      const path = await pickDirectory().catch(() => undefined)
      if (path === undefined) return NO_DIALOG
      if (path === null) return null
      setBusy('clone_folder')
      const result = await ask(() => repos.setCloneRoot(path), NO_ANSWER_FROM_APP)
      setBusy(null)
      if (!result.ok) return result.error.message
      apply({ cloneFolder: result.data })
      return null
    },
  }
}
