/** What has happened while the user was away, by day, each notice with the way to what it is about. */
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

/** The notices tell minutes, so only the label above them has to follow every second. */
const TIMES_MS = 10_000

export function NotificationsInboxScreen() {
  const { items, updatedAt, markRead, markAllRead } = useInbox()
  const [query, setQuery] = useState('')
  const [filter, setFilter] = useState<InboxFilter>('all')
  const now = useNow({ everyMs: TIMES_MS })
  const navigate = useNavigate()
  const { current, workspaces } = useWorkspace()

  const counts = inboxCounts(items ?? [])
  const shown = items?.filter(item => inboxMatches(item, filter, query)) ?? []
  const open = (item: InboxItem) => {
    if (!item.read) markRead(item.id)
    openedNotice.set(item)
  }
  /** The workspace's name, when a press on the notice leads there from this one. */
  const workspaceOf = ({ workspaceId }: InboxItem) =>
    workspaceId && workspaceId !== current?.id
      ? (workspaces.find(({ id }) => id === workspaceId)?.name ?? 'another workspace')
      : null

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
        tabs={INBOX_FILTERS.map(each => ({ ...each, count: counts[each.id] }))}
        value={filter}
        onChange={setFilter}
        actions={updatedAt !== null && <Live updatedAt={updatedAt} />}
      />
      {items?.length === 0 && <CaughtUp />}
      {items && items.length > 0 && !shown.length && (
        <CaughtUp
          title="No matching notifications"
          text="Nothing in this filter matches the search. Try All, or clear the search."
        />
      )}
      {groupInbox(shown, now).map(({ label, items: within }) => (
        <section key={label} aria-label={label}>
          <header className={styles.groupHead}>
            <h2 className={styles.groupName}>{label}</h2>
            <span className={styles.groupCount}>{within.length}</span>
          </header>
          <ul className={styles.rows}>
            {within.map(item => (
              <InboxRow key={item.id} item={item} workspace={workspaceOf(item)} now={now} onOpen={open} />
            ))}
          </ul>
        </section>
      ))}
    </Page>
  )
}

function Live({ updatedAt }: { updatedAt: number }) {
  const { online } = useConnectivity()
  const now = useNow({ isRunning: online })
  return (
    <StatusDot tone={online ? 'success' : 'warning'} className={styles.live}>
      {online ? liveUpdatedLabel(updatedAt, now) : 'Offline · news comes when you reconnect'}
    </StatusDot>
  )
}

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
