/** The period that metrics are shown for: one for all projects, kept across restarts. */
import { useState } from 'react'
import { METRICS_PERIODS, USUAL_PERIOD } from '../../../common/metrics'
import type { MetricsPeriod } from '../../../main/pipeline/records'

const KEY = 'plovin:metrics-period'

/** Storage may be off, and may hold what an older version knew. */
function storedPeriod(): MetricsPeriod {
  try {
    const stored = localStorage.getItem(KEY)
    return METRICS_PERIODS.find(period => period === stored) ?? USUAL_PERIOD
  } catch {
    return USUAL_PERIOD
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
