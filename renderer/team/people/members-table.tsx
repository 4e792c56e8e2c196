/** The table of members: whether they are there, and what they are working on. */
import { ArrowUpDown, ArrowUpRight, MessageSquare, Search } from 'lucide-react'
import { memo } from 'react'
import { standingOf } from '../../../common/whose-turn'
import type { MemberWork, TeamMember } from '../../../main/team/records'
import { useNow } from '../../ui/data'
import { formatDateTime, lastSeenLabel, roleLabel, stageLabel } from '../../ui/format'
import { Badge, Button, Icon, StatusDot, Table, TBody, TD, TH, THead } from '../../ui/kit'
import { type MemberSort, PRESENCE, TeamAvatar } from '../common'
import styles from './members-table.module.css'

interface MembersTableProps {
  /**
   * Drawn in the order given, since the table neither sorts nor filters. The ids serve as row keys
   * and must be unique. An empty list puts a line of text in place of the whole table.
   */
  members: TeamMember[]
  /**
   * Sets the words on the button and what it asks for next: 'activity' asks for 'name', and
   * anything else asks for 'activity'.
   */
  sort: MemberSort
  onSort: (sort: MemberSort) => void
  /** What the user searches for. Only quoted here: `members` are filtered already. */
  query: string
  /**
   * Gets the member of the clicked row. The button is disabled in the user's own row.
   */
  onChat: (member: TeamMember) => void
  /**
   * Gets the row's work, never a missing one: the click handler checks for it, besides the button
   * being disabled.
   */
  onOpen: (work: MemberWork) => void
}

/** How often "Last seen" is renewed. It counts in minutes. */
const TICK_MS = 15_000

export function MembersTable({ members, sort, onSort, query, onChat, onOpen }: MembersTableProps) {
  // One clock serves all rows. The words for "Last seen" are worked out here and handed down as
  // text, so the rows need no timer of their own.
  const now = useNow({ everyMs: TICK_MS })
  // Without members, the trimmed query decides the text: "ana" is quoted as having no match, while
  // a query of mere spaces counts as none and says that nobody works on the project.
  return (
    <section className={styles.section}>
      <header className={styles.header}>
        <h2 className={styles.title}>Members</h2>
        <Button
          variant="ghost"
          size="sm"
          icon={ArrowUpDown}
          onClick={() => onSort(sort === 'activity' ? 'name' : 'activity')}
        >
          {sort === 'activity' ? 'Sorted by last activity' : 'Sorted by name'}
        </Button>
      </header>
      {members.length === 0 ? (
        <p className={styles.none}>
          <Icon icon={Search} size={14} />
          {query.trim() ? `No members match “${query.trim()}”.` : 'Nobody works on this project right now.'}
        </p>
      ) : (
        <Table aria-label="Members" className={styles.table}>
          <THead>
            <tr>
              <TH className={styles.memberColumn}>Member</TH>
              <TH className={styles.statusColumn}>Status</TH>
              <TH>Project</TH>
              <TH className={styles.stageColumn}>Stage</TH>
              <TH>Doing now</TH>
              <TH className={styles.seenColumn}>Last seen</TH>
              <TH aria-label="Actions" className={styles.actionsColumn} />
            </tr>
          </THead>
          <TBody>
            {members.map(member => (
              <MemberRow
                key={member.id}
                member={member}
                lastSeen={lastSeenLabel(member.lastActivityAt, now)}
                onChat={onChat}
                onOpen={onOpen}
              />
            ))}
          </TBody>
        </Table>
      )}
    </section>
  )
}

/**
 * Fills a cell that has nothing to show, so that it doesn't look as if it were still loading.
 */
const Dash = () => <span className={styles.muted}>—</span>

/**
 * Both callbacks are passed on as they came, not wrapped for each row. A new function for each row
 * would make `memo` useless.
 */
interface MemberRowProps extends Pick<MembersTableProps, 'onChat' | 'onOpen'> {
  /**
   * Compared by reference: a changed member has to arrive as a new object, or the row keeps
   * showing the old one.
   */
  member: TeamMember
  /** "5 min ago" */
  lastSeen: string
}

/**
 * Drawn again only when a prop differs. As `lastSeen` is text, a tick that leaves it at "5 min
 * ago" skips the row, and the step to "6 min ago" draws it. This holds as long as the parent keeps
 * the same member objects and callbacks between renders.
 */
const MemberRow = memo(function MemberRow({ member, lastSeen, onChat, onOpen }: MemberRowProps) {
  // Without `work`, the cells for project, stage and current activity each show a dash.
  // `lastActivityAt` only gives the exact time in the tooltip.
  const { displayName, email, isYou, lastActivityAt, work } = member
  // A status without an entry in the map leaves the cell empty.
  const presence = PRESENCE[member.presence.status]
  // Null without work, and also when the stage number is missing or 0. The cell then shows a dash,
  // and the tooltip of the last button names the project alone: "Open Shop" rather than "Open Shop
  // · " and the stage.
  const stage = work?.stageNumber ? stageLabel(work.stageNumber, work.stageName) : null
  return (
    <tr>
      <TD>
        <div className={styles.member}>
          <TeamAvatar name={displayName} you={isYou} />
          <div className={styles.words}>
            <div title={email} className={styles.name}>
              <span className={styles.cut}>{displayName}</span>
              {isYou && <span className={styles.muted}> (you)</span>}
            </div>
            <div className={styles.role}>{roleLabel(member)}</div>
          </div>
        </div>
      </TD>
      <TD>
        {presence && (
          <StatusDot
            tone={presence.tone}
            className={member.presence.status === 'offline' ? styles.muted : styles.presence}
          >
            {presence.label}
          </StatusDot>
        )}
      </TD>
      <TD>
        {work ? (
          <div title={work.projectName} className={styles.twoLines}>
            {work.projectName}
          </div>
        ) : (
          <Dash />
        )}
      </TD>
      <TD>
        {stage ? (
          <div className={styles.stage}>
            <span title={stage} className={styles.cut}>
              {stage}
            </span>
            {work?.stageStatus && (
              <Badge status={standingOf({ status: work.stageStatus, halt: work.halt })} />
            )}
          </div>
        ) : (
          <Dash />
        )}
      </TD>
      <TD>
        {work?.activity ? (
          <div title={work.activity} className={styles.twoLines}>
            {work.activity}
          </div>
        ) : (
          <Dash />
        )}
      </TD>
      <TD title={lastActivityAt ? formatDateTime(lastActivityAt) : undefined} className={styles.seen}>
        {lastSeen}
      </TD>
      <TD>
        <div className={styles.actions}>
          <Button
            size="sm"
            variant="ghost"
            icon={MessageSquare}
            disabled={isYou}
            title={isYou ? 'That’s you' : `Chat with ${displayName}`}
            onClick={() => onChat(member)}
          >
            <span className={styles.action}>Chat</span>
          </Button>
          <Button
            size="sm"
            variant="ghost"
            icon={ArrowUpRight}
            disabled={!work}
            title={
              work
                ? `Open ${[work.projectName, stage].filter(Boolean).join(' · ')}`
                : 'Not working on a project'
            }
            onClick={() => work && onOpen(work)}
          >
            <span className={styles.action}>Open</span>
          </Button>
        </div>
      </TD>
    </tr>
  )
})
