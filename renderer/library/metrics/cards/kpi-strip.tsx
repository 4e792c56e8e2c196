/** The six figures on top, each beside what it was in the period before. */
import { TrendingDown, TrendingUp } from 'lucide-react'
import type { AgentMetrics, MetricsPeriod } from '../../../../main/pipeline/records'
import { formatCount, formatDuration, formatTokens, formatUsd } from '../../../ui/format'
import { KpiTile, StatStrip } from '../../../ui/kit'
import { type DeltaKind, delta, formatPct, TEXT_TONE } from '../figures'
import styles from './kpi-strip.module.css'

type Kpis = AgentMetrics['kpis']
type Tile = [
  of: keyof Kpis,
  label: string,
  shown: (value: number | null) => string,
  change: DeltaKind,
  better: 'up' | 'down' | null,
]

const TILES: Tile[] = [
  ['tasksCompleted', 'Tasks completed', formatCount, 'percent', 'up'],
  ['successRate', 'Success rate', rate => formatPct(rate, 1), 'points', 'up'],
  ['avgTaskDurationMs', 'Avg. task duration', formatDuration, 'duration', 'down'],
  ['tokens', 'Tokens used', formatTokens, 'percent', null],
  ['costUsd', 'Agent cost', cost => formatUsd(cost), 'percent', null],
  ['humanInterventions', 'Human interventions', formatCount, 'count', 'down'],
]

export const KpiStrip = ({ kpis, period }: { kpis: Kpis; period: MetricsPeriod }) => (
  <StatStrip columns={TILES.length}>
    {TILES.map(([of, label, shown, kind, better]) => {
      const change = delta(kpis[of], kind, better)
      return (
        <KpiTile
          key={of}
          className={styles.tile}
          label={label}
          value={shown(kpis[of].value)}
          delta={change?.text ?? '—'}
          deltaTone={TEXT_TONE[change?.tone ?? 'neutral']}
          deltaIcon={change ? (change.up ? TrendingUp : TrendingDown) : undefined}
          context={`vs prev. ${period}`}
        />
      )
    })}
  </StatStrip>
)
