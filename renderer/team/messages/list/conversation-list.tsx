/** The list of the user's conversations. While they search, it also offers people and projects for a new one. */
import { CircleAlert, MessageSquarePlus, SquarePen } from 'lucide-react'
import type {
  ConversationTarget,
  TeamConversation,
  TeamMember,
  TeamProject,
} from '../../../../main/team/records'
import { useApi } from '../../../ui/data'
import { conversationTime, firstName } from '../../../ui/format'
import { Button, cx, Icon, Loading, SearchInput } from '../../../ui/kit'
import { ProjectAvatar, TeamAvatar } from '../../common'
import styles from './conversation-list.module.css'

/** How often the list is loaded again. */
const CONVERSATIONS_POLL_MS = 15_000

/**
 * Needs the bridge: `window.plovin` is taken for granted here.
 */
export const useConversations = () =>
  useApi('team.conversations', () => window.plovin!.team.conversations(), [], {
    everyMs: CONVERSATIONS_POLL_MS,
  })

interface ConversationListProps {
  conversations: readonly TeamConversation[]
  loading: boolean
  error: string | null
  /**
   * Null if no conversation is open.
   */
  selectedId: string | null
  /**
   * By member id, for finding the other person of a conversation.
   */
  members: ReadonlyMap<string, TeamMember>
  projects: readonly TeamProject[]
  /**
   * As typed. It is trimmed here for the search, and shown untrimmed in the field.
   */
  query: string
  onQuery: (query: string) => void
  onSelect: (conversation: TeamConversation) => void
  onStart: (target: ConversationTarget) => void
  onNew: () => void
  onRetry: () => void
  /** The current time, for "5 min ago". */
  now: number
}

export function ConversationList(props: ConversationListProps) {
  const { conversations, members, projects, query, onQuery, onStart, onNew } = props
  // Empty if the user typed nothing but spaces, which counts as not searching.
  const searchText = query.trim().toLowerCase()
  // A missing text never matches. An empty search matches any text that is there, so without a
  // search `matching` holds all conversations.
  const matches = (...texts: (string | null | undefined)[]) =>
    texts.some(text => text?.toLowerCase().includes(searchText))
  const matching = conversations.filter(({ title, project, lastMessage }) =>
    matches(title, project?.name, lastMessage?.preview),
  )

  // While the user searches, people and projects without a conversation are offered for a new one.
  const idsInList = new Set(conversations.flatMap(({ memberId, project }) => memberId ?? project?.id ?? []))
  // `idsInList` comes from all conversations, not from `matching`, so nobody is offered a second
  // one because the search hides the first. An empty search offers nobody.
  const newPeople = [...members.values()].filter(
    ({ id, isYou, displayName }) => searchText && !isYou && !idsInList.has(id) && matches(displayName),
  )
  // Unlike people, projects need no check for the user, but the same two rules hold: only while
  // searching, and only without a conversation.
  const newProjects = projects.filter(({ id, name }) => searchText && !idsInList.has(id) && matches(name))
  // Decides between the offers and the note that nothing matches. It is false whenever the user
  // isn't searching.
  const hasOffers = newPeople.length + newProjects.length > 0

  // `EmptyList` appears as soon as no conversation matches, even if offers follow below it. The
  // note about no match needs three things: a search, no conversation and no offers.
  return (
    <aside aria-label="Conversations" className={styles.column}>
      <header className={styles.head}>
        <h1 className={styles.heading}>Messages</h1>
        <Button
          size="sm"
          variant="ghost"
          icon={SquarePen}
          aria-label="New message"
          title="New message"
          onClick={onNew}
        />
      </header>
      <SearchInput
        label="Search people or projects"
        value={query}
        onQuery={onQuery}
        className={styles.search}
      />
      <div className={styles.body}>
        {matching.length === 0 && <EmptyList {...props} isSearching={searchText !== ''} />}
        <ul>
          {matching.map(conversation => (
            <li key={conversation.id}>
              <Row
                conversation={conversation}
                selected={conversation.id === props.selectedId}
                member={members.get(conversation.memberId ?? '')}
                now={props.now}
                onClick={() => props.onSelect(conversation)}
              />
            </li>
          ))}
        </ul>
        {hasOffers && (
          <>
            <h2 className={styles.label}>Start a conversation</h2>
            <ul>
              {newPeople.map(({ id, displayName, presence }) => (
                <li key={id}>
                  <button type="button" className={styles.row} onClick={() => onStart({ memberId: id })}>
                    <TeamAvatar name={displayName} presence={presence.status} />
                    <span className={styles.title}>{displayName}</span>
                  </button>
                </li>
              ))}
              {newProjects.map(({ id, name }) => (
                <li key={id}>
                  <button type="button" className={styles.row} onClick={() => onStart({ projectId: id })}>
                    <ProjectAvatar name={name} size="md" />
                    <span className={styles.title}>{name} · team</span>
                  </button>
                </li>
              ))}
            </ul>
          </>
        )}
        {!hasOffers && searchText && matching.length === 0 && (
          <p className={styles.note}>Nobody and no project matches “{query.trim()}”.</p>
        )}
      </div>
    </aside>
  )
}

/**
 * Takes these props straight from the list, which spreads its own into it.
 */
interface EmptyListProps extends Pick<ConversationListProps, 'loading' | 'error' | 'onRetry' | 'onNew'> {
  isSearching: boolean
}

/** Why there are no conversations to show. A search without results is explained further down. */
function EmptyList({ loading, error, isSearching, onRetry, onNew }: EmptyListProps) {
  // The order matters. While loading, an empty list says nothing yet, and after a failure it would
  // be wrong to claim that there are no conversations. Both also go before the search.
  if (loading) return <Loading className={styles.note}>Loading conversations…</Loading>
  if (error) {
    return (
      <div role="alert" className={styles.failure}>
        <Icon icon={CircleAlert} />
        <span>{error}</span>
        <Button size="sm" onClick={onRetry}>
          Try again
        </Button>
      </div>
    )
  }
  // Either offers or the note that nothing matches stand below, so the invitation to write would
  // be out of place.
  if (isSearching) return null
  return (
    <div className={styles.none}>
      <p>No conversations yet. Talk to a teammate or to a project’s team.</p>
      <Button size="sm" icon={MessageSquarePlus} onClick={onNew}>
        New message
      </Button>
    </div>
  )
}

interface RowProps {
  conversation: TeamConversation
  selected: boolean
  /** The other person in a direct conversation. Undefined if they have left the workspace. */
  member: TeamMember | undefined
  /**
   * Passed down, so the rows of one render reckon their times from the same moment.
   */
  now: number
  onClick: () => void
}

function Row({ conversation, selected, member, now, onClick }: RowProps) {
  const { kind, title, project, lastMessage, unreadCount, updatedAt } = conversation
  // The open conversation isn't marked, even while its count is still above zero.
  const isUnread = unreadCount > 0 && !selected
  // Only in a project's conversation does one have to know who has written.
  const authorPrefix =
    kind === 'project' && lastMessage?.kind === 'text' && lastMessage.authorName
      ? `${firstName(lastMessage.authorName)}: `
      : ''
  // A member who isn't found is shown as offline. Without a last message, the time is that of the
  // conversation's last change. The badge stops at 99, so 100 shows as "99+", while its label for
  // screen readers keeps the exact number. `aria-current` is left out, not set to false, on the
  // other rows.
  return (
    <button
      type="button"
      aria-current={selected || undefined}
      className={cx(styles.row, isUnread && styles.unread)}
      onClick={onClick}
    >
      {kind === 'project' ? (
        <ProjectAvatar name={project?.name ?? title} size="lg" />
      ) : (
        <TeamAvatar name={title} size="lg" presence={member?.presence.status ?? 'offline'} />
      )}
      <span className={styles.words}>
        <span className={styles.line}>
          <span title={title} className={styles.title}>
            {title}
          </span>
          <span className={styles.time}>{conversationTime(lastMessage?.createdAt ?? updatedAt, now)}</span>
        </span>
        <span className={styles.line}>
          <span className={styles.preview}>
            {lastMessage ? authorPrefix + lastMessage.preview : 'No messages yet'}
          </span>
          {isUnread && (
            <span role="img" aria-label={`${unreadCount} unread`} className={styles.count}>
              {unreadCount > 99 ? '99+' : unreadCount}
            </span>
          )}
        </span>
      </span>
    </button>
  )
}
