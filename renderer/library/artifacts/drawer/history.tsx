/** The versions of a file, or the commits of a pull request; only the newest few. */
import { FileDiff } from 'lucide-react'
import { formatDateTime } from '../../../ui/format'
import { Button } from '../../../ui/kit'
import styles from './drawer.module.css'

const HISTORY_LIMIT = 6

interface HistoryItem {
  key: string
  current: boolean
  text: string
  at: string
  /** Opens in the browser. */
  url?: string | null
  onCompare?: () => void
}

interface HistoryProps {
  items: readonly HistoryItem[]
  /** For the current item. */
  tone: string
}

export function History({ items, tone }: HistoryProps) {
  const left = items.length - HISTORY_LIMIT
  return (
    <ul aria-label="Versions" className={styles.history}>
      {items.slice(0, HISTORY_LIMIT).map(({ key, current, text, at, url, onCompare }) => (
        <li key={key} aria-current={current || undefined} className={styles.version}>
          <span data-tone={tone} className={current ? styles.current : styles.earlier} />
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
            <time dateTime={at} className={styles.when}>
              {formatDateTime(at, false)}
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
      {left > 0 && <li className={styles.more}>+{left} earlier</li>}
    </ul>
  )
}
