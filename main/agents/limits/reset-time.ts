// When a subscription that has reached its usage limit can be used again, as its program words it.

import { timeLeft } from './time-left'

const DAY_MS = 24 * 60 * 60_000
const HOUR_MS = 60 * 60_000
const MINUTE_MS = 60_000

/** A date without a year that has passed by more than this is meant for the next one. */
const STILL_TODAY_MS = 12 * HOUR_MS

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

const WORD = String.raw`\b(?:resets?|try again)\s+`
const ZONE = String.raw`(?:\s*\(([^)]+)\))?`
/** "resets Jan 5, 3pm (America/New_York)", "try again at Jul 3rd, 2030 3:05 PM" */
const DATED = new RegExp(
  String.raw`${WORD}(?:at\s+|on\s+)?([a-z]{3,9})\.?\s+(\d{1,2})(?:st|nd|rd|th)?(?!\d)(?:[,\s]+(\d{4}))?` +
    String.raw`(?:,?\s+(?:at\s+)?(\d{1,2})(?::(\d{2}))?\s*(am|pm)?)?${ZONE}`,
  'i',
)
/** "resets 3pm (Europe/Berlin)" */
const TIME_ONLY = new RegExp(String.raw`${WORD}(?:at\s+)?(\d{1,2})(?::(\d{2}))?\s*(am|pm)\b${ZONE}`, 'i')
/** "resets 15:05 (Europe/Berlin)". The empty group stands where `TIME_ONLY` has "am" or "pm". */
const TIME_OF_24 = new RegExp(String.raw`${WORD}(?:at\s+)?(\d{1,2}):(\d{2})\b()${ZONE}`, 'i')

/** "Claude AI usage limit reached|1719763200" */
const STAMP = /\blimit reached\|(\d{10})(?:\d{3})?\b/i
/** "resets at 2030-07-03T15:05:00Z", "available after 2030-07-03" */
const ISO = new RegExp(
  String.raw`(?:${WORD}|\bavailable\s+(?:again\s+)?)(?:(?:at|on|after|from)\s+)?(\d{4}-\d\d-\d\d(?:[T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:?\d\d)?)?)`,
  'i',
)

/** When the limit ends, in milliseconds since 1970. Null when the text doesn't say. */
export function parseResetAt(error: string, now: number): number | null {
  const exact = STAMP.exec(error)?.[1]
  if (exact) return Number(exact) * 1000
  const iso = Date.parse(ISO.exec(error)?.[1] ?? '')
  if (!Number.isNaN(iso)) return iso
  const left = timeLeft(error)
  // The time left is rounded, and a turn takes longer than seconds.
  if (left !== null) return now + Math.max(left, MINUTE_MS)
  return datedReset(error, now) ?? timeOfDayReset(error, now)
}

function datedReset(error: string, now: number): number | null {
  const [, word = '', day, year, hour, minute, amOrPm, zone] = DATED.exec(error) ?? []
  const month = MONTHS.indexOf(word.slice(0, 3).toLowerCase())
  if (month < 0) return null
  const resetIn = (inYear: number) =>
    fromZoned([inYear, month, Number(day), hourOf(hour, amOrPm), Number(minute ?? 0)], zone)
  if (year) return resetIn(Number(year))
  const thisYear = new Date(now).getFullYear()
  const reset = resetIn(thisYear)
  return reset < now - STILL_TODAY_MS ? resetIn(thisYear + 1) : reset
}

function timeOfDayReset(error: string, now: number): number | null {
  const [found, hour, minute, amOrPm, zone] = TIME_ONLY.exec(error) ?? TIME_OF_24.exec(error) ?? []
  if (!found) return null
  const today = new Date(now)
  const date = [today.getFullYear(), today.getMonth(), today.getDate()] as const
  const resetToday = fromZoned([...date, hourOf(hour, amOrPm), Number(minute ?? 0)], zone)
  return resetToday > now ? resetToday : resetToday + DAY_MS
}

function hourOf(hour = '0', amOrPm?: string): number {
  if (!amOrPm) return Number(hour)
  return (Number(hour) % 12) + (amOrPm.toLowerCase() === 'pm' ? 12 : 0)
}

type WallClock = [year: number, month: number, day: number, hour: number, minute: number]

/**
 * The moment at which clocks in that zone show this time. Without a zone, or with an unknown one, the computer's own is meant. JavaScript
 * only tells what clocks show at a moment, so the moment is found by guessing and correcting.
 */
function fromZoned(clockTime: WallClock, zone?: string): number {
  const local = new Date(...clockTime).getTime()
  if (!zone) return local
  try {
    const target = Date.UTC(...clockTime)
    let guess = target
    for (let step = 0; step < 4; step++) {
      const difference = target - Date.UTC(...wallClock(guess, zone))
      if (!difference) break
      guess += difference
    }
    return guess
  } catch {
    return local
  }
}

function wallClock(time: number, timeZone: string): WallClock {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
  })
  const part = Object.fromEntries(format.formatToParts(time).map(({ type, value }) => [type, Number(value)]))
  return [part.year!, part.month! - 1, part.day!, part.hour!, part.minute!]
}

/** How long such limits usually last. */
const USUAL: [RegExp, number][] = [
  [/monthly/i, 30 * DAY_MS],
  [/extra usage|daily/i, DAY_MS],
  [/\b429\b|rate[ _-]?limit|RESOURCE_EXHAUSTED|resource has been exhausted/i, HOUR_MS],
]

/** For a limit that doesn't say when it ends. */
export const defaultLimitUntil = (error: string, now: number): number =>
  now + (USUAL.find(([words]) => words.test(error))?.[1] ?? 7 * DAY_MS)
