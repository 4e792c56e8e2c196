/** What agents and people took for each stage, against the man-hours that a human team was estimated to need. */
import { TrendingDown, TrendingUp } from 'lucide-react'
import type { AgentMetrics } from '../../../../main/pipeline/records'
import { pad2 } from '../../../ui/format'
import { Card, ChartHead, Icon } from '../../../ui/kit'
import { formatHours, formatPct, formatWholeUsd, savedTone, TEXT_TONE } from '../figures'
import styles from './delivery-card.module.css'
import { deliverySummary } from './delivery-summary'
import { DeliveryTable } from './delivery-table'

/**
 * Serves as both the visible heading and the accessible name of the card, so the two stay the
 * same.
 */
const TITLE = 'Agentic delivery vs. man-hour estimate'

type Summary = ReturnType<typeof deliverySummary>

/**
 * The summary is computed once here and handed to the sums and to the table, so both show the same
 * totals and the table's bars get their scale from the same stages. The two flags decide
 * separately whether estimates and actual figures are shown, since either can be there without the
 * other.
 */
export function DeliveryCard({ delivery }: Pick<AgentMetrics, 'delivery'>) {
  const { stages, source, hourlyRateUsd, iteration } = delivery
  const summary = deliverySummary(delivery)
  // Whether there is an estimate depends on the source alone, not on the hours. Without this flag,
  // the sum of stages that have no estimate would read as "0.0 h".
  const hasEstimate = source !== null
  // One listed stage is enough, even if it took no time yet. Its zeros are then shown as known
  // figures, and the table takes the place of the text.
  const hasRun = stages.length > 0
  // A sum without any figures in it isn't 0, but unknown.
  const hours = (amount: number, isKnown: boolean) => formatHours(isKnown ? amount : null)
  // Same rule as for hours: the summary's cost is 0 when there is nothing to add up, so null is
  // passed on in its place.
  const dollars = (amount: number, isKnown: boolean) => formatWholeUsd(isKnown ? amount : null)
  return (
    <Card aria-label={TITLE} className={styles.card}>
      <ChartHead
        title={TITLE}
        note="What each stage was estimated to take a human team, against what it actually took with agents"
        legend={[
          { label: 'Estimate', tone: 'ghost' },
          { label: 'Agent runtime', tone: 'accent' },
          { label: 'Human review', tone: 'inverse' },
        ]}
      />
      <div className={styles.body}>
        <div className={styles.sums}>
          <TimeSaved {...summary} hasEstimate={hasEstimate} />
          <Sum
            rows={[
              ['Estimated man-hours', hours(summary.estimateHours, hasEstimate)],
              ['Agent runtime', hours(summary.agentHours, hasRun)],
              ['Human review & fixes', hours(summary.humanHours, hasRun)],
              ['Actual total', hours(summary.actualHours, hasRun)],
            ]}
          />
          <Sum
            rows={[
              ['Estimated cost', dollars(summary.estimatedCost, hasEstimate)],
              ['Agent spend', dollars(summary.agentCost, hasRun)],
              ['People cost', dollars(summary.peopleCost, hasRun)],
              ['Actual total', dollars(summary.actualCost, hasRun)],
            ]}
          />
        </div>
        {hasRun ? (
          <DeliveryTable stages={stages} summary={summary} hasEstimate={hasEstimate} />
        ) : (
          <p className={styles.none}>
            No stage has run yet. Each one shows up here with the time agents and people spent on it.
          </p>
        )}
      </div>
      <p className={styles.footnote}>
        {source
          ? `Estimates from the Stage ${pad2(source.stageNumber)} phase breakdown.`
          : 'No estimate yet: the phase breakdown stage estimates every stage when it plans the build.'}
        {iteration && ` Iteration ${iteration} alone.`}
        {` People cost at a ${formatWholeUsd(hourlyRateUsd)}/h blended rate.`}
        {summary.partial && ' Time saved counts approved stages only.'}
      </p>
    </Card>
  )
}

/**
 * savedHours and savedShare are both null until an approved stage has an estimate, so the big
 * figure is a dash just when the line below gives the reason. For 10 estimated hours and 2.5
 * actual ones, it reads "7.5 h" above "75.0% under estimate · 4.0× faster".
 */
function TimeSaved({ savedHours, hasEstimate, ...summary }: Summary & { hasEstimate: boolean }) {
  const { savedShare, speedup } = summary
  return (
    <div>
      <div className={styles.label}>Time saved</div>
      <div className={styles.saved}>{formatHours(savedHours)}</div>
      <div className={styles.label}>
        {savedShare === null &&
          (hasEstimate ? 'Once a stage with an estimate is approved' : 'No estimate yet')}
        {savedShare !== null && <SavedShare share={savedShare} speedup={speedup} />}
      </div>
    </div>
  )
}

/** "32.5% under estimate · 1.5× faster". A negative share means that the work took longer than estimated. */
function SavedShare({ share, speedup }: { share: number; speedup: number | null }) {
  // The word "under" or "over" carries the sign, so the percentage is printed without it. A share
  // of exactly 0 counts as under. With 2 hours estimated and 3 taken, the share is -0.5, which
  // reads "50.0% over estimate". The speedup of 0.67 is then left out, as it also is when it is
  // null because the approved stages took no time at all.
  const isUnder = share >= 0
  return (
    <>
      <span data-tone={TEXT_TONE[savedTone(share)]} className={styles.share}>
        <Icon icon={isUnder ? TrendingDown : TrendingUp} size={12} />
        {`${formatPct(Math.abs(share), 1)} ${isUnder ? 'under' : 'over'} estimate`}
      </span>
      {speedup !== null && speedup >= 1 && ` · ${speedup.toFixed(1)}× faster`}
    </>
  )
}

/** The last row has the sum of the others. */
const Sum = ({ rows }: { rows: [label: string, value: string][] }) => (
  <dl className={styles.sum}>
    {rows.map(([label, value]) => (
      <div key={label} className={styles.row}>
        <dt>{label}</dt>
        <dd>{value}</dd>
      </div>
    ))}
  </dl>
)
