/** The welcome's first step: where repositories come from, and where they lie on this computer. */
import { Laptop } from 'lucide-react'
import { useState } from 'react'
import type { RepositoryDefaults } from '../../../main/git/checkout-types'
import { Missing } from '../../settings/notices'
import { CloneFolderInput } from '../../settings/repositories/clone-folder'
import { FUTURE_PROVIDERS } from '../../settings/repositories/provider-words'
import { ConnectSoon } from '../../settings/repositories/row'
import { useRepos } from '../../settings/repositories/use-repos'
import { useKeepsSecrets } from '../../ui/data'
import { formatFreeSpace, OS } from '../../ui/format'
import { SegmentedControl } from '../../ui/kit'
import { ErrorBanner, hintCls, labelCls, Note, WizardFooter, WizardStep } from '../frame/parts'
import { ON_SSH, withProvider } from './defaults'
import { GithubRow } from './github-row'
import { ProviderRow } from './provider-row'
import styles from './repository.module.css'
import { SshRow } from './ssh-row'

interface StepRepositoryProps {
  /**
   * If null, the closing note leaves out its words about teammates.
   */
  workspaceName: string | null
  /** `isSetUp`: GitHub is connected, or a server has passed its test. */
  onNext: (isSetUp: boolean) => void
  /**
   * Bypasses `next`, so what was changed in this step isn't stored.
   */
  onSkip: () => void
}

/**
 * Three layers make up what is shown: the stored defaults, the user's changes over them, and a
 * proposed provider where both leave it open. The rows and the protocol control only add to
 * `changes`, and nothing is saved before “Continue”. The clone folder is the exception: it is
 * chosen through `repos` at once and isn't part of `changes`.
 */
export function StepRepository({ workspaceName, onNext, onSkip }: StepRepositoryProps) {
  const repos = useRepos()
  const keepsSecrets = useKeepsSecrets()
  const { status, busy, error } = repos
  /** What the user has changed here. It is stored with “Continue”. */
  const [changes, setChanges] = useState<Partial<RepositoryDefaults>>({})
  // Kept apart from the `error` of `repos`, so that it shows beside the folder and not in the
  // banner at the top.
  const [folderProblem, setFolderProblem] = useState<string | null>(null)
  // Merges into the earlier changes, so that picking a protocol doesn't undo a provider picked
  // before.
  const change = (more: Partial<RepositoryDefaults>) => setChanges(earlier => ({ ...earlier, ...more }))
  // Worked out on every render and not kept in state, so the proposal follows the status when an
  // account is connected or a server removed. If no provider is stored and the user has only
  // picked SSH, a valid account `ines-moreau` gives provider `github`, owner `ines-moreau` and
  // protocol `ssh`. Without a status it is null, which locks the protocol control.
  const defaults = status && withProvider({ ...status.defaults, ...changes }, status)

  async function next() {
    // A proposal counts as a change even if the user touched nothing, so going on accepts it.
    // Comparing as text depends on the order of the keys: the spreads start from the stored
    // defaults, and overwriting a key leaves it in its place.
    const isChanged = defaults && JSON.stringify(defaults) !== JSON.stringify(status.defaults)
    // If saving fails, the step stays open and `changes` is kept, so “Continue” can be tried
    // again.
    if (isChanged && !(await repos.saveDefaults(defaults))) return
    // Tells whether a provider works, not whether one is the default: a server that is proposed
    // but hasn't passed its test gives false. So does a status that couldn't be read, and the user
    // still gets on.
    onNext(Boolean(status?.github.valid || status?.ssh.lastTest?.ok))
  }

  // Without a status the provider list gives way to a loading or retry notice, while the footer
  // stays usable. HTTPS is locked while the server is the default, as it is reached by SSH alone.
  // Removing the server drops all changes, a protocol picked for GitHub included, and the proposal
  // starts again from the stored defaults.
  return (
    <WizardStep
      title="Set up your repository"
      subtitle={`Choose where the pipeline clones from and opens pull requests, and where working copies are kept on ${OS.thisDevice}.`}
      footer={
        <WizardFooter
          note="Everything here can be changed later in Settings."
          onSkip={onSkip}
          primary={{ label: 'Continue', onClick: next, busy: busy === 'defaults' }}
        />
      }
    >
      {error && <ErrorBanner onDismiss={repos.clearError}>{error}</ErrorBanner>}
      <section className={styles.field}>
        <h2 className={labelCls}>Repository provider</h2>
        {status ? (
          <ul aria-label="Repository provider" className={styles.providers}>
            <GithubRow
              status={status.github}
              repos={repos}
              isDefault={defaults?.provider === 'github'}
              onDefault={() => change({ provider: 'github', owner: status.github.login })}
            />
            {/* Of the providers that can’t be connected yet, the welcome only names those with a short text. */}
            {FUTURE_PROVIDERS.filter(({ short }) => short).map(({ name, icon, short }) => (
              <ProviderRow
                key={name}
                icon={icon}
                name={name}
                pill="soon"
                detail={short}
                action={<ConnectSoon />}
              />
            ))}
            <SshRow
              status={status.ssh}
              repos={repos}
              isDefault={defaults?.provider === 'ssh'}
              onDefault={() => change(ON_SSH)}
              // What was chosen here may have been this server.
              onRemoved={() => setChanges({})}
            />
          </ul>
        ) : (
          <Missing
            loading={repos.loading}
            words={{ loading: 'Checking your providers…', failed: 'Couldn’t check the providers.' }}
            onRetry={repos.reload}
          />
        )}
      </section>
      <div className={styles.device}>
        <section className={styles.field}>
          <div className={styles.labels}>
            <h2 className={labelCls}>Local clone folder</h2>
            <span className={hintCls}>{formatFreeSpace(status?.cloneFolder.freeBytes)}</span>
          </div>
          <CloneFolderInput
            folder={status?.cloneFolder}
            busy={busy === 'clone_folder'}
            disabled={!status || busy !== null}
            onChoose={async () => setFolderProblem(await repos.chooseCloneFolder())}
          />
          {folderProblem && (
            <p role="alert" className={styles.problem}>
              {folderProblem}
            </p>
          )}
        </section>
        <section className={styles.field}>
          <h2 className={labelCls}>Clone protocol</h2>
          <SegmentedControl
            label="Clone protocol"
            value={defaults?.cloneProtocol ?? 'https'}
            options={[
              { value: 'https', label: 'HTTPS', disabled: !defaults || defaults.provider === 'ssh' },
              { value: 'ssh', label: 'SSH', disabled: !defaults },
            ]}
            onChange={cloneProtocol => change({ cloneProtocol })}
          />
        </section>
      </div>
      <Note icon={Laptop}>
        The folder and protocol apply to this device only, and provider sign-ins{' '}
        {keepsSecrets ? `stay encrypted ${OS.inKeychain}` : 'hold until you quit'}
        {workspaceName && ` — teammates in ${workspaceName} connect their own`}.
      </Note>
    </WizardStep>
  )
}
