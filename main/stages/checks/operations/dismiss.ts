// People dismiss findings that aren't worth fixing. They can do so while the checks run, and it counts at once.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import { fail, type Result } from '../../../core/result'
import { path } from '../../../session'
import { dismissFinding } from '../../build'
import { newestRun } from '../../common/record'
import { isOpenFinding } from '../gate'
import type { Stage07Memory } from '../memory'
import type { FindingRecord } from '../records'
import { findingIn } from '../rows'
import { dropFix } from '../run/queue'
import { log, store } from '../store'
import { type Answer, lookAtCode, refuse } from './control'

const LONGEST_TASK_REASON = 300
const MOST_PICKED = 1000

/** The findings that the screen names. Null: it names none in particular, and means all. */
export function pickedIds(ids: unknown): ReadonlySet<string> | null {
  if (ids === undefined || ids === null) return null
  const list = Array.isArray(ids) ? ids.slice(0, MOST_PICKED) : []
  return new Set(list.filter(id => typeof id === 'string'))
}

const isBeingFixed = ({ working }: Stage07Memory, { id }: FindingRecord) => working?.fix === id
const stopFirst = ({ agentName }: Stage07Memory) => `${agentName} is fixing it. Stop the fix first.`

export const dismiss = (projectId: string, id: string, why: string): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const reason = givenText(why, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why it’s dismissed.')
    const finding = findingIn(record, id)?.finding
    if (!finding) return fail('not_found', 'That finding isn’t in the current run.')
    if (isBeingFixed(record, finding)) return fail('busy', stopFirst(record))

    const dismissed = await dismissOne(record, id, reason)
    if (!dismissed.ok) return dismissed
    store.emit(record)
    // This may have been the last open finding. Then the results can be approved, unless the code has changed since the checks.
    void lookAtCode(record)
    return store.reply(record)
  })

export const dismissMany = (projectId: string, ids: string[], why: string): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const reason = givenText(why, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why they’re dismissed.')

    // Findings have to be named to be dismissed: without names, it is none of them, and not all.
    const open = [...(pickedIds(ids) ?? [])].flatMap(id => {
      const finding = findingIn(record, id)?.finding
      return finding && isOpenFinding(finding) ? finding : []
    })
    const dismissible = open.filter(finding => !isBeingFixed(record, finding))
    if (!dismissible.length) {
      return open.length
        ? fail('busy', stopFirst(record))
        : fail('not_found', 'None of those findings is open in the current run.')
    }

    const problem = await dismissEach(record, dismissible, reason)
    store.emit(record)
    void lookAtCode(record)
    return problem ?? store.reply(record)
  })

/** Answers why some of the findings are still open. Null: none is. */
async function dismissEach(
  record: Stage07Memory,
  findings: readonly FindingRecord[],
  reason: string,
): Promise<Result<never> | null> {
  let count = 0
  let isOneBeingFixed = false
  let refusal: Extract<Result<unknown>, { ok: false }> | null = null
  for (const { id } of findings) {
    // While the others were dismissed, this one may have been fixed, or a fix of it may have begun.
    const finding = findingIn(record, id)?.finding
    if (!finding || !isOpenFinding(finding)) continue
    if (isBeingFixed(record, finding)) {
      isOneBeingFixed = true
      continue
    }
    const dismissed = await dismissOne(record, id, reason)
    if (dismissed.ok) count++
    else refusal ??= dismissed
  }

  const done = `Dismissed ${count} of ${findings.length} findings`
  if (refusal) {
    return count ? fail('partial', `${done}; the others weren’t: ${refusal.error.message}`) : refusal
  }
  if (!isOneBeingFixed) return null
  return fail(
    count ? 'partial' : 'busy',
    `${done}; ${record.agentName} started fixing the other. Stop the fix first.`,
  )
}

async function dismissOne(record: Stage07Memory, id: string, reason: string): Promise<Result<unknown>> {
  const answer = await dismissFinding(id, reason)
  const finding = findingIn(record, id)?.finding
  if (!answer.ok || !finding) return answer
  Object.assign(finding, answer.data)

  const fix = record.fixes.get(id)
  dropFix(record, id)
  if (fix?.taskId && fix.status !== 'done' && fix.status !== 'running') {
    const body = { status: 'canceled', reason: `Dismissed: ${reason}`.slice(0, LONGEST_TASK_REASON) }
    store.post(record, { method: 'PATCH', path: path`/tasks/${fix.taskId}`, body })
  }

  const run = newestRun(record)
  const { resolvedBy, resolvedAt } = answer.data
  // Other computers that have the stage open learn of it by the log.
  if (run) log(record, run, { type: 'dismissed', findingId: id, reason, resolvedBy, resolvedAt })
  return answer
}
