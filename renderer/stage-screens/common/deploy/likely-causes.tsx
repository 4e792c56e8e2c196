/** Why a step may have failed, as far as its log tells that before an agent has looked into it. */
import { LinkedText } from '../../../ui/kit'
import styles from './steps.module.css'

export const LikelyCauses = ({ causes }: { causes: readonly string[] }) =>
  causes.length > 0 && (
    <section aria-label="Likely causes">
      <h4 className={styles.label}>Likely causes</h4>
      <ul className={styles.causes}>
        {causes.map(cause => (
          <li key={cause}>
            <LinkedText text={cause} />
          </li>
        ))}
      </ul>
    </section>
  )
