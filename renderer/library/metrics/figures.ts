/** How figures, and how they changed, are put in words and judged. The same on every card. */
import type { Kpi, MetricsPeriod } from '../../../main/pipeline/records'
import { formatCount, formatDuration } from '../../ui/format'

type Amount = number | null | undefined

export const PERIOD_DAYS: Record<MetricsPeriod, string> = {
  '24h': '24 hours',
  '7d': '7 days',
  '14d': '14 days',
  '30d': '30 days',
}

/** 12.5 h */
export const formatHours = (hours: Amount) => (hours == null ? '—' : `${fixed(hours, 1)} h`)

/** 0.925 → 93%; with one digit 92.5% */
export const formatPct = (share: Amount, digits = 0) =>
  share == null ? '—' : `${fixed(share * 100, digits)}%`

/** What is rounded to nothing has no sign: 0, never -0. */
const fixed = (number: number, digits: number) => (Number(number.toFixed(digits)) + 0).toFixed(digits)

type Judgement = 'good' | 'warn' | 'bad' | 'neutral'

export const TEXT_TONE = { good: 'success', warn: 'warning', bad: 'danger', neutral: 'neutral' } as const
export const BAR_TONE = { ...TEXT_TONE, neutral: 'accent' } as const

/** How many succeeded. */
export const rateTone = (share: number | null) => judged(share, 0.85, 0.75)
/** How much less it took than estimated. */
export const savedTone = (share: number | null) => judged(share, 0.75, 0)

function judged(share: number | null, good: number, fair: number): Judgement {
  if (share === null) return 'neutral'
  if (share >= good) return 'good'
  return share >= fair ? 'warn' : 'bad'
}

export type DeltaKind = 'percent' | 'points' | 'duration' | 'count'

interface Delta {
  text: string
  up: boolean
  tone: Judgement
}

/** The change since the period before. `better` says which way is good; null: neither. */
export function delta({ value, previous }: Kpi, kind: DeltaKind, better: 'up' | 'down' | null): Delta | null {
  // Nothing is so many percent more than nothing.
  if (value === null || previous === null || (kind === 'percent' && previous === 0)) return null
  const change = value - previous
  const up = change >= 0
  const judgement = (better === 'up') === up ? 'good' : 'bad'
  return {
    text: (up ? '+' : '-') + SIZE[kind](Math.abs(change), previous),
    up,
    tone: better === null || change === 0 ? 'neutral' : judgement,
  }
}

const SIZE: Record<DeltaKind, (change: number, previous: number) => string> = {
  percent: (change, previous) => formatPct(change / previous, 1),
  points: change => `${(change * 100).toFixed(1)} pts`,
  duration: formatDuration,
  count: formatCount,
}
