/** The labels of the hours and days in the runs chart, in the time zone in which they were counted. */
import type { MetricsPeriod } from '../../../../main/pipeline/records'

type Pattern = [locale: string, options: Intl.DateTimeFormatOptions]

/** "label" stands below a bar, as "14" or "3". "title" says more in its tooltip, as "Tue 14:00" or "Tue, Mar 3". */
const HOUR: Record<'label' | 'title', Pattern> = {
  label: ['en-GB', { hour: '2-digit', hourCycle: 'h23' }],
  title: ['en-US', { weekday: 'short', hour: '2-digit', minute: '2-digit', hourCycle: 'h23' }],
}
const DAY: typeof HOUR = {
  label: ['en-US', { day: 'numeric' }],
  title: ['en-US', { weekday: 'short', month: 'short', day: 'numeric' }],
}

/** Undefined for a zone that this computer doesn't know. Dates are then formatted in the computer's own. */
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
  const formatter = ([locale, options]: Pattern) => {
    const format = new Intl.DateTimeFormat(locale, { ...options, timeZone })
    return (start: string) => format.format(new Date(start))
  }
  return { label: formatter(label), title: formatter(title) }
}

/** With many bars, only every second one is labelled, so that the labels have room. The last one isn't. */
export const isLabelled = (index: number, count: number) => !isDense(count) || index % 2 === count % 2
export const isDense = (count: number) => count > 16
