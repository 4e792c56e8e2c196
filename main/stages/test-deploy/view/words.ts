import { pad2 } from '../../../../common/texts'

// Short texts that the view is made of.

const LONGEST = 80

/** "ECONNREFUSED 10.0.0.5:22", or the beginning of the text. */
export function shortError(error: string): string {
  const [, code, where = ''] = /\b(E[A-Z]{3}[A-Z_]*)\b(?:\s+([\w.:[\]-]+))?/.exec(error) ?? []
  if (code) return `${code} ${where}`.trim().replace(/[.:]+$/, '')
  return error.length > LONGEST ? `${error.slice(0, LONGEST - 3)}…` : error
}

/** "Docker, Cloudflare and Playwright" */
export const andList = (names: readonly string[]): string => new Intl.ListFormat('en-GB').format(names)

const MOST_NAMES = 4

/** "A, B, C, D and 2 more" */
export function namesText(names: readonly string[]): string {
  const more = names.length - MOST_NAMES
  return names.slice(0, MOST_NAMES).join(', ') + (more > 0 ? ` and ${more} more` : '')
}

/** "14:03" */
const clock = (at: Date): string => `${pad2(at.getHours())}:${pad2(at.getMinutes())}`

const day = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' })

const isToday = (at: Date): boolean => at.toDateString() === new Date().toDateString()

/** "14:03 today", "14:03 on Jan 3" */
export function sinceText(iso: string): string {
  const at = new Date(iso)
  return `${clock(at)} ${isToday(at) ? 'today' : `on ${day.format(at)}`}`
}

/** "at 14:03", "on Jan 3" */
export function atText(iso: string): string {
  const at = new Date(iso)
  return isToday(at) ? `at ${clock(at)}` : `on ${day.format(at)}`
}

/** "shop-test" */
export const firstLabel = (hostname: string): string => hostname.split('.')[0] ?? ''
