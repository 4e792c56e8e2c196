/** The inbox: all notifications by day. Each one leads to what it is about. */
import { CheckCheck, Settings } from 'lucide-react'
import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { InboxItem } from '../../main/team/records'
import { useConnectivity, useInbox, useNow } from '../ui/data'
import { openedNotice } from '../ui/data/opened-notice'
import { Page } from '../ui/frame/page'
import { Button, Icon, PageHeader, SearchInput, StatusDot, Tabs } from '../ui/kit'
import { useWorkspace } from '../ui/session'
import {
  groupInbox,
  INBOX_FILTERS,
  type InboxFilter,
  inboxCounts,
  inboxMatches,
  liveUpdatedLabel,
} from './inbox-list'
import { InboxRow } from './inbox-row'
import styles from './notifications.module.css'

/** How often the times of the notifications are renewed. They count in minutes. */
const TIMES_MS = 10_000

/**
 * Data comes from useInbox, while the filter and the search live here and are lost when the screen
 * closes. The list on screen is derived anew on each render: inbox, then filter and search, then
 * groups by day. A change that arrives live therefore passes through the filter and search the
 * user has already set.
 */
export function NotificationsInboxScreen() {
  const { items, updatedAt, markRead, markAllRead } = useInbox()
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState<InboxFilter>('all')
  // One clock serves both the grouping and the rows, so a row's time and the day it stands under
  // can't disagree within a render.
  const now = useNow({ everyMs: TIMES_MS })
  const navigate = useNavigate()
  const { current, workspaces } = useWorkspace()

  // Counted from the whole inbox and not from the matches, so typing a search leaves the numbers
  // on the tabs as they are. While items is still null the counts come from an empty list, which
  // also keeps “Mark all as read” disabled.
  const counts = inboxCounts(items ?? [])
  // Null items become an empty list here, so no group is drawn. The two “caught up” texts below
  // test items itself, so neither shows before the inbox has come.
  const matchingItems = items?.filter(item => inboxMatches(item, filter, query)) ?? []
  // Marking as read isn't waited for, and a notification that was read before causes no call. The
  // navigation isn't done here: the item is handed to openedNotice.
  const open = (item: InboxItem) => {
    if (!item.read) markRead(item.id)
    openedNotice.set(item)
  }
  /** The name of the notification's workspace, if that isn't the open one. */
  function otherWorkspaceOf({ workspaceId }: InboxItem): string | null {
    // Null means that the row names no workspace. This covers notifications without a workspace as
    // well as those of the open one.
    if (!workspaceId || workspaceId === current?.id) return null
    // The name is looked up in the user's own list of workspaces. An id that isn't in it still
    // gets the general words, so the row shows that opening it leads elsewhere.
    return workspaces.find(({ id }) => id === workspaceId)?.name ?? 'another workspace'
  }

  return (
    <Page
      crumbs={[{ label: 'Notifications' }]}
      actions={
        <>
          <Button variant="ghost" icon={Settings} onClick={() => navigate('/settings/notifications')}>
            Settings
          </Button>
          <Button icon={CheckCheck} disabled={!counts.unread} onClick={markAllRead}>
            Mark all as read
          </Button>
        </>
      }
    >
      <PageHeader
        title="Notifications"
        subtitle="Everything waiting on you, across projects, teammates and tools."
        aside={
          <SearchInput
            label="Search notifications"
            className={styles.search}
            value={query}
            onQuery={setQuery}
          />
        }
      />
      <Tabs
        label="Filter notifications"
        tabs={INBOX_FILTERS.map(tab => ({ ...tab, count: counts[tab.id] }))}
        value={filter}
        onChange={setFilter}
        actions={updatedAt !== null && <Live updatedAt={updatedAt} />}
      />
      {items?.length === 0 && <CaughtUp />}
      {items && items.length > 0 && !matchingItems.length && (
        <CaughtUp
          title="No matching notifications"
          text="Nothing in this filter matches the search. Try All, or clear the search."
        />
      )}
      {groupInbox(matchingItems, now).map(({ label, items: itemsOfDay }) => (
        <section key={label} aria-label={label}>
          <header className={styles.groupHead}>
            <h2 className={styles.groupName}>{label}</h2>
            <span className={styles.groupCount}>{itemsOfDay.length}</span>
          </header>
          <ul className={styles.rows}>
            {itemsOfDay.map(item => (
              <InboxRow
                key={item.id}
                item={item}
                workspace={otherWorkspaceOf(item)}
                now={now}
                onOpen={open}
              />
            ))}
          </ul>
        </section>
      ))}
    </Page>
  )
}

/** How fresh the inbox is. A component of its own, since it is drawn again every second. */
function Live({ updatedAt }: { updatedAt: number }) {
  // Offline, the label has no time in it, so the clock is stopped with the connection and starts
  // again when it returns.
  const { online } = useConnectivity()
  const now = useNow({ isRunning: online })
  return (
    <StatusDot tone={online ? 'success' : 'warning'} className={styles.live}>
      {online ? liveUpdatedLabel(updatedAt, now) : 'Offline · news comes when you reconnect'}
    </StatusDot>
  )
}

/**
 * The default words are for an inbox with nothing in it. Where notifications exist but none match,
 * the caller passes its own title and text.
 */
const CaughtUp = ({
  title = "You're all caught up",
  text = 'When a teammate waits on you, a run fails, or a token is about to expire, it shows up here.',
}) => (
  <div className={styles.caughtUp}>
    <span data-tone="success" className={styles.seal}>
      <Icon icon={CheckCheck} size={20} />
    </span>
    <h2 className={styles.caughtTitle}>{title}</h2>
    <p className={styles.caughtText}>{text}</p>
  </div>
)
