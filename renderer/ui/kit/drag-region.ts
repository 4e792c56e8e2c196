/**
 * The surfaces by which the window is dragged, and the controls in them that must stay clickable. The system knows
 * no stacking here: whatever may float over a strip that drags (dialogs, menus, toasts) is exempt as a whole.
 */
import styles from './drag-region.module.css'

export const dragRegion = styles.drag
export const noDragRegion = styles.noDrag
