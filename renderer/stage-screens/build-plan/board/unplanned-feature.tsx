/** A feature that isn’t in any phase yet. The user can drag it into one, or choose one from its menu. */
import { GripVertical } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { ScopeFeature } from '../../../../main/stages/build/plan/records'
import { cx, Icon, Pill } from '../../../ui/kit'
import { FeatureMenu, type Moves } from './feature-menu'
import styles from './unplanned-feature.module.css'

/**
 * Other `li` props pass through, so the drag handlers can be put on the element from outside. `id`
 * and `children` are left out because the component gives `id` its own meaning and draws its own
 * content.
 */
interface UnplannedFeatureProps extends Omit<ComponentProps<'li'>, 'id' | 'children'> {
  id: string
  /**
   * Undefined when the id has no known feature; the id is then shown as the name.
   */
  feature: ScopeFeature | undefined
  /**
   * False makes the feature a plain pill without a menu.
   */
  menu: Moves | false
  dragged: boolean
}

export function UnplannedFeature({ id, feature, menu, dragged, ...item }: UnplannedFeatureProps) {
  const name = feature?.name ?? id
  return (
    <li
      {...item}
      title={feature?.description ?? undefined}
      className={cx(styles.item, dragged && styles.dragged)}
    >
      {menu ? (
        <FeatureMenu {...menu} feature={feature} className={styles.chip}>
          <Icon icon={GripVertical} size={12} className={styles.grip} />
          <span className={styles.name}>{name}</span>
        </FeatureMenu>
      ) : (
        <Pill tone="outline">{name}</Pill>
      )}
    </li>
  )
}
