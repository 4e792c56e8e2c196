/** The six figures on top, each beside what it was in the period before. */
import { TrendingDown, TrendingUp } from 'lucide-react'
import type { AgentMetrics, MetricsPeriod } from '../../../../main/pipeline/records'
import { formatCount, formatDuration, formatTokens, formatUsd } from '../../../ui/format'
import { KpiTile, StatStrip } from '../../../ui/kit'
import { type DeltaKind, delta, formatPct, TEXT_TONE } from '../figures'
import styles from './kpi-strip.module.css'

type Kpis = AgentMetrics['kpis']
/**
 * Ties a figure to its wording and to how its change is judged. A new figure on the strip needs
 * only another entry of this kind.
 */
interface Tile {
  /**
   * Also the React key of the tile, so a figure can be listed only once.
   */
  figure: keyof Kpis
  label: string
  format: (value: number | null) => string
  /** How a change is told: in percent of the value before, in points, as a duration or as a number. */
  deltaKind: DeltaKind
  /** The direction that is good. Null when neither is. */
  better: 'up' | 'down' | null
}

/**
 * The tiles appear in this order, and the strip takes its number of columns from the length.
 * Tokens and cost have no good direction: more of them may just mean more work, so their change
 * stays neutral.
 */
const TILES: Tile[] = [
  {
    figure: 'tasksCompleted',
    label: 'Tasks completed',
    format: formatCount,
    deltaKind: 'percent',
    better: 'up',
  },
  {
    figure: 'successRate',
    label: 'Success rate',
    // One digit after the point, so that 0.925 reads "92.5%" and a change of less than a point
    // still shows.
    format: rate => formatPct(rate, 1),
    deltaKind: 'points',
    better: 'up',
  },
  {
    figure: 'avgTaskDurationMs',
    label: 'Avg. task duration',
    format: formatDuration,
    deltaKind: 'duration',
    better: 'down',
  },
  {
    figure: 'tokens',
    label: 'Tokens used',
    format: formatTokens,
    deltaKind: 'percent',
    better: null,
  },
  {
    figure: 'costUsd',
    label: 'Agent cost',
    format: cost => formatUsd(cost),
    deltaKind: 'percent',
    better: null,
  },
  {
    figure: 'humanInterventions',
    label: 'Human interventions',
    format: formatCount,
    deltaKind: 'count',
    better: 'down',
  },
]

/**
 * The icon follows the direction of the number, not whether that is good. No change counts as up,
 * in line with its text "+0". Without a comparison there is no icon.
 */
function trendIcon(change: ReturnType<typeof delta>) {
  if (!change) return undefined
  return change.up ? TrendingUp : TrendingDown
}

export const KpiStrip = ({ kpis, period }: { kpis: Kpis; period: MetricsPeriod }) => (
  <StatStrip columns={TILES.length}>
    {TILES.map(({ figure, label, format, deltaKind, better }) => {
      // Null when either period has no value, or when a percentage would be of 0. The tile then
      // shows a dash in a neutral tone. For 173 tasks after 154 it is "+12.3%", up and good.
      const change = delta(kpis[figure], deltaKind, better)
      return (
        <KpiTile
          key={figure}
          className={styles.tile}
          label={label}
          value={format(kpis[figure].value)}
          delta={change?.text ?? '—'}
          deltaTone={TEXT_TONE[change?.tone ?? 'neutral']}
          deltaIcon={trendIcon(change)}
          context={`vs prev. ${period}`}
        />
      )
    })}
  </StatStrip>
)
