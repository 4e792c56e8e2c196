// People decide that something isn't worth mending. It counts at once, also while the checks go on.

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

/** Null: nothing was picked, which stands for all. */
export function pickedIds(ids: unknown): ReadonlySet<string> | null {
  if (ids === undefined || ids === null) return null
  const list = Array.isArray(ids) ? ids.slice(0, MOST_PICKED) : []
  return new Set(list.filter(id => typeof id === 'string'))
}

const isBeingFixed = ({ working }: Stage07Memory, { id }: FindingRecord) => working?.fix === id
const stopFirst = ({ agentName: agent }: Stage07Memory) => `${agent} is fixing it. Stop the fix first.`

export const dismiss = (projectId: string, id: string, given: string): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const reason = givenText(given, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why it’s dismissed.')
    const found = findingIn(record, id)
    if (!found) return fail('not_found', 'That finding isn’t in the current run.')
    if (isBeingFixed(record, found.finding)) return fail('busy', stopFirst(record))
    const dismissed = await dismissOne(record, id, reason)
    if (!dismissed.ok) return dismissed
    store.emit(record)
    void lookAtCode(record)
    return store.reply(record)
  })

export const dismissMany = (projectId: string, ids: string[], given: string): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const reason = givenText(given, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why they’re dismissed.')
    const open = [...(pickedIds(ids) ?? [])].flatMap(id => {
      const finding = findingIn(record, id)?.finding
      return finding && isOpenFinding(finding) ? finding : []
    })
    const wanted = open.filter(finding => !isBeingFixed(record, finding))
    if (!wanted.length) {
      return open.length
        ? fail('busy', stopFirst(record))
        : fail('not_found', 'None of those findings is open in the current run.')
    }
    const answer = await dismissEach(record, wanted, reason)
    store.emit(record)
    void lookAtCode(record)
    return answer ?? store.reply(record)
  })

/** Null: none of them is left open. */
async function dismissEach(
  record: Stage07Memory,
  wanted: readonly FindingRecord[],
  reason: string,
): Promise<Result<never> | null> {
  let done = 0
  let isFixing = false
  let refusal: Extract<Result<unknown>, { ok: false }> | null = null
  for (const { id } of wanted) {
    const finding = findingIn(record, id)?.finding
    if (!finding || !isOpenFinding(finding)) continue
    if (isBeingFixed(record, finding)) {
      isFixing = true
      continue
    }
    const dismissed = await dismissOne(record, id, reason)
    if (dismissed.ok) done++
    else refusal ??= dismissed
  }
  const some = `Dismissed ${done} of ${wanted.length} findings`
  if (refusal) {
    return done ? fail('partial', `${some}; the others weren’t: ${refusal.error.message}`) : refusal
  }
  if (!isFixing) return null
  return fail(
    done ? 'partial' : 'busy',
    `${some}; ${record.agentName} started fixing the other. Stop the fix first.`,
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
    const told = { status: 'canceled', reason: `Dismissed: ${reason}`.slice(0, LONGEST_TASK_REASON) }
    store.post(record, { method: 'PATCH', path: path`/tasks/${fix.taskId}`, body: told })
  }
  const run = newestRun(record)
  const { resolvedBy, resolvedAt } = answer.data
  // For whoever has the stage open on another computer.
  if (run) log(record, run, { type: 'dismissed', findingId: id, reason, resolvedBy, resolvedAt })
  return answer
}
