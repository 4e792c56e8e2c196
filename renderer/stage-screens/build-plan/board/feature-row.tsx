/** A feature in its phase: to be dragged, moved with the keyboard, or sent elsewhere from its menu. */
import { GripVertical } from 'lucide-react'
import type { ComponentProps, KeyboardEvent } from 'react'
import type { ScopeFeature } from '../../../../main/stages/build/plan/records'
import { cx, Icon, Pill } from '../../../ui/kit'
import { FeatureMenu, type Moves } from './feature-menu'
import styles from './feature-row.module.css'

interface FeatureRowProps extends Omit<ComponentProps<'li'>, 'id' | 'children' | 'onKeyDown'> {
  id: string
  /** Missing: the plan names one that the features don’t have. */
  feature: ScopeFeature | undefined
  /** False: the plan can only be read. */
  menu: Moves | false
  dragged: boolean
  /** Where a feature would be dropped. */
  line: 'above' | 'below' | null
  onKeyDown: (event: KeyboardEvent) => void
}

export function FeatureRow({ id, feature, menu, dragged, line, onKeyDown, ...row }: FeatureRowProps) {
  const name = feature?.name ?? id
  const words = [name, feature?.description].filter(Boolean).join(' — ')
  return (
    <li
      {...row}
      data-feature={id}
      data-line={line ?? undefined}
      title={menu ? `${words}\nDrag, or Alt+arrows, to move` : words}
      className={cx(styles.row, menu && styles.movable, dragged && styles.dragged)}
    >
      <Icon icon={GripVertical} size={13} className={styles.grip} />
      {menu ? (
        <FeatureMenu {...menu} feature={feature} className={styles.name} onKeyDown={onKeyDown}>
          {name}
        </FeatureMenu>
      ) : (
        <span className={styles.name}>{name}</span>
      )}
      {feature?.effort && (
        <Pill size="sm" mono title={`Effort ${feature.effort}`}>
          {feature.effort}
        </Pill>
      )}
    </li>
  )
}
