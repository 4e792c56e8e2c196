/** Stage by stage: the hours that were estimated, and those that agents and people took. */
import type { DeliveryStage } from '../../../../main/pipeline/records'
import { formatUsd, pad2 } from '../../../ui/format'
import { cx } from '../../../ui/kit'
import { formatHours, formatPct, savedTone, TEXT_TONE } from '../figures'
import { actualHours, type deliverySummary, savedShareOf } from './delivery-summary'
import styles from './delivery-table.module.css'

interface DeliveryTableProps {
  stages: readonly DeliveryStage[]
  summary: ReturnType<typeof deliverySummary>
  estimated: boolean
}

export function DeliveryTable({ stages, summary, estimated }: DeliveryTableProps) {
  const actual = `${formatUsd(summary.actualCost, true)} actual`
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
          <td className={styles.hours}>{formatHours(estimated ? summary.estimateHours : null)}</td>
          <td className={styles.hours}>{formatHours(summary.agentHours)}</td>
          <td className={styles.hours}>{formatHours(summary.humanHours)}</td>
          <td className={styles.bars}>
            {estimated ? `${formatUsd(summary.estimatedCost, true)} estimated → ${actual}` : actual}
          </td>
          <Saved share={summary.savedShare} />
        </tr>
      </tfoot>
    </table>
  )
}

function Row({ stage, scale }: { stage: DeliveryStage; scale: number }) {
  const { stageNumber, name, estimateHours, agentHours, humanHours, completed } = stage
  const actual = actualHours(stage)
  const told = !completed
    ? 'Not approved yet: what it took so far'
    : estimateHours
      ? `${formatHours(actual)} of ${formatHours(estimateHours)} estimated`
      : 'No estimate for this stage'
  return (
    <tr title={told} className={cx(actual === 0 && styles.idle)}>
      <td>
        <div className={styles.place}>
          <span className={styles.number}>{pad2(stageNumber)}</span>
          <span title={`${name} · ${told}`} className={styles.name}>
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

/** Each part is as long as its share of what the whole column stands for. */
const Bar = ({ scale, parts }: { scale: number; parts: [of: string, hours: number][] }) => (
  <div className={styles.bar}>
    {parts.map(
      ([of, hours]) =>
        hours > 0 && <div key={of} className={styles[of]} style={{ width: `${(hours / scale) * 100}%` }} />,
    )}
  </div>
)

const Saved = ({ share }: { share: number | null }) => (
  <td data-tone={share === null ? 'muted' : TEXT_TONE[savedTone(share)]} className={styles.saved}>
    {formatPct(share)}
  </td>
)
