/** The repository providers and the defaults for new projects, and everything that the user can change about them. */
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

  const clearError = () => {
    setError(null)
    loaded.clearError()
  }

  /** Shows what an operation has changed, and reads the whole status again. */
  function applyChange(change: Partial<ReposStatus>) {
    if (loaded.data) loaded.set(last => ({ ...last!, ...change }))
    loaded.reload()
  }

  /** Answers whether the operation went well. `changeOf` takes the new part of the status out of its answer. */
  async function run<T>(
    operation: ReposOperation,
    request: () => Promise<Result<T>>,
    changeOf: (answer: T) => Partial<ReposStatus>,
  ): Promise<boolean> {
    setBusy(operation)
    clearError()
    const result = await ask(request, NO_ANSWER_FROM_APP)
    setBusy(null)
    if (result.ok) applyChange(changeOf(result.data))
    else setError(result.error.message)
    return result.ok
  }
  /** For operations that answer with the whole status. */
  const runForStatus = (operation: ReposOperation, request: () => Promise<Result<ReposStatus>>) =>
    run(operation, request, status => status)

  const github = useGithubConnection(runForStatus)
  const { repos, pickDirectory } = window.plovin!
  return {
    status: loaded.data,
    loading: loaded.loading,
    busy,
    error: error ?? loaded.error,
    reload: loaded.reload,
    clearError,
    ...github,
    setupSsh: (server: SshSetup) => runForStatus('ssh_setup', () => repos.sshSetup(server)),
    testSsh: () => runForStatus('ssh_test', repos.sshTest),
    removeSsh: () => runForStatus('ssh_remove', repos.sshRemove),
    saveDefaults: (defaults: RepositoryDefaults) =>
      run(
        'defaults',
        () => repos.saveDefaults(defaults),
        savedDefaults => ({ defaults: savedDefaults }),
      ),
    /** Answers why the chosen folder can't be used, or null. */
    async chooseCloneFolder(): Promise<string | null> {
      const path = await pickDirectory().catch(() => undefined)
      if (path === undefined) return NO_DIALOG
      // The user has closed the dialog without a choice.
      if (path === null) return null

      setBusy('clone_folder')
      const result = await ask(() => repos.setCloneRoot(path), NO_ANSWER_FROM_APP)
      setBusy(null)
      if (!result.ok) return result.error.message
      applyChange({ cloneFolder: result.data })
      return null
    },
  }
}

type RunForStatus = (
  operation: ReposOperation,
  request: () => Promise<Result<ReposStatus>>,
) => Promise<boolean>

/** Connects GitHub through the user's own OAuth app, which is asked for first if there is none yet. */
function useGithubConnection(run: RunForStatus) {
  const { repos } = window.plovin!
  const [device, setDevice] = useState<StartedConnection | null>(null)
  const { app, reload: reloadApp } = useGitHubApp()
  const [isAskingForApp, setIsAskingForApp] = useState(false)
  const wasCanceled = useRef(false)

  async function signIn(): Promise<Result<ReposStatus>> {
    wasCanceled.current = false
    const started = await repos.githubStartConnect()
    if (!started.ok) return started
    if (started.data.reused) return repos.status()

    // When the user has cancelled before this moment, there was nothing yet that could be ended.
    if (wasCanceled.current) await repos.githubCancelConnect()
    else setDevice(started.data)
    try {
      return await repos.githubFinishConnect()
    } finally {
      setDevice(null)
    }
  }

  /** Runs an operation that also changes GitHub's state under Integrations. */
  async function runAndNotify(operation: ReposOperation, request: () => Promise<Result<ReposStatus>>) {
    const isDone = await run(operation, request)
    if (isDone) notifyIntegrationsChanged()
    return isDone
  }
  const connect = () => runAndNotify('github_connect', signIn)

  return {
    /** The code that the user has to enter on GitHub, while the application waits for that. */
    device,
    /** The OAuth app whose form is open. Null while it is closed. */
    askedApp: isAskingForApp ? app : null,
    /** Opens the form for another OAuth app. Null if there is none to change, or if it can't be changed. */
    changeGithubApp: app?.clientId && !app.fixed ? () => setIsAskingForApp(true) : null,
    closeGithubApp: () => setIsAskingForApp(false),
    connectGithub() {
      if (app && !app.clientId) setIsAskingForApp(true)
      else void connect()
    },
    githubAppSaved() {
      setIsAskingForApp(false)
      reloadApp()
      void connect()
    },
    async cancelGithub() {
      wasCanceled.current = true
      await repos.githubCancelConnect().catch(() => {})
    },
    disconnectGithub: () => runAndNotify('github_disconnect', repos.githubDisconnect),
  }
}
