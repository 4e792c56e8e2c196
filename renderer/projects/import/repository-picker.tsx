/** The repositories that a connected provider shows us, to search and choose one from. */
import { Lock } from 'lucide-react'
import { type KeyboardEvent, useDeferredValue, useMemo, useState } from 'react'
import type { GitHubRepository } from '../../../main/git/github/repositories'
import { useApi } from '../../ui/data'
import { counted, relativeTime } from '../../ui/format'
import { Badge, Field, Icon, Loading, SearchInput } from '../../ui/kit'
import styles from './import.module.css'
import { NotListed } from './not-listed'
import { isSameRepository, matchesQuery } from './repository-names'
import type { Provider } from './sources'

/** The most rows that a list shows at once; searching finds the rest. */
export const MAX_ROWS = 100

export interface RepositoryPickerProps {
  provider: Provider
  selected: GitHubRepository | null
  onSelect: (repository: GitHubRepository) => void
  /** Repositories that the workspace's projects use. */
  usedRepositories: readonly string[]
  /** Whether repositories that are used already can only be seen, and not picked. */
  onlyNew?: boolean
  /** The provider's name, when nothing around the list says it. */
  from?: string
  /**
   * Disables the search as well as the rows.
   */
  disabled: boolean
}

export function RepositoryPicker({
  provider,
  selected,
  onSelect,
  usedRepositories,
  onlyNew = false,
  from,
  disabled,
}: RepositoryPickerProps) {
  // The provider is a dependency, so another one gets its own list. The whole list is loaded once,
  // and searching happens here without asking again.
  const { data, loading, error, reload } = useApi(
    'mcp.listRepositories',
    () => window.plovin!.mcp.listRepositories(provider),
    [provider],
  )
  const [query, setQuery] = useState('')
  // Deferred so that typing stays fluent while a long list is filtered. The matches, their count
  // and the message for an empty result use this value and not `query`, so they agree with each
  // other even when they lag behind the field. Spaces alone count as no search.
  const searchedText = useDeferredValue(query.trim())
  // An empty search keeps every repository, because the only "word" is then the empty string,
  // which any text includes.
  const matches = useMemo(
    () => (data ?? []).filter(repository => matchesQuery(repository, searchedText)),
    [data, searchedText],
  )

  // Counts all loaded repositories, whatever the search. It is empty until there is data, and so
  // is the hint.
  const count = data && counted(data.length, 'repository', 'repositories')
  const countHint = count && from ? `${count} from ${from}` : count
  return (
    <Field label="Repository" hint={loading ? 'Loading…' : countHint}>
      <SearchInput
        ref={focusIfNothingHas}
        label="Search repositories"
        value={query}
        disabled={disabled}
        count={searchedText && !loading ? counted(matches.length, 'match', 'matches') : undefined}
        onQuery={setQuery}
      />
      {loading && <Loading className={styles.quiet}>Loading repositories…</Loading>}
      {!loading && error && !data && <NotListed error={error} onRetry={reload} />}
      {!loading && (data || !error) && (
        <RepositoryList
          matches={matches}
          searchedText={searchedText}
          selected={selected}
          onSelect={onSelect}
          usedRepositories={usedRepositories}
          onlyNew={onlyNew}
          disabled={disabled}
        />
      )}
    </Field>
  )
}

interface RepositoryListProps extends Omit<RepositoryPickerProps, 'provider' | 'from'> {
  matches: readonly GitHubRepository[]
  searchedText: string
}

function RepositoryList({
  matches,
  searchedText,
  selected,
  onSelect,
  usedRepositories,
  onlyNew = false,
  disabled,
}: RepositoryListProps) {
  // Tells a search without a match from a provider that has no repositories to show.
  if (!matches.length) {
    return (
      <p className={styles.quiet}>
        {searchedText ? `No repositories match “${searchedText}”.` : 'No repositories found.'}
      </p>
    )
  }

  // Limits the rows, not the search. With 250 matches, 100 are rendered and a last item says
  // "Showing 100 of 250".
  const rows = matches.slice(0, MAX_ROWS)
  // Compared by name and not by id, because names are all that is known of the repositories in
  // use. Upper and lower case don't matter.
  const isUsed = ({ name }: GitHubRepository) => usedRepositories.some(other => isSameRepository(other, name))
  // The Tab key reaches one row. From there, the arrow keys reach the others.
  const tabStop =
    rows.find(({ id }) => id === selected?.id) ?? rows.find(repository => !onlyNew || !isUsed(repository))
  // Key presses bubble up from the rows' buttons, so one handler on the list serves them all.
  return (
    <ul aria-label="Repositories" className={styles.repositories} onKeyDown={walkRows}>
      {rows.map(repository => (
        <li key={repository.id}>
          <RepoRow
            repository={repository}
            selected={repository.id === selected?.id}
            isUsed={isUsed(repository)}
            onlyNew={onlyNew}
            isTabStop={repository === tabStop}
            disabled={disabled}
            onSelect={() => onSelect(repository)}
          />
        </li>
      ))}
      {matches.length > rows.length && (
        <li className={styles.rest}>
          Showing {rows.length} of {matches.length} — refine the search to find the rest.
        </li>
      )}
    </ul>
  )
}

/** Connecting the provider has taken away the button that had the focus. The search goes on with it. */
function focusIfNothingHas(field: HTMLInputElement | null) {
  // Focus that is anywhere else is left alone, so the user isn't pulled out of another field.
  // React also calls a ref with null when the field goes away, hence the optional call.
  if (document.activeElement === document.body) field?.focus()
}

const STEP: Partial<Record<string, 'nextElementSibling' | 'previousElementSibling'>> = {
  ArrowDown: 'nextElementSibling',
  ArrowUp: 'previousElementSibling',
}

/** Moves the focus to the next or previous row that isn't disabled. */
function walkRows(event: KeyboardEvent<HTMLElement>) {
  const step = STEP[event.key]
  // Other keys keep their usual effect, such as Enter and Space, which press the focused row.
  if (!step) return
  // The arrow keys would otherwise scroll the list as well.
  event.preventDefault()
  // Goes from the focused button to its list item, and from there to the neighbor. Nothing is
  // selected by this; only the focus moves.
  let row = document.activeElement?.closest('li')?.[step]
  // Skips rows whose button is disabled. At either end `row` becomes null and the focus stays
  // where it is. The closing "Showing…" item has no button, so it stops the loop without taking
  // the focus.
  while (row?.querySelector(':disabled')) row = row[step]
  row?.querySelector('button')?.focus()
}

interface RepoRowProps {
  repository: GitHubRepository
  selected: boolean
  isUsed: boolean
  onlyNew: boolean
  /**
   * True for the selected row if it is among those shown, otherwise for the first one that can be
   * picked. When each shown row is already used and `onlyNew` is set, no row has it.
   */
  isTabStop: boolean
  disabled: boolean
  onSelect: () => void
}

function RepoRow({ repository, selected, isUsed, onlyNew, isTabStop, disabled, onSelect }: RepoRowProps) {
  const { name, description, language, lastPushedAt } = repository
  // A used repository is blocked only with `onlyNew`. Otherwise it gets a badge and can be picked
  // again.
  const isTaken = isUsed && onlyNew
  // Stays empty without a push time. The facts are filtered before they are joined, so no stray
  // separator remains when this or the language is missing.
  const pushTime = lastPushedAt && relativeTime(lastPushedAt)
  const updated = pushTime && onlyNew ? `updated ${pushTime}` : pushTime
  return (
    <button
      type="button"
      aria-pressed={selected}
      tabIndex={isTabStop ? 0 : -1}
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
          {isUsed && !onlyNew && <Badge variant="imported" />}
        </span>
        {description && (
          <span title={description} className={styles.repositoryDescription}>
            {description}
          </span>
        )}
      </span>
      <span className={styles.repositoryFacts}>
        {isTaken ? 'Already a project' : [language, updated].filter(Boolean).join(' · ')}
      </span>
    </button>
  )
}
