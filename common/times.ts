// Dates and clocks in words, the same on every screen, in every log and in every document. Clocks have 24 hours, but for the
// end of a usage limit.

/** ISO text; what is missing or can't be read is a dash. */
export type Time = string | null | undefined

/** A formatter made once, when it is first used: making one costs more than a hundred uses. Midnight is 00, not 24. */
export function pattern(options: Intl.DateTimeFormatOptions) {
  let format: Intl.DateTimeFormat | undefined
  return (time: Time) => {
    const at = Date.parse(time ?? '')
    format ??= new Intl.DateTimeFormat('en-US', { hourCycle: 'h23', ...options })
    return Number.isNaN(at) ? '—' : format.format(at).replaceAll('\u202f', ' ')
  }
}

const DAY = { month: 'short', day: 'numeric' } as const
const CLOCK = { hour: '2-digit', minute: '2-digit' } as const

const shortDay = pattern(DAY)
const dayWithYear = pattern({ ...DAY, year: 'numeric' })
/** 09:05 */
export const clock = pattern(CLOCK)
const dayAndClock = pattern({ ...DAY, ...CLOCK })
const dayYearAndClock = pattern({ ...DAY, ...CLOCK, year: 'numeric' })

/** Mar 5; Mar 5, 2026 */
export const formatDate = (time: Time, { withYear = false } = {}) =>
  withYear ? dayWithYear(time) : shortDay(time)

/** Mar 5, 2026 14:07; Mar 5 14:07 */
export function formatDateTime(time: Time, { withYear = true } = {}) {
  const day = formatDate(time, { withYear })
  return day === '—' ? day : `${day} ${clock(time)}`
}

/** Mar 5, 14:07; Mar 5, 2026, 14:07 */
export const formatWhen = (time: Time, { withYear = false } = {}) =>
  withYear ? dayYearAndClock(time) : dayAndClock(time)

/** The end of a usage limit: Mar 5, 2:07 PM */
export const formatReset = pattern({ ...DAY, hour: 'numeric', minute: '2-digit', hourCycle: 'h12' })

/** 09:05:03 */
export const clockWithSeconds = pattern({ ...CLOCK, second: '2-digit' })
