/** Where a new project's repository will be, or why there can't be one yet. */
import { Check } from 'lucide-react'
import { useNavigate } from 'react-router'
import { toolIconComponent } from '../../integrations/catalog'
import { Button, cx, Field, Icon, InlineAlert, Input, Loading, Select, Switch } from '../../ui/kit'
import styles from './new-project.module.css'
import type { NewRepository } from './new-repository'
import { Section } from './section'

/**
 * Made once for the module. A component type created during a render would be a new one each time,
 * and React would mount the icon afresh.
 */
const GitHubMark = toolIconComponent('github')

interface RepositoryFieldProps {
  /**
   * The whole result of useNewRepository. The field keeps no state of its own: edits go back
   * through setOwner, setName and setPrivate. The first two also clear a refusal from GitHub,
   * while switching the privacy leaves it standing.
   */
  repository: NewRepository
  disabled: boolean
  /** Closes the dialog, since the user goes to another screen. */
  onLeave: () => void
}

export function RepositoryField({ repository, disabled, onLeave }: RepositoryFieldProps) {
  const { status, loading, fullName, isPrivate } = repository
  // Loading is tested first, so the user isn't asked to connect GitHub while its status is still
  // being checked. If there is no status after loading, needsReconnect is undefined and the text
  // asks for a first connection.
  if (loading || !status?.github.valid) {
    return (
      <Section label="Repository">
        {loading ? (
          <Loading>Checking your repository providers…</Loading>
        ) : (
          <ConnectFirst needsReconnect={status?.github.connected} onLeave={onLeave} />
        )}
      </Section>
    )
  }
  // The note is put together even while fullName is empty, because the field below shows it only
  // with a full name and without an error. For owner "acme" and name "field-ops" it reads "Plovin
  // creates acme/field-ops on GitHub (private) with an initial commit."
  return (
    <NewRepositoryField
      repository={repository}
      disabled={disabled}
      note={`Plovin creates ${fullName} on GitHub (${isPrivate ? 'private' : 'public'}) with an initial commit.`}
    />
  )
}

/**
 * Has no onLeave, since the field itself links to no other screen.
 */
interface NewRepositoryFieldProps extends Pick<RepositoryFieldProps, 'repository' | 'disabled'> {
  /** Says what will be created. Shown once the repository has a name that will do. */
  note?: string
}

/** The field itself. It needs a connection to GitHub. */
export function NewRepositoryField({ repository, disabled, note }: NewRepositoryFieldProps) {
  // While GitHub hasn't answered about a name, available is false and error is null, so neither
  // the tick nor a message is shown. The name isn't always what was typed: "field ops" comes back
  // as "field-ops". Once the user empties the input it stays empty, because only a null typed name
  // follows the project's.
  const { owners, owner, name, fullName, isPrivate, available, error } = repository
  return (
    <Field
      label="Repository"
      error={error}
      hint={
        <span className={styles.private}>
          Private
          <Switch
            label="Private repository"
            checked={isPrivate}
            disabled={disabled}
            onChange={repository.setPrivate}
          />
        </span>
      }
    >
      <div className={cx(styles.repository, error && styles.invalid)}>
        <Icon icon={GitHubMark} className={styles.mark} />
        <Select
          id="new-repository-owner"
          aria-label="Owner"
          value={owner}
          disabled={disabled}
          className={styles.owner}
          onChange={event => repository.setOwner(event.target.value)}
        >
          {owners.map(login => (
            <option key={login}>{login}</option>
          ))}
        </Select>
        <span aria-hidden className={styles.slash}>
          /
        </span>
        <Input
          mono
          spellCheck={false}
          placeholder="field-ops"
          value={name}
          disabled={disabled}
          className={styles.repositoryName}
          trailing={
            available && (
              <span role="img" aria-label="Available" className={styles.available}>
                <Icon icon={Check} />
              </span>
            )
          }
          onChange={event => repository.setName(event.target.value)}
        />
      </div>
      {note && fullName && !error && <p className={styles.hint}>{note}</p>}
    </Field>
  )
}

/**
 * A connection that exists but is no longer valid asks for reconnecting. False and undefined both
 * ask for a first connection.
 */
function ConnectFirst({ needsReconnect, onLeave }: { needsReconnect?: boolean; onLeave: () => void }) {
  const navigate = useNavigate()
  return (
    <InlineAlert
      tone="warning"
      actions={
        <Button
          variant="link"
          onClick={() => {
            // Closes the dialog before the route changes, so that it doesn't stay open over the
            // settings. The navigation isn't awaited, as nothing here depends on its end.
            onLeave()
            void navigate('/settings/repositories')
          }}
        >
          Open Repository providers
        </Button>
      }
    >
      {needsReconnect ? 'GitHub needs to be connected again' : 'Connect GitHub'} so Plovin can create the
      repository.
    </InlineAlert>
  )
}
