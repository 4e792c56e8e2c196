/** The workspace's templates, to find and pick the one for the editor. */
import { Info, Plus } from 'lucide-react'
import { memo } from 'react'
import type { TemplateLoop, TemplateStage } from '../../../../main/session/records'
import { stageSummary } from '../../../projects/template-model'
import { Button, cx, Icon, Pane, PaneHead, Pill, SearchInput } from '../../../ui/kit'
import styles from './template-list.module.css'

/**
 * What an entry shows of a template, already worked out: the list itself knows neither drafts nor
 * whether the service stores templates.
 */
export interface TemplateItem {
  /** Null for a new template that was never saved. */
  id: string | null
  /**
   * Can be empty or only spaces while the user types. The entry then shows a substitute.
   */
  name: string
  description: string
  stages: readonly TemplateStage[]
  /**
   * Null for a linear template. Otherwise the entry gets the Loop pill, and its summary of stages
   * takes the loop into account.
   */
  loop: TemplateLoop | null
  isDefault: boolean
  /** Whether it isn't published yet. */
  draft: boolean
  /**
   * Independent of `draft`, so both pills can show at once. With a null id the pill says "Not
   * saved", otherwise "Unsaved".
   */
  unsaved: boolean
  /** "Used by 4 projects" */
  usage: string
}

/**
 * The search text and the selection belong to the parent. Only the filtering happens here.
 */
interface TemplateListProps {
  items: readonly TemplateItem[]
  /**
   * Compared with the ids of the items, so null selects the entry of the new template, if there is
   * one.
   */
  selectedId: string | null
  query: string
  canCreate: boolean
  onQuery: (query: string) => void
  onSelect: (id: string | null) => void
  onScratch: () => void
}

/**
 * Skips drawing only while the parent passes the same items and the same callbacks; a callback
 * made anew on each render would undo this.
 */
export const TemplateList = memo(function TemplateList({
  items,
  selectedId,
  query,
  canCreate,
  onQuery,
  onSelect,
  onScratch,
}: TemplateListProps) {
  // Trimmed for the search alone. The input keeps the raw query, or a space between two words
  // could not be typed.
  const searchedText = query.trim()
  // Name and description are searched as one text, so "page one" finds "Landing page" with the
  // description "One page in sections". An empty search matches every item, because each string
  // includes the empty one.
  const matches = items.filter(({ name, description }) =>
    `${name} ${description}`.toLowerCase().includes(searchedText.toLowerCase()),
  )
  // The message needs a search text: a list that is empty without a search isn't called a failed
  // search. The key "new" stands in for the null id, which at most one item may have.
  return (
    <Pane>
      <PaneHead title="Templates">
        {canCreate && (
          <Button variant="ghost" size="sm" icon={Plus} onClick={onScratch}>
            Start from scratch
          </Button>
        )}
      </PaneHead>
      <div className={styles.search}>
        <SearchInput label="Search templates" value={query} onQuery={onQuery} />
      </div>
      <div className={styles.scroller}>
        <ul aria-label="Templates">
          {matches.map(item => (
            <Entry key={item.id ?? 'new'} item={item} selected={item.id === selectedId} onSelect={onSelect} />
          ))}
        </ul>
        {searchedText && !matches.length && (
          <p className={styles.nothing}>No template matches “{searchedText}”.</p>
        )}
      </div>
      <footer className={styles.foot}>
        <p className={styles.purpose}>
          The blueprint a project starts from. Linear templates run once; loop templates re-enter at Plan
          after every release.
        </p>
        <p className={styles.copies}>
          <Icon icon={Info} size={13} />
          Projects keep a copy of the template they were created with. When you change a template, each
          project can resync from its Pipeline.
        </p>
      </footer>
    </Pane>
  )
})

/**
 * `onSelect` takes the id, so one function can serve all entries and stay the same between
 * renders. A closure for each entry would defeat the memo.
 */
interface EntryProps {
  item: TemplateItem
  selected: boolean
  onSelect: (id: string | null) => void
}

/** The selected entry can be out of sight: a new template goes to the end of the list when it is stored. */
const scrollIntoSight = (entry: HTMLElement | null) => entry?.scrollIntoView({ block: 'nearest' })

/** Memoized, so that typing in one template doesn't draw the entries of all others again. */
const Entry = memo(function Entry({ item, selected, onSelect }: EntryProps) {
  // Spaces alone count as no name, and the title falls back to "Untitled template".
  const name = item.name.trim()
  // The ref is a function that stays the same, so React calls it when the entry appears or becomes
  // selected, not on every render. Written inline, it would scroll the list back at each typed
  // letter. React also calls it with null when it is detached, hence the optional call.
  return (
    <li>
      <button
        ref={selected ? scrollIntoSight : undefined}
        type="button"
        aria-current={selected || undefined}
        className={styles.entry}
        onClick={() => onSelect(item.id)}
      >
        <span className={styles.title}>
          <span className={cx(styles.name, !name && styles.untitled)}>{name || 'Untitled template'}</span>
          {item.isDefault && (
            <Pill size="sm" tone="accent">
              Default
            </Pill>
          )}
          {item.loop && (
            <Pill size="sm" tone="success">
              Loop
            </Pill>
          )}
          {item.draft && <Pill size="sm">Draft</Pill>}
          {item.unsaved && (
            <Pill size="sm" tone="warning">
              {item.id === null ? 'Not saved' : 'Unsaved'}
            </Pill>
          )}
        </span>
        <span title={item.description} className={cx(styles.description, !item.description && styles.none)}>
          {item.description || 'No description'}
        </span>
        <span className={styles.facts}>
          {stageSummary(item.stages, item.loop)} · {item.usage}
        </span>
      </button>
    </li>
  )
})
