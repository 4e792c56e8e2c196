/** A feature in its phase. It can be dragged, moved with the keyboard, or sent to another phase from its menu. */
import { GripVertical } from 'lucide-react'
import type { ComponentProps, KeyboardEvent } from 'react'
import type { ScopeFeature } from '../../../../main/stages/build/plan/records'
import { cx, Icon, Pill } from '../../../ui/kit'
import { FeatureMenu, type Moves } from './feature-menu'
import styles from './feature-row.module.css'

interface FeatureRowProps extends Omit<ComponentProps<'li'>, 'id' | 'children' | 'onKeyDown'> {
  id: string
  /** Undefined when the plan names a feature that isn’t in the list of features. */
  feature: ScopeFeature | undefined
  /** False when the feature can’t be moved. */
  menu: Moves | false
  dragged: boolean
  /** A line shows where the dragged feature would go. */
  line: 'above' | 'below' | null
  onKeyDown: (event: KeyboardEvent) => void
}

export function FeatureRow({ id, feature, menu, dragged, line, onKeyDown, ...row }: FeatureRowProps) {
  const name = feature?.name ?? id
  const hint = [name, feature?.description].filter(Boolean).join(' — ')
  return (
    <li
      {...row}
      data-feature={id}
      data-line={line ?? undefined}
      title={menu ? `${hint}\nDrag, or Alt+arrows, to move` : hint}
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
