/** The repositories that a connected provider shows us, to search and choose one from. */
import { Lock } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useMemo, useState } from 'react'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import { useApi } from '../../ui/data'
import { counted, relativeTime } from '../../ui/format'
import { Badge, Field, Icon, Loading, SearchInput } from '../../ui/kit'
import styles from './import.module.css'
import { NotListed } from './not-listed'
import { matchesQuery, sameRepository } from './repository-names'
import type { Provider } from './sources'

/** The most rows that a list shows at once; searching finds the rest. */
export const MAX_ROWS = 100

export interface RepositoryPickerProps {
  provider: Provider
  selected: GitHubRepository | null
  onSelect: (repository: GitHubRepository) => void
  /** Repositories that the workspace's projects use. */
  used: readonly string[]
  /** Used ones are there to be seen, and can't be picked. */
  onlyNew?: boolean
  /** Where the repositories are, when nothing around the list says so. */
  from?: string
  disabled: boolean
}

export function RepositoryPicker({
  provider,
  selected,
  onSelect,
  used,
  onlyNew = false,
  from,
  disabled,
}: RepositoryPickerProps) {
  const { data, loading, error, reload } = useApi(
    'mcp.listRepositories',
    () => window.plovin!.mcp.listRepositories(provider),
    [provider],
  )
  const [query, setQuery] = useState('')
  const searched = useDeferredValue(query.trim())
  const matches = useMemo(
    () => (data ?? []).filter(repository => matchesQuery(repository, searched)),
    [data, searched],
  )
  const shown = matches.slice(0, MAX_ROWS)
  const isUsed = ({ name }: GitHubRepository) => used.some(other => sameRepository(other, name))
  /** Tab reaches one of the rows; the arrows reach the others. */
  const tabStop =
    shown.find(({ id }) => id === selected?.id) ?? shown.find(repository => !onlyNew || !isUsed(repository))
  return (
    <Field
      label="Repository"
      hint={
        loading
          ? 'Loading…'
          : data && `${counted(data.length, 'repository', 'repositories')}${from ? ` from ${from}` : ''}`
      }
    >
      <SearchInput
        ref={goOnHere}
        label="Search repositories"
        value={query}
        disabled={disabled}
        count={searched && !loading ? counted(matches.length, 'match', 'matches') : undefined}
        onQuery={setQuery}
      />
      {loading ? (
        <Loading className={styles.quiet}>Loading repositories…</Loading>
      ) : error && !data ? (
        <NotListed error={error} onRetry={reload} />
      ) : shown.length ? (
        <ul aria-label="Repositories" className={styles.repositories} onKeyDown={walkRows}>
          {shown.map(repository => (
            <li key={repository.id}>
              <RepoRow
                repository={repository}
                selected={repository.id === selected?.id}
                used={isUsed(repository)}
                onlyNew={onlyNew}
                tabStop={repository === tabStop}
                disabled={disabled}
                onSelect={() => onSelect(repository)}
              />
            </li>
          ))}
          {matches.length > shown.length && (
            <li className={styles.rest}>
              Showing {shown.length} of {matches.length} — refine the search to find the rest.
            </li>
          )}
        </ul>
      ) : (
        <p className={styles.quiet}>
          {searched ? `No repositories match “${searched}”.` : 'No repositories found.'}
        </p>
      )}
    </Field>
  )
}

/** When the provider has just been connected, the focus was on what is gone now. */
function goOnHere(field: HTMLInputElement | null) {
  if (document.activeElement === document.body) field?.focus()
}

const STEP: Partial<Record<string, 'nextElementSibling' | 'previousElementSibling'>> = {
  ArrowDown: 'nextElementSibling',
  ArrowUp: 'previousElementSibling',
}

function walkRows(event: KeyboardEvent<HTMLElement>) {
  const step = STEP[event.key]
  if (!step) return
  event.preventDefault()
  let row = document.activeElement?.closest('li')?.[step]
  while (row?.querySelector(':disabled')) row = row[step]
  row?.querySelector('button')?.focus()
}

interface RepoRowProps {
  repository: GitHubRepository
  selected: boolean
  used: boolean
  onlyNew: boolean
  tabStop: boolean
  disabled: boolean
  onSelect: () => void
}

function RepoRow({ repository, selected, used, onlyNew, tabStop, disabled, onSelect }: RepoRowProps) {
  const { name, description, language, lastPushedAt } = repository
  const isTaken = used && onlyNew
  const pushed = lastPushedAt && relativeTime(lastPushedAt)
  return (
    <button
      type="button"
      aria-pressed={selected}
      tabIndex={tabStop ? 0 : -1}
      disabled={disabled || isTaken}
      className={styles.repository}
      onClick={onSelect}
    >
      <span className={styles.radio} />
      <span className={styles.repositoryText}>
        <span className={styles.repositoryLine}>
          <span title={name} className={styles.repositoryName}>
            {name}
          </span>
          {repository.private && (
            <span role="img" aria-label="Private" title="Private" className={styles.private}>
              <Icon icon={Lock} size={12} />
            </span>
          )}
          {used && !onlyNew && <Badge variant="imported" />}
        </span>
        {description && (
          <span title={description} className={styles.repositoryDescription}>
            {description}
          </span>
        )}
      </span>
      <span className={styles.repositoryFacts}>
        {isTaken
          ? 'Already a project'
          : [language, pushed && (onlyNew ? `updated ${pushed}` : pushed)].filter(Boolean).join(' · ')}
      </span>
    </button>
  )
}
