/** The period that metrics are shown for: one for all projects, kept across restarts. */
import { useState } from 'react'
import type { MetricsPeriod } from '../../../main/pipeline/records'

export const METRICS_PERIODS = ['24h', '7d', '14d', '30d'] as const satisfies MetricsPeriod[]

const KEY = 'plovin:metrics-period'

/** Storage may be off, and may hold what an older version knew. */
function storedPeriod(): MetricsPeriod {
  try {
    const stored = localStorage.getItem(KEY)
    return METRICS_PERIODS.find(period => period === stored) ?? '14d'
  } catch {
    return '14d'
  }
}

export function usePeriod() {
  const [period, setPeriod] = useState(storedPeriod)
  const choose = (next: MetricsPeriod) => {
    setPeriod(next)
    try {
      localStorage.setItem(KEY, next)
    } catch {}
  }
  return [period, choose] as const
}
