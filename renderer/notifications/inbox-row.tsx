/** One notification: what has happened, where, and a button that leads there. */
import {
  ArrowRight,
  Bell,
  Bot,
  CheckCheck,
  CircleCheck,
  GitMerge,
  Hand,
  KeyRound,
  MessageSquare,
  Plug,
  ScanSearch,
  Settings,
  Unplug,
} from 'lucide-react'
import type { InboxItem } from '../../main/team/records'
import { compactRelativeTime, when } from '../ui/format'
import { Button, cx, Icon, type KitIcon } from '../ui/kit'
import styles from './notifications.module.css'

/** The main process sends the icons by name. */
const ICONS: Partial<Record<string, KitIcon>> = {
  bell: Bell,
  bot: Bot,
  'arrow-right': ArrowRight,
  'check-check': CheckCheck,
  'circle-check': CircleCheck,
  'git-merge': GitMerge,
  hand: Hand,
  'key-round': KeyRound,
  'message-square': MessageSquare,
  plug: Plug,
  'scan-search': ScanSearch,
  settings: Settings,
  unplug: Unplug,
}

/**
 * As a full record it must have an entry for every tone an item can have. `muted` is the one that
 * is called differently in the styles.
 */
const TONE: Record<InboxItem['tone'], string> = {
  accent: 'accent',
  warning: 'warning',
  danger: 'danger',
  success: 'success',
  muted: 'neutral',
}

interface InboxRowProps {
  item: InboxItem
  /** The name of the workspace it belongs to, if that isn't the open one. */
  workspace: string | null
  /**
   * Passed in rather than read here, so that rows drawn with the same value agree about the time.
   */
  now: number
  onOpen: (item: InboxItem) => void
}

/**
 * The words and the action are two buttons side by side, since a button can't contain another.
 * Both do the same. The action's label includes the title, because “Open” alone, for example,
 * wouldn't tell one row from the next.
 */
export function InboxRow({ item, workspace, now, onOpen }: InboxRowProps) {
  const { title, body, meta, createdAt, read, tone, icon, actionLabel, actionIcon } = item
  const open = () => onOpen(item)
  // An unread item is told in words too, not only by its look. Icon names missing from `ICONS`
  // fall back to the bell on the tile and to the arrow on the action, so an unfamiliar name still
  // draws something.
  return (
    <li className={cx(styles.row, !read && styles.unread)}>
      <button type="button" className={styles.open} onClick={open}>
        <span className={styles.dot}>{!read && <span className={styles.unseen}>Unread.</span>}</span>
        <span data-tone={TONE[tone]} className={styles.tile}>
          <Icon icon={ICONS[icon] ?? Bell} size={16} />
        </span>
        <span className={styles.words}>
          <span title={title} className={styles.title}>
            {title}
          </span>
          <span className={styles.body}>{body}</span>
          <span className={styles.meta}>{workspace ? `${meta} · in ${workspace}` : meta}</span>
        </span>
        <time dateTime={createdAt} title={when(createdAt)} className={styles.time}>
          {compactRelativeTime(createdAt, now)}
        </time>
      </button>
      <Button
        variant="ghost"
        size="sm"
        icon={ICONS[actionIcon] ?? ArrowRight}
        aria-label={`${actionLabel}: ${title}`}
        className={styles.action}
        onClick={open}
      >
        {actionLabel}
      </Button>
    </li>
  )
}
