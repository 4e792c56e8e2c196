/** How the hours and days of the runs chart are called, by the clock that they were counted by. */
import type { MetricsPeriod } from '../../../../main/pipeline/records'

type Pattern = [locale: string, options: Intl.DateTimeFormatOptions]

const HOUR: Record<'label' | 'title', Pattern> = {
  label: ['en-GB', { hour: '2-digit', hourCycle: 'h23' }],
  title: ['en-US', { weekday: 'short', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }],
}
const DAY: typeof HOUR = {
  label: ['en-US', { day: 'numeric' }],
  title: ['en-US', { weekday: 'short', month: 'short', day: 'numeric' }],
}

/** Undefined, which is this computer's zone, for one that it doesn't know. */
export function safeZone(timeZone: string): string | undefined {
  try {
    return new Intl.DateTimeFormat('en-US', { timeZone }).resolvedOptions().timeZone
  } catch {
    return undefined
  }
}

export function bucketWords(period: MetricsPeriod, zone: string) {
  const timeZone = safeZone(zone)
  const { label, title } = period === '24h' ? HOUR : DAY
  const worded = ([locale, options]: Pattern) => {
    const format = new Intl.DateTimeFormat(locale, { ...options, timeZone })
    return (start: string) => format.format(new Date(start))
  }
  return { label: worded(label), title: worded(title) }
}

/** Under many bars only every second one has its label, never the last. */
export const isLabelled = (index: number, count: number) => !isDense(count) || index % 2 === count % 2
export const isDense = (count: number) => count > 16
