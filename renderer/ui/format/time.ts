/**
 * Dates, ages and durations in words. Several look alike and differ in a detail: each belongs to its screens.
 * Times are ISO texts. One that is missing or can't be read becomes a dash, unless a function says otherwise.
 */
import { clock, formatDate, pattern, type Time } from '../../../common/times'
import { pad2 } from './numbers'

export { clockWithSeconds, formatDate, formatDateTime, formatReset, formatWhen } from '../../../common/times'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** Milliseconds since 1970; NaN for a time that is missing or can't be read. */
const parse = (time: Time) => Date.parse(time ?? '')

const weekday = pattern({ weekday: 'short' })
const wholeWeekday = pattern({ weekday: 'long' })

/** Jan 5, 03:04:05 PM */
export const when = pattern({
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h12',
})

/** 9:05; nothing when it can't be read. */
export const clockTime = (time: Time) => (Number.isNaN(parse(time)) ? '' : clock(time).replace(/^0/, ''))

/** just now; 5 min ago; 2 h ago; 3 d ago; the date. Each unit is rounded from the one before. */
export function relativeTime(time: Time, now = Date.now()) {
  return ageInWords(time, now, { now: 'just now', minutes: ' min ago', hours: ' h ago', days: ' d ago' })
}

/** now; 5m; 2h; 3d; the date. */
export function compactRelativeTime(time: Time, now = Date.now()) {
  return ageInWords(time, now, { now: 'now', minutes: 'm', hours: 'h', days: 'd' })
}

function ageInWords(time: Time, now: number, words: Record<'now' | 'minutes' | 'hours' | 'days', string>) {
  const timeMs = parse(time)
  if (Number.isNaN(timeMs)) return '—'
  const minutes = Math.round((now - timeMs) / MINUTE)
  if (minutes < 1) return words.now
  if (minutes < 60) return minutes + words.minutes
  const hours = Math.round(minutes / 60)
  if (hours < 24) return hours + words.hours
  const days = Math.round(hours / 24)
  return days < 30 ? days + words.days : formatDate(time, { withYear: true })
}

/** just now; 59m ago; 23h ago; Mar 5. Rounded down. */
export function updatedLabel(time: Time, now = Date.now()) {
  const ageMs = now - parse(time)
  if (ageMs < MINUTE) return 'just now'
  if (ageMs < HOUR) return `${Math.floor(ageMs / MINUTE)}m ago`
  if (ageMs < 24 * HOUR) return `${Math.floor(ageMs / HOUR)}h ago`
  return formatDate(time)
}

/** How many midnights lie between two times. A day of 23 or 25 hours, when the clocks change, counts as one, too. */
export function daysBetween(then: number, now: number) {
  const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)
  return Math.round((midnight(now) - midnight(then)) / (24 * HOUR))
}

/** "Yesterday"; "Tue"; "Mar 5" */
const pastDayName = (time: Time, daysBack: number) => {
  if (daysBack === 1) return 'Yesterday'
  if (daysBack < 7) return weekday(time)
  return formatDate(time)
}

/** When a member was last here: now; 5 min ago; 2 h ago; Yesterday; Tue; Mar 5. */
export function lastSeenLabel(time: Time, now = Date.now()) {
  const timeMs = parse(time)
  const ageMs = now - timeMs
  if (Number.isNaN(timeMs)) return '—'
  if (ageMs < MINUTE) return 'now'
  if (ageMs < HOUR) return `${Math.floor(ageMs / MINUTE)} min ago`
  const daysBack = daysBetween(timeMs, now)
  return daysBack === 0 ? `${Math.floor(ageMs / HOUR)} h ago` : pastDayName(time, daysBack)
}

/** When something was last said: 9:05; Yesterday; Tue; Mar 5. Nothing when the time can't be read. */
export function conversationTime(time: Time, now = Date.now()) {
  const timeMs = parse(time)
  if (Number.isNaN(timeMs)) return ''
  const daysBack = daysBetween(timeMs, now)
  return daysBack <= 0 ? clockTime(time) : pastDayName(time, daysBack)
}

/** The day of what was said: Today; Yesterday; Monday; Mar 5; Mar 5, 2024. */
export function dayLabel(time: Time, now = Date.now()) {
  const timeMs = parse(time)
  const daysBack = daysBetween(timeMs, now)
  if (daysBack <= 0) return 'Today'
  if (daysBack === 1) return 'Yesterday'
  if (daysBack < 7) return wholeWeekday(time)
  const isThisYear = new Date(timeMs).getFullYear() === new Date(now).getFullYear()
  return formatDate(time, { withYear: !isThisYear })
}

/** How fresh a list is that follows by itself: Live · updated 12s ago. */
export function liveLabel(updatedAt: number | null | undefined, now = Date.now()) {
  if (updatedAt == null) return 'Live'
  const seconds = Math.max(0, Math.round((now - updatedAt) / 1000))
  const ageText = seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)} min`
  return `Live · updated ${ageText} ago`
}

/** What a finished run took: 42s; 4m 05s; 1h 02m. */
export const formatDuration = (ms: number | null | undefined) =>
  ms == null || !(ms >= 0) || ms === Infinity ? '—' : durationInWords(Math.round(ms / 1000))

/** The time that has passed between two moments: 42s; 4m 05s; 1h 02m. It counts whole seconds, and never shows a dash. */
export const duration = (ms: number) => durationInWords(Math.max(0, Math.floor(ms / 1000)))

function durationInWords(seconds: number) {
  const minutes = Math.floor(seconds / 60)
  if (minutes === 0) return `${seconds}s`
  if (minutes < 60) return `${minutes}m ${pad2(seconds % 60)}s`
  return `${Math.floor(minutes / 60)}h ${pad2(minutes % 60)}m`
}

/** What a short step took: 0.42s; 1.3s. Empty when that isn't known. */
export function seconds(ms: number | null | undefined) {
  if (ms == null) return ''
  return ms < 1000
    ? `${(Math.round(ms / 10) / 100).toFixed(2)}s`
    : `${(Math.round(ms / 100) / 10).toFixed(1)}s`
}
