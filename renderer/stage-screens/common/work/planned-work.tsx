/** In the place of results while there are none: what the stage will do, step by step, and what starts it. */
import { CircleDashed, Lock } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage } from '../../../../main/session/records'
import { EmptyState, Icon, type KitIcon, List, ListRow, type ListRowProps } from '../../../ui/kit'
import { OpenStage } from '../notices/open-stage'
import styles from './planned-work.module.css'

interface PlannedWorkProps {
  label: string
  width: number
  icon: KitIcon
  title: string
  description: ReactNode
  /** What the rows are. */
  rowsLabel: string
  rows: readonly (Pick<ListRowProps, 'number' | 'detail' | 'tool' | 'state'> & { name: string })[]
  /** The stage waits for this one, and leads there; null when nobody knows which it is. */
  waitsFor?: Stage | null
  /** What starts the work. */
  children: ReactNode
}

export function PlannedWork(props: PlannedWorkProps) {
  const { label, width, icon, title, description, rowsLabel, rows, waitsFor, children } = props
  const locked = waitsFor !== undefined
  return (
    <section aria-label={label} className={styles.work} style={{ width }}>
      <EmptyState
        icon={locked ? Lock : icon}
        title={title}
        description={description}
        className={styles.intro}
      />
      <List aria-label={rowsLabel} className={styles.rows}>
        {rows.map(row => (
          <ListRow key={row.name} sign={<Icon icon={CircleDashed} className={styles.waits} />} {...row} />
        ))}
      </List>
      <div className={styles.start}>
        {waitsFor && <OpenStage number={waitsFor.number} />}
        {!locked && children}
      </div>
    </section>
  )
}
