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
  [Type in LoggedEvent['type']]?: (r: Stage07Memory, event: Extract<LoggedEvent, { type: Type }>) => void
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
  policy(r, { override, effective }) {
    r.override = override
    r.testedWith = effective
  },
  carry(r, { reasons }) {
    r.carry = new Map(Object.entries(reasons))
  },
  review_carry(r, { meta, previous }) {
    r.reviewCarry = { meta, previous }
  },
  commit(r, { sha, branch }) {
    r.commit = { sha, branch }
  },
  'check-start'(r, { key, attempt, ts }) {
    const row = rowOf(r, key)
    // Whatever it showed before, it says nothing of the code as it is now.
    if (row) {
      row.attempt = attempt
      row.startedAt = ts
      row.code = null
      row.output = null
    }
  },
  check(r, { key, tool, sub, output, config, attempt, costUsd, review, code, blind, lost }) {
    const row = rowOf(r, key)
    if (!row) return
    const spent = { costUsd: row.costUsd + costUsd }
    const known = { blind: blind ?? [], lost: lost ?? (blind?.length ? row.lost : []) }
    Object.assign(row, { tool, sub, output, config, attempt, code, ...known, ...spent })
    if (review) row.review = review
    if (!blind?.length) notMended(r, row)
  },
  left(r, { files }) {
    r.left = files
  },
  'fix-start'(r, { findingId, taskId }) {
    r.fixes.set(findingId, { ...blankFix(taskId), costUsd: r.fixes.get(findingId)?.costUsd ?? 0 })
  },
  fix(r, { findingId, taskId, outcome, commit, reason, way, costUsd, left }) {
    r.left = left ?? []
    const known = r.fixes.get(findingId) ?? blankFix(taskId)
    r.fixes.set(findingId, {
      status: outcome === 'stopped' ? 'failed' : outcome,
      taskId: taskId ?? known.taskId,
      commit,
      reason: outcome === 'stopped' ? STOPPED_FIX : reason,
      way: way === undefined ? wayOf(failureInWords(reason ?? '')) : way,
      costUsd: known.costUsd + costUsd,
    })
  },
  dismissed(r, { findingId, reason, resolvedBy, resolvedAt }) {
    const finding = findingIn(r, findingId)?.finding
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

export function fold(r: Stage07Memory, line: LogLine): void {
  if (line.run !== newestRun(r)?.number) return
  const event = eventOf(line) as LoggedEvent | null
  if (!event) return
  const logged = { ...event, runNumber: line.run, ts: line.at }
  r.events.push(logged)
  const handler = HANDLERS[event.type] as ((r: Stage07Memory, event: LoggedEvent) => void) | undefined
  handler?.(r, logged)
}
