/** How every card words figures and their changes, and which of them count as good or bad. */
import type { Kpi, MetricsPeriod } from '../../../main/pipeline/records'
import { formatCount, formatDuration, formatUsd } from '../../ui/format'

type Amount = number | null | undefined

export const PERIOD_DAYS: Record<MetricsPeriod, string> = {
  '24h': '24 hours',
  '7d': '7 days',
  '14d': '14 days',
  '30d': '30 days',
}

/** "12.5 h" */
export const formatHours = (hours: Amount) => (hours == null ? '—' : `${fixed(hours, 1)} h`)

/** "$1,235", without cents */
export const formatWholeUsd = (amount: number | null) => formatUsd(amount, { whole: true })

/** 0.925 → "93%", or with one digit "92.5%" */
export const formatPct = (share: Amount, digits = 0) =>
  share == null ? '—' : `${fixed(share * 100, digits)}%`

/** Like `toFixed`, but a small negative number becomes "0" and not "-0". */
const fixed = (number: number, digits: number) => (Number(number.toFixed(digits)) + 0).toFixed(digits)

type Judgement = 'good' | 'warn' | 'bad' | 'neutral'

export const TEXT_TONE = { good: 'success', warn: 'warning', bad: 'danger', neutral: 'neutral' } as const
export const BAR_TONE = { ...TEXT_TONE, neutral: 'accent' } as const

/** Judges the share of runs that succeeded. */
export const rateTone = (share: number | null) => judgementOf(share, { goodFrom: 0.85, fairFrom: 0.75 })
/** Judges the share of the estimated time that wasn't needed. It is negative when the work took longer. */
export const savedTone = (share: number | null) => judgementOf(share, { goodFrom: 0.75, fairFrom: 0 })

interface Thresholds {
  goodFrom: number
  fairFrom: number
}

function judgementOf(share: number | null, { goodFrom, fairFrom }: Thresholds): Judgement {
  if (share === null) return 'neutral'
  if (share >= goodFrom) return 'good'
  return share >= fairFrom ? 'warn' : 'bad'
}

export type DeltaKind = 'percent' | 'points' | 'duration' | 'count'

interface Delta {
  text: string
  up: boolean
  tone: Judgement
}

/** The change since the period before. `better` is the direction that is good, or null when neither is. */
export function delta({ value, previous }: Kpi, kind: DeltaKind, better: 'up' | 'down' | null): Delta | null {
  if (value === null || previous === null) return null
  // There are no percent of 0.
  if (kind === 'percent' && previous === 0) return null

  const change = value - previous
  const up = change >= 0
  const judgement = (better === 'up') === up ? 'good' : 'bad'
  return {
    text: (up ? '+' : '-') + DELTA_FORMAT[kind](Math.abs(change), previous),
    up,
    tone: better === null || change === 0 ? 'neutral' : judgement,
  }
}

const DELTA_FORMAT: Record<DeltaKind, (change: number, previous: number) => string> = {
  percent: (change, previous) => formatPct(change / previous, 1),
  points: change => `${(change * 100).toFixed(1)} pts`,
  duration: formatDuration,
  count: formatCount,
}
