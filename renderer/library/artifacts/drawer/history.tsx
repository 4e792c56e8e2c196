/** Lists the versions of a file or the commits of a pull request. Only the newest few are shown. */
import { FileDiff } from 'lucide-react'
import { formatDateTime } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import styles from './drawer.module.css'

const HISTORY_LIMIT = 6

interface HistoryItem {
  key: string
  isCurrent: boolean
  /**
   * Has to start with a short name followed by " · " if the item can be compared: the part before
   * the first separator labels the button for screen readers, so "v3 · Run #3" gives "Changes in
   * v3".
   */
  text: string
  createdAt: string
  /** The item's page on the web. */
  url?: string | null
  /**
   * Left out when there is nothing to compare with; the item then has no button.
   */
  onCompare?: () => void
}

interface HistoryProps {
  items: readonly HistoryItem[]
  /** Colors the mark of the current item. */
  tone: string
}

/**
 * Keeps the order it is given and cuts off the end, so callers must pass the newest item first for
 * "earlier" to be true.
 */
export function History({ items, tone }: HistoryProps) {
  // Nine items show six and "+3 earlier". With six or fewer this is zero or negative, and that
  // line is left out.
  const hiddenCount = items.length - HISTORY_LIMIT
  return (
    <ul aria-label="Versions" className={styles.history}>
      {items.slice(0, HISTORY_LIMIT).map(({ key, isCurrent, text, createdAt, url, onCompare }) => (
        <li key={key} aria-current={isCurrent || undefined} className={styles.version}>
          <span data-tone={tone} className={isCurrent ? styles.current : styles.earlier} />
          <span className={styles.words}>
            {url ? (
              <a href={url} target="_blank" rel="noreferrer" title={text} className={styles.link}>
                {text}
              </a>
            ) : (
              <span title={text} className={styles.text}>
                {text}
              </span>
            )}
            <time dateTime={createdAt} className={styles.when}>
              {formatDateTime(createdAt, { withYear: false })}
            </time>
          </span>
          {onCompare && (
            <Button
              size="sm"
              variant="ghost"
              icon={FileDiff}
              aria-label={`Changes in ${text.split(' · ')[0]}`}
              title="What changed in this version"
              onClick={onCompare}
            />
          )}
        </li>
      ))}
      {hiddenCount > 0 && <li className={styles.more}>+{hiddenCount} earlier</li>}
    </ul>
  )
}
