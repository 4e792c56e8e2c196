/** Who let the stage pass, or what its gate waits for. */
import type { Stage } from '../../../../main/session/records'
import { formatDate } from '../../../ui/format'
import { useMemberName } from './members'
import { gateText } from './rules'
import styles from './stage-panel.module.css'

export function GateLine({ stage }: { stage: Stage }) {
  const { approvedAt, approvedBy, reasons } = stage.gate
  // Called ahead of the early returns because React needs the same hooks in every render. It takes
  // a missing approvedBy and gives null.
  const name = useMemberName(approvedBy)

  // A stage that is done but has no approval date falls through to the text of its gate.
  if (stage.status === 'done' && approvedAt) {
    const date = formatDate(approvedAt, { withYear: true })
    if (!approvedBy) return <p className={styles.gate}>Continued automatically on {date} (automatic gate)</p>
    // While the name isn't known, the sentence closes up to “Approved on” and the date.
    return (
      <p className={styles.gate}>
        Approved {name && `by ${name} `}on {date}
      </p>
    )
  }

  const reasonText = reasons.filter(Boolean).join(' ')
  return (
    <p className={styles.gate}>
      Gate: {gateText(stage)}
      {reasonText && <span className={styles.reasons}> · {reasonText}</span>}
    </p>
  )
}
