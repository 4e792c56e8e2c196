/** The repository providers that the pipeline works with, and the defaults for new projects. */
import { useState } from 'react'
import { OS } from '../../ui/format'
import { SettingsSection } from '../../ui/kit'
import { Missing, Notice } from '../notices'
import { SettingsActions, SettingsPage } from '../page'
import { AddProvider } from './add-provider'
import { CloneFolderField } from './clone-folder'
import { DefaultsForm } from './defaults-form'
import { GithubRow } from './github-row'
import { FUTURE_PROVIDERS } from './provider-words'
import styles from './repositories.module.css'
import { ConnectSoon, Row } from './row'
import { SshRow } from './ssh-row'
import { useRepos } from './use-repos'

/**
 * Builds the settings page around one `useRepos` result, which the header menu, the provider rows
 * and both forms below share. A child starts an operation on `repos`; the hook then replaces the
 * status or sets the error, and the new render hands both down again. Until there is a status, the
 * provider list gives way to a loading or failure text with a retry, and the other two sections
 * show only their headings. Whether the SSH form is open is kept here too, because the header menu
 * and the SSH row both open it.
 */
export function RepositoryProvidersScreen() {
  // Each call of the hook keeps its own `busy` and `error`, so children get this result as a prop:
  // a row that called the hook itself wouldn't see an operation started elsewhere.
  const repos = useRepos()
  // A failed operation sets only `error`, so the notice appears above a list that stays as it was.
  const { status, loading, error, clearError } = repos
  // The SSH row ignores this flag while a server is configured.
  const [isSshFormOpen, setIsSshFormOpen] = useState(false)
  return (
    <SettingsPage
      title="Repository providers"
      subtitle="Where the pipeline clones from and opens pull requests. Each person connects their own account, once on each computer."
    >
      <SettingsActions>
        <AddProvider status={status} repos={repos} onSsh={() => setIsSshFormOpen(true)} />
      </SettingsActions>
      <Notice tone="danger" text={error} onDismiss={clearError} />
      <div>
        <SettingsSection
          title="Providers"
          description="A connected account serves all your projects. Disconnecting a provider pauses pipelines that depend on it."
        >
          {status ? (
            <ul aria-label="Providers" className={styles.list}>
              <GithubRow status={status.github} repos={repos} />
              {FUTURE_PROVIDERS.map(provider => (
                <Row key={provider.name} {...provider} pill="soon" actions={<ConnectSoon />} />
              ))}
              <SshRow status={status.ssh} repos={repos} open={isSshFormOpen} onOpen={setIsSshFormOpen} />
            </ul>
          ) : (
            <Missing
              loading={loading}
              words={{ loading: 'Checking your providers…', failed: 'Couldn’t check the providers.' }}
              onRetry={repos.reload}
            />
          )}
        </SettingsSection>
        <SettingsSection
          title="Defaults for new projects"
          description="Applied when a project is created or imported. Each project can override these later."
        >
          {status && <DefaultsForm status={status} repos={repos} />}
        </SettingsSection>
        <SettingsSection
          title={OS.ThisDevice}
          description={`Where working copies of projects live on ${OS.thisDevice}. Each teammate picks their own on theirs.`}
        >
          {status && <CloneFolderField status={status} repos={repos} />}
        </SettingsSection>
      </div>
    </SettingsPage>
  )
}
