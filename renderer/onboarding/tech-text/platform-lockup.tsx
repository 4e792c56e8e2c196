/** "Part of" the platform, in the corner of the splash. */
import { PlovinMark } from '../../ui/kit'
import styles from './platform-lockup.module.css'
import { TechText } from './tech-text'

/**
 * Types a short text next to the platform's mark; with dragging and kicks both off, `cursorOf`
 * leaves the usual cursor over it.
 */
const PART_OF = 'Part of'

/**
 * The role makes mark and name one picture, which a screen reader announces by its label.
 */
export const PlatformLockup = () => (
  <div className={styles.lockup}>
    <div className={styles.words}>
      <TechText
        text={PART_OF}
        fontSize={22.4}
        letterSpacing={-0.04}
        accentColor="var(--color-accent)"
        align="right"
        intro="type"
        introDuration={1.4}
        speed={0.85}
        labels={false}
        draggable={false}
        clickKick={false}
        specks={8}
        reach={64}
        strokeWidth={0.96}
      />
    </div>
    <div role="img" aria-label="Plovin Platform" className={styles.platform}>
      <PlovinMark size={25} />
      <span>Plovin</span>
    </div>
  </div>
)
