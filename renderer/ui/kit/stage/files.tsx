/** Files that a stage reads or writes: as a chip in a line, or as a row of its own that may open. */
import { ArrowUpRight, FileCode, FileText } from 'lucide-react'
import type { ReactNode } from 'react'
import { cx } from '../cx'
import { Icon, type KitIcon } from '../icon'
import styles from './files.module.css'

interface FileChipProps {
  name: string
  size?: string
  icon?: KitIcon
  title?: string
  onClick?: () => void
  className?: string
}

export function FileChip({ name, size, icon = FileCode, title, onClick, className }: FileChipProps) {
  const inside = (
    <>
      <Icon icon={icon} size={13} className={styles.icon} />
      <span className={styles.name}>{name}</span>
      {size && <span className={styles.size}>{size}</span>}
    </>
  )
  const look = cx(styles.chip, onClick && styles.open, className)
  return onClick ? (
    <button type="button" title={title} className={look} onClick={onClick}>
      {inside}
    </button>
  ) : (
    <span title={title} className={look}>
      {inside}
    </span>
  )
}

interface OutputRowProps {
  name: string
  sub?: string
  icon?: KitIcon
  aside?: ReactNode
  onOpen?: () => void
  className?: string
}

export function OutputRow({ name, sub, icon = FileText, aside, onOpen, className }: OutputRowProps) {
  const inside = (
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
  const look = cx(styles.row, onOpen && styles.open, className)
  return onOpen ? (
    <button type="button" className={look} onClick={onOpen}>
      {inside}
    </button>
  ) : (
    <div className={look}>{inside}</div>
  )
}
