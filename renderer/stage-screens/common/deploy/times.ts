/** Times as a narrow list shows them: those of today without the date. */
import { formatDateTime } from '../../../ui/format'

/** 09:05 */
export const hhmm = (at: string) => formatDateTime(at, { withYear: false }).split(' ').at(-1)!

export const isToday = (at: string, now = Date.now()) =>
  new Date(at).toDateString() === new Date(now).toDateString()

/** “today 14:05”, “Mar 2 11:15” */
export const dayOrTime = (at: string) =>
  isToday(at) ? `today ${hhmm(at)}` : formatDateTime(at, { withYear: false })
