/** The moving dots that show that somebody is writing. */
import styles from './typing-dots.module.css'

export const TypingDots = () => (
  <span className={styles.dots}>
    <span />
    <span />
    <span />
  </span>
)
