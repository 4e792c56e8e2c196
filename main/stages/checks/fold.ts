// What the newest run's log tells becomes the rows' details and the fixes. The driver only writes events: what it does is seen
// at once by the same way that it is read again after a restart.

import { wayOf } from '../../core/result'
import { failureInWords } from '../../pipeline'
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

const blankFix = (taskId: string | null): FixState => ({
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
  carry(record, { reasons }) {
    record.carry = new Map(Object.entries(reasons))
  },
  review_carry(record, { meta, previous }) {
    record.reviewCarry = { meta, previous }
  },
  commit(record, { sha, branch }) {
    record.commit = { sha, branch }
  },
  'check-start'(record, { key, attempt, ts }) {
    const row = rowOf(record, key)
    // Whatever it showed before, it says nothing of the code as it is now.
    if (row) {
      row.attempt = attempt
      row.startedAt = ts
      row.code = null
      row.output = null
    }
  },
  check(record, { key, tool, sub, output, config, attempt, costUsd, review, code, blind, lost }) {
    const row = rowOf(record, key)
    if (!row) return
    const spent = { costUsd: row.costUsd + costUsd }
    const known = { blind: blind ?? [], lost: lost ?? (blind?.length ? row.lost : []) }
    Object.assign(row, { tool, sub, output, config, attempt, code, ...known, ...spent })
    if (review) row.review = review
    if (!blind?.length) notMended(record, row)
  },
  left(record, { files }) {
    record.left = files
  },
  'fix-start'(record, { findingId, taskId }) {
    record.fixes.set(findingId, { ...blankFix(taskId), costUsd: record.fixes.get(findingId)?.costUsd ?? 0 })
  },
  fix(record, { findingId, taskId, outcome, commit, reason, way, costUsd, left }) {
    record.left = left ?? []
    const known = record.fixes.get(findingId) ?? blankFix(taskId)
    record.fixes.set(findingId, {
      status: outcome === 'stopped' ? 'failed' : outcome,
      taskId: taskId ?? known.taskId,
      commit,
      reason: outcome === 'stopped' ? STOPPED_FIX : reason,
      way: way === undefined ? wayOf(failureInWords(reason ?? '')) : way,
      costUsd: known.costUsd + costUsd,
    })
  },
  dismissed(record, { findingId, reason, resolvedBy, resolvedAt }) {
    const finding = findingIn(record, findingId)?.finding
    if (finding?.resolution !== 'open') return
    const settled = { resolution: 'dismissed', resolutionReason: reason, autoDismissed: false } as const
    Object.assign(finding, { ...settled, resolvedBy, resolvedAt })
  },
}

/** The check has looked again, and the finding is still there. */
function notMended({ fixes }: Stage07Memory, { def, findings, lost }: CheckState): void {
  for (const { id, resolution } of findings) {
    const fix = fixes.get(id)
    if (resolution === 'open' && fix?.status === 'done') {
      fixes.set(id, {
        ...fix,
        reason: lost.includes(id) ? 'The test no longer runs.' : `${def.name} still finds it.`,
      })
    }
  }
}

export function fold(record: Stage07Memory, line: LogLine): void {
  if (line.run !== newestRun(record)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const logged = { ...event, runNumber: line.run, ts: line.at }
  record.events.push(logged)
  const handler = HANDLERS[event.type] as ((record: Stage07Memory, event: LoggedEvent) => void) | undefined
  handler?.(record, logged)
}
