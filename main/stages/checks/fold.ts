// Applies the events of the newest run's log to the record. Whoever runs the checks only writes events, so the record comes about in
// the same way while they run and after a restart.

import { eventOf, type LogLine } from '../common/log'
import { newestRun } from '../common/record'
import type { CheckState } from './definition'
import type { Stage07Memory } from './memory'
import type { FixState, LoggedEvent } from './records'
import { findingIn, rowOf } from './rows'

type Handlers = {
  [Type in LoggedEvent['type']]?: (record: Stage07Memory, event: Extract<LoggedEvent, { type: Type }>) => void
}

export const CUT_OFF_FIX = 'Interrupted (the app quit).'
export const STOPPED_FIX = 'Stopped before it finished.'

const newFix = (taskId: string | null): FixState => ({
  status: 'running',
  taskId,
  commit: null,
  reason: null,
  way: null,
  costUsd: 0,
})

const HANDLERS: Handlers = {
  policy(record, { override, effective }) {
    record.override = override
    record.testedWith = effective
  },
  /** Why findings were dismissed in earlier runs: they stay so in this one. */
  carry(record, { reasons }) {
    record.carry = new Map(Object.entries(reasons))
  },
  /** The last review of an earlier run, which the next one goes on from. */
  review_carry(record, { meta, previous }) {
    record.reviewCarry = { meta, previous }
  },
  commit(record, { sha, branch }) {
    record.commit = { sha, branch }
  },
  'check-start'(record, { key, attempt, ts }) {
    const row = rowOf(record, key)
    if (!row) return
    row.attempt = attempt
    row.startedAt = ts
    // These belong to the attempt before, which may have seen other code.
    row.code = null
    row.output = null
  },
  check(
    record,
    { key, tool, sub, output, config, attempt, costUsd, review, code, isOfProduct, blind, lost },
  ) {
    const row = rowOf(record, key)
    if (!row) return
    // `blind` has the findings of a check that couldn't look at the code. They only say why, as "Docker isn’t running".
    const hadNoResult = Boolean(blind?.length)
    row.tool = tool
    row.sub = sub
    row.output = output
    row.config = config
    row.attempt = attempt
    row.code = code
    row.isOfProduct = isOfProduct ?? false
    row.provisional = blind ?? []
    if (lost) row.lostTests = lost
    else if (!hadNoResult) row.lostTests = []
    row.costUsd += costUsd
    if (review) row.review = review
    if (!hadNoResult) noteFailedFixes(record, row)
  },
  /** The user has said which of their files belong to the product, and the code has another digest by that. */
  chosen({ checks }, { from, to }) {
    for (const row of checks) {
      if (row.code === from && !row.isOfProduct) row.code = to
    }
  },
  /** Files that a stopped fix has left changed. */
  left(record, { files }) {
    record.leftFiles = files
  },
  'fix-start'(record, { findingId, taskId }) {
    record.fixes.set(findingId, { ...newFix(taskId), costUsd: record.fixes.get(findingId)?.costUsd ?? 0 })
  },
  fix(record, { findingId, taskId, outcome, commit, reason, way, costUsd, left }) {
    record.leftFiles = left ?? []
    const oldFix = record.fixes.get(findingId) ?? newFix(taskId)
    record.fixes.set(findingId, {
      status: outcome === 'stopped' ? 'failed' : outcome,
      taskId: taskId ?? oldFix.taskId,
      commit,
      reason: outcome === 'stopped' ? STOPPED_FIX : reason,
      way,
      costUsd: oldFix.costUsd + costUsd,
    })
  },
  dismissed(record, { findingId, reason, resolvedBy, resolvedAt }) {
    const finding = findingIn(record, findingId)?.finding
    if (finding?.resolution !== 'open') return
    finding.resolution = 'dismissed'
    finding.resolutionReason = reason
    finding.autoDismissed = false
    finding.resolvedBy = resolvedBy
    finding.resolvedAt = resolvedAt
  },
}

/** The check has run again after the fixes. Where a finding is still open, its fix gets the reason why it didn't help. */
function noteFailedFixes({ fixes }: Stage07Memory, { def, findings, lostTests }: CheckState): void {
  for (const { id, resolution } of findings) {
    const fix = fixes.get(id)
    if (resolution === 'open' && fix?.status === 'done') {
      fixes.set(id, {
        ...fix,
        reason: lostTests.includes(id) ? 'The test no longer runs.' : `${def.name} still finds it.`,
      })
    }
  }
}

/** Applies one line of a log to the record. Lines of earlier runs are passed over. */
export function fold(record: Stage07Memory, line: LogLine): void {
  if (line.run !== newestRun(record)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const logged = { ...event, runNumber: line.run, ts: line.at }
  record.events.push(logged)
  const handler = HANDLERS[event.type] as ((record: Stage07Memory, event: LoggedEvent) => void) | undefined
  handler?.(record, logged)
}
