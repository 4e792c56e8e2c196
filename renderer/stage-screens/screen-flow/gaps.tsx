/** The list of coverage gaps: features that no screen shows, or that a screen shows only in part. */
import type { Stage04View } from '../../../main/stages/design/screen-flow/records'
import { InlineAlert } from '../../ui/kit'
import styles from './stage04-screen.module.css'
import { nameOf } from './words'

export const Gaps = ({ view: { gaps, features, screens } }: { view: Stage04View }) => (
  <ul aria-label="Coverage gaps" className={styles.gaps}>
    {gaps.map(({ featureId, screenId, note }, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: a feature may lack several things, on the same screen
      <li key={index}>
        <InlineAlert tone="warning">
          <strong className={styles.lacking}>{nameOf(featureId, features)}</strong>
          {screenId !== null && ` (${nameOf(screenId, screens)})`} — {note}
        </InlineAlert>
      </li>
    ))}
  </ul>
)
