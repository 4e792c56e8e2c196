// Short texts that the view's sentences are made of.

import { someOf } from '../../../../common/texts'
import { clock, formatDate } from '../../../../common/times'

const LONGEST_ERROR = 80

/** "ECONNREFUSED 10.0.0.5:22", or the beginning of the text. */
export function shortError(error: string): string {
  const [, code, where = ''] = /\b(E[A-Z]{3}[A-Z_]*)\b(?:\s+([\w.:[\]-]+))?/.exec(error) ?? []
  if (code) return `${code} ${where}`.trim().replace(/[.:]+$/, '')
  return error.length > LONGEST_ERROR ? `${error.slice(0, LONGEST_ERROR - 3)}…` : error
}

/** "Docker, Cloudflare and Playwright" */
export const andList = (names: readonly string[]): string => new Intl.ListFormat('en-GB').format(names)

/** "A, B, C, D and 2 more" */
export const namesText = (names: readonly string[]): string => someOf(names, 4)

const isToday = (iso: string): boolean => new Date(iso).toDateString() === new Date().toDateString()

/** "14:03 today", "14:03 on Jan 3" */
export const sinceText = (iso: string): string =>
  `${clock(iso)} ${isToday(iso) ? 'today' : `on ${formatDate(iso)}`}`

/** "at 14:03", "on Jan 3" */
export const atText = (iso: string): string => (isToday(iso) ? `at ${clock(iso)}` : `on ${formatDate(iso)}`)

/** "shop-test" */
export const firstLabel = (hostname: string): string => hostname.split('.')[0] ?? ''
