/** When a SonarQube token expires, in words. */
import { counted, formatDate } from '../../../ui/format'

const DAY_MS = 86_400_000
/** The user is warned when a token has so many days left. */
const SOON_DAYS = 7
/** Dates that are further away are shown with their year. */
const YEAR_FROM_DAYS = 300

export function expiryOf(tokenExpiry: string | null, now = Date.now()): { text: string; soon: boolean } {
  if (!tokenExpiry) return { text: 'no expiry reported', soon: false }
  const timeLeft = Date.parse(tokenExpiry) - now
  const days = Math.ceil(timeLeft / DAY_MS)
  const date = formatDate(tokenExpiry, { withYear: days > YEAR_FROM_DAYS })
  if (timeLeft <= 0) return { text: `expired ${date}`, soon: true }
  return { text: `expires ${date} (in ${counted(days, 'day')})`, soon: days <= SOON_DAYS }
}
