/** Stage by stage: the hours that were estimated, and those that agents and people took. */
import type { DeliveryStage } from '../../../../main/pipeline/records'
import { pad2 } from '../../../ui/format'
import { cx } from '../../../ui/kit'
import { formatHours, formatPct, formatWholeUsd, savedTone, TEXT_TONE } from '../figures'
import { actualHours, type deliverySummary, savedShareOf } from './delivery-summary'
import styles from './delivery-table.module.css'

/**
 * The summary has to be made from these same stages: its scale is the longest bar among them, and
 * a longer one would run out of its column.
 */
interface DeliveryTableProps {
  stages: readonly DeliveryStage[]
  summary: ReturnType<typeof deliverySummary>
  /**
   * Only the footer needs this. Each row shows its own estimate, or a dash where that is null.
   */
  hasEstimate: boolean
}

/**
 * Rows work out their saved share one by one, while the footer takes it from the summary. The
 * footer's share is therefore weighted by hours and leaves out stages that aren't approved, so it
 * is not the average of the column above.
 */
export function DeliveryTable({ stages, summary, hasEstimate }: DeliveryTableProps) {
  const actual = `${formatWholeUsd(summary.actualCost)} actual`
  return (
    <table aria-label="Stages" className={styles.table}>
      <thead>
        <tr>
          <th className={styles.stage}>Stage</th>
          <th className={styles.hours}>Estimate</th>
          <th className={styles.hours}>Agent</th>
          <th className={styles.hours}>Human</th>
          <th className={styles.bars}>Estimate vs. actual</th>
          <th className={styles.saved}>Saved</th>
        </tr>
      </thead>
      <tbody>
        {stages.map(stage => (
          <Row key={stage.stageNumber} stage={stage} scale={summary.scale} />
        ))}
      </tbody>
      <tfoot>
        <tr>
          <td>All stages</td>
          <td className={styles.hours}>{formatHours(hasEstimate ? summary.estimateHours : null)}</td>
          <td className={styles.hours}>{formatHours(summary.agentHours)}</td>
          <td className={styles.hours}>{formatHours(summary.humanHours)}</td>
          <td className={styles.bars}>
            {hasEstimate ? `${formatWholeUsd(summary.estimatedCost)} estimated → ${actual}` : actual}
          </td>
          <Saved share={summary.savedShare} />
        </tr>
      </tfoot>
    </table>
  )
}

/**
 * All rows get the same scale, so that bars can be compared across stages as well as within one. A
 * row is styled as idle when neither agents nor people spent time on it, whether or not it is
 * approved.
 */
function Row({ stage, scale }: { stage: DeliveryStage; scale: number }) {
  const { stageNumber, name, estimateHours, agentHours, humanHours } = stage
  // Used for the row and again for the name. The name's own tooltip covers that of the row, so it
  // has to repeat the explanation after the name.
  const explanation = explain(stage)
  return (
    <tr title={explanation} className={cx(actualHours(stage) === 0 && styles.idle)}>
      <td>
        <div className={styles.place}>
          <span className={styles.number}>{pad2(stageNumber)}</span>
          <span title={`${name} · ${explanation}`} className={styles.name}>
            {name}
          </span>
        </div>
      </td>
      <td className={styles.hours}>{formatHours(estimateHours)}</td>
      <td className={styles.hours}>{formatHours(agentHours)}</td>
      <td className={styles.hours}>{formatHours(humanHours)}</td>
      <td className={styles.bars}>
        <Bar scale={scale} parts={[['estimate', estimateHours ?? 0]]} />
        <Bar
          scale={scale}
          parts={[
            ['agent', agentHours],
            ['human', humanHours],
          ]}
        />
      </td>
      <Saved share={savedShareOf(stage)} />
    </tr>
  )
}

/**
 * Says in words why the Saved column is a dash, or what its share is made of. Approval is checked
 * first, so a stage that is neither approved nor estimated is told as not approved. An estimate of
 * 0 counts as none, just as in savedShareOf. Otherwise it reads like "2.5 h of 10.0 h estimated".
 */
function explain(stage: DeliveryStage) {
  if (!stage.completed) return 'Not approved yet: what it took so far'
  if (!stage.estimateHours) return 'No estimate for this stage'
  return `${formatHours(actualHours(stage))} of ${formatHours(stage.estimateHours)} estimated`
}

interface BarProps {
  /** The hours that the column's whole width stands for. */
  scale: number
  /** Each with the name of its class. */
  parts: [kind: 'estimate' | 'agent' | 'human', hours: number][]
}

/**
 * Parts without hours are skipped, which also avoids dividing by a scale of 0: the scale is at
 * least as large as any stage's estimate or actual total, so it is above 0 whenever a part is. For
 * the same reason agent and human together never pass 100%. With a scale of 30, 1.5 agent hours
 * are 5% wide.
 */
const Bar = ({ scale, parts }: BarProps) => (
  <div className={styles.bar}>
    {parts.map(
      ([kind, hours]) =>
        hours > 0 && (
          <div key={kind} className={styles[kind]} style={{ width: `${(hours / scale) * 100}%` }} />
        ),
    )}
  </div>
)

/**
 * Null gets a muted tone of its own here, before savedTone would call it neutral, and formatPct
 * turns it into a dash.
 */
const Saved = ({ share }: { share: number | null }) => (
  <td data-tone={share === null ? 'muted' : TEXT_TONE[savedTone(share)]} className={styles.saved}>
    {formatPct(share)}
  </td>
)
