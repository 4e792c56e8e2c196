/** The features that earlier iterations have built already. */
import { ChevronRight, PackageCheck } from 'lucide-react'
import type { ShippedFeature } from '../../../../main/stages/definition/features/records'
import { counted } from '../../../ui/format'
import { Icon } from '../../../ui/kit'
import styles from './inputs-panel.module.css'

/** "iteration 2"; "iterations 1–3" */
export function iterationsOf(shipped: readonly Pick<ShippedFeature, 'iteration'>[]): string {
  // Order and duplicates don’t matter, as only the lowest and highest numbers are used. Iterations
  // 3, 1 and 2 give “iterations 1–3”, and so do 1 and 3 alone: a gap isn’t shown.
  const numbers = shipped.map(({ iteration }) => iteration)
  // For an empty list `Math.min` gives Infinity and `Math.max` gives -Infinity. The comparison
  // below is then false, and the fallback answers “iteration 1”.
  const first = Math.min(...numbers)
  const last = Math.max(...numbers)
  if (first < last) return `iterations ${first}–${last}`
  return `iteration ${numbers[0] ?? 1}`
}

const SHIPPED = {
  title: 'Shipped',
  label: 'Features shipped in earlier iterations',
  note: 'Already built. The list on the right holds only what this iteration adds.',
}

/**
 * Typed after `SHIPPED`, so both sets of texts must have the same keys and `ShippedList` can swap
 * one for the other.
 */
const WAITING: typeof SHIPPED = {
  title: 'Built, not released',
  label: 'Features built in earlier iterations and not released',
  note: 'They go live with the release of this iteration.',
}

interface ShippedListProps {
  shipped: ShippedFeature[]
  /** They are only built so far, and wait for a release. */
  isWaiting?: boolean
}

/**
 * The `details` element starts closed and handles its own folding. List keys join iteration and
 * id, so that the same id in two iterations doesn’t clash.
 */
export function ShippedList({ shipped, isWaiting = false }: ShippedListProps) {
  const { title, label, note } = isWaiting ? WAITING : SHIPPED
  return (
    <details className={styles.shipped}>
      <summary className={styles.summary}>
        <Icon icon={ChevronRight} className={styles.chevron} />
        <Icon icon={PackageCheck} className={styles.packed} />
        {title} · {counted(shipped.length, 'feature')} ({iterationsOf(shipped)})
      </summary>
      <ul aria-label={label} className={styles.shippedList}>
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
      <p className={styles.note}>{note}</p>
    </details>
  )
}
