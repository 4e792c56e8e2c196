/** Files that a stage reads or writes: as a chip in a line, or as a row of its own that may open. */
import { ArrowUpRight, FileCode, FileText } from 'lucide-react'
import type { ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './files.module.css'

interface FileChipProps {
  name: string
  /**
   * Shown as it comes, so the caller formats it; an empty text is left out.
   */
  size?: string
  icon?: KitIcon
  /**
   * The tooltip of the whole chip. Without it there is none, as the name isn't used in its place.
   */
  title?: string
  onClick?: () => void
  className?: string
}

/**
 * With `onClick` the chip is a button, which the keyboard reaches too; without it, a span with the
 * same content. As `type="button"` it doesn't submit a form that it stands in.
 */
export function FileChip({ name, size, icon = FileCode, title, onClick, className }: FileChipProps) {
  const content = (
    <>
      <Icon icon={icon} size={13} className={styles.icon} />
      <span className={styles.name}>{name}</span>
      {size && <span className={styles.size}>{size}</span>}
    </>
  )
  const classNames = cx(styles.chip, onClick && styles.open, className)
  return onClick ? (
    <button type="button" title={title} className={classNames} onClick={onClick}>
      {content}
    </button>
  ) : (
    <span title={title} className={classNames}>
      {content}
    </span>
  )
}

interface OutputRowProps {
  name: string
  sub?: string
  icon?: KitIcon
  /**
   * Stands before the arrow, and inside the button when the row opens, so it must then hold no
   * button or link of its own.
   */
  aside?: ReactNode
  /**
   * Its presence alone turns the row into a button and adds the arrow at its end.
   */
  onOpen?: () => void
  className?: string
}

export function OutputRow({ name, sub, icon = FileText, aside, onOpen, className }: OutputRowProps) {
  const content = (
    <>
      <Icon icon={icon} size={16} className={styles.icon} />
      <span className={styles.words}>
        <span title={name} className={styles.file}>
          {name}
        </span>
        {sub && (
          <span title={sub} className={styles.sub}>
            {sub}
          </span>
        )}
      </span>
      {aside}
      {onOpen && <Icon icon={ArrowUpRight} size={14} className={styles.icon} />}
    </>
  )
  const classNames = cx(styles.row, onOpen && styles.open, className)
  return onOpen ? (
    <button type="button" className={classNames} onClick={onOpen}>
      {content}
    </button>
  ) : (
    <div className={classNames}>{content}</div>
  )
}
