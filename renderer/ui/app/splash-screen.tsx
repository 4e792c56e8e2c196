/** Fills the window while it isn't known yet what to show. */
import { Brand, cx, dragRegion } from '../kit'
import styles from './splash-screen.module.css'

export const SplashScreen = () => (
  <div
    role="status"
    aria-label="Loading"
    data-testid="splash-screen"
    className={cx(styles.splash, dragRegion)}
  >
    <Brand className={styles.logo} />
  </div>
)
