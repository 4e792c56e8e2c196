/** The features that earlier iterations have built already. */
import { ChevronRight, PackageCheck } from 'lucide-react'
import type { ShippedFeature } from '../../../../main/stages/definition/features/records'
import { counted } from '../../../ui/format'
import { Icon } from '../../../ui/kit'
import styles from './inputs-panel.module.css'

/** "iteration 2"; "iterations 1–3" */
export function iterationsOf(shipped: readonly Pick<ShippedFeature, 'iteration'>[]): string {
  const numbers = shipped.map(({ iteration }) => iteration)
  const first = Math.min(...numbers)
  const last = Math.max(...numbers)
  if (first < last) return `iterations ${first}–${last}`
  return `iteration ${numbers[0] ?? 1}`
}

export function ShippedList({ shipped }: { shipped: ShippedFeature[] }) {
  return (
    <details className={styles.shipped}>
      <summary className={styles.summary}>
        <Icon icon={ChevronRight} className={styles.chevron} />
        <Icon icon={PackageCheck} className={styles.packed} />
        Shipped · {counted(shipped.length, 'feature')} ({iterationsOf(shipped)})
      </summary>
      <ul aria-label="Features shipped in earlier iterations" className={styles.shippedList}>
        {shipped.map(({ id, name, description, iteration }) => (
          <li key={`${iteration} ${id}`}>
            <div className={styles.item}>
              <span title={name} className={styles.cut}>
                {name}
              </span>
              <span className={styles.iteration}>it. {iteration}</span>
            </div>
            {description && <p className={styles.shippedText}>{description}</p>}
          </li>
        ))}
      </ul>
      <p className={styles.note}>Already built. The list on the right holds only what this iteration adds.</p>
    </details>
  )
}
