/** Stands in the place of results that there aren't yet: what the stage will do, step by step, and the button that starts it. */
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
  /** Names the list of steps for assistive technology. */
  rowsLabel: string
  rows: readonly (Pick<ListRowProps, 'number' | 'detail' | 'tool' | 'state'> & { name: string })[]
  /** The stage that has to be approved first. Null: there is one, but nobody knows which. Undefined: the work can start. */
  waitsFor?: Stage | null
  /** The button that starts the work. */
  children: ReactNode
}

export function PlannedWork(props: PlannedWorkProps) {
  const { label, width, icon, title, description, rowsLabel, rows, waitsFor, children } = props
  const isLocked = waitsFor !== undefined
  return (
    <section aria-label={label} className={styles.work} style={{ width }}>
      <EmptyState
        icon={isLocked ? Lock : icon}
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
        {!isLocked && children}
      </div>
    </section>
  )
}
