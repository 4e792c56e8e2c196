// When the release server is asked next: usually a day after it has answered.
// After failures it is asked sooner, and then less and less often.

import type { UpdateChannel } from './records'

interface ScheduleInput {
  now: number
  channel: UpdateChannel
  installedVersion: string
  intervalMs: number
  failureRetryMs: number
  lastSuccess: { at: string; channel: UpdateChannel; installedVersion: string } | null
  failures: { count: number; at: string } | null
}

/** Times that lie further in the future than this don't count: the clock was wrong when they were noted. */
const CLOCK_SLACK_MS = 60_000

/** In milliseconds since 1970. It may lie in the past: then a check is due. */
export function nextCheckAt(input: ScheduleInput): number {
  const { now, intervalMs, lastSuccess, failures } = input
  const succeededAt = isFresh(input) ? Date.parse(lastSuccess!.at) : null
  const due = succeededAt === null ? now : succeededAt + intervalMs

  const failedAt = failures ? Date.parse(failures.at) : Number.NaN
  if (Number.isNaN(failedAt) || failedAt > now + CLOCK_SLACK_MS) return due
  if (succeededAt !== null && failedAt <= succeededAt) return due
  return Math.max(due, failedAt + failureBackoffMs(input))
}

/** Whether the last successful check still counts: it was for this channel and this version. */
function isFresh({ now, channel, installedVersion, lastSuccess }: ScheduleInput): boolean {
  if (lastSuccess?.channel !== channel || lastSuccess.installedVersion !== installedVersion) return false
  return Date.parse(lastSuccess.at) <= now + CLOCK_SLACK_MS
}

const failureBackoffMs = ({ failures, failureRetryMs, intervalMs }: ScheduleInput): number =>
  Math.min(intervalMs, failureRetryMs * 2 ** (Math.max(1, failures?.count ?? 1) - 1))
