/** Stands in for a screen that there is no picture of. */
import { cx } from '../../../ui/kit'
import styles from './wireframe.module.css'

/** With `missing`, the design has no such screen any more, and the stand-in looks fainter. */
export const Wireframe = ({ missing }: { missing: boolean }) => (
  <span aria-hidden="true" className={cx(styles.frame, missing && styles.missing)}>
    <span />
    <span />
    <span />
    <span />
    <span />
    <span />
  </span>
)
