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
export function picked(ids: unknown): ReadonlySet<string> | null {
  if (ids === undefined || ids === null) return null
  const list = Array.isArray(ids) ? ids.slice(0, MOST_PICKED) : []
  return new Set(list.filter(id => typeof id === 'string'))
}

const isBeingFixed = ({ working }: Stage07Memory, { id }: FindingRecord) => working?.fix === id
const stopFirst = ({ agent }: Stage07Memory) => `${agent} is fixing it. Stop the fix first.`

export const dismiss = (projectId: string, id: string, given: string): Answer =>
  store.use(projectId, async r => {
    const refused = refuse(r)
    if (refused) return refused
    const reason = givenText(given, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why it’s dismissed.')
    const found = findingIn(r, id)
    if (!found) return fail('not_found', 'That finding isn’t in the current run.')
    if (isBeingFixed(r, found.finding)) return fail('busy', stopFirst(r))
    const dismissed = await dismissOne(r, id, reason)
    if (!dismissed.ok) return dismissed
    store.emit(r)
    void lookAtCode(r)
    return store.reply(r)
  })

export const dismissMany = (projectId: string, ids: string[], given: string): Answer =>
  store.use(projectId, async r => {
    const refused = refuse(r)
    if (refused) return refused
    const reason = givenText(given, LONGEST.dismissal)
    if (!reason) return fail('validation_failed', 'Say why they’re dismissed.')
    const open = [...(picked(ids) ?? [])].flatMap(id => {
      const finding = findingIn(r, id)?.finding
      return finding && isOpenFinding(finding) ? finding : []
    })
    const wanted = open.filter(finding => !isBeingFixed(r, finding))
    if (!wanted.length) {
      return open.length
        ? fail('busy', stopFirst(r))
        : fail('not_found', 'None of those findings is open in the current run.')
    }
    const answer = await dismissEach(r, wanted, reason)
    store.emit(r)
    void lookAtCode(r)
    return answer ?? store.reply(r)
  })

/** Null: none of them is left open. */
async function dismissEach(
  r: Stage07Memory,
  wanted: readonly FindingRecord[],
  reason: string,
): Promise<Result<never> | null> {
  let done = 0
  let isFixing = false
  let refusal: Extract<Result<unknown>, { ok: false }> | null = null
  for (const { id } of wanted) {
    const finding = findingIn(r, id)?.finding
    if (!finding || !isOpenFinding(finding)) continue
    if (isBeingFixed(r, finding)) {
      isFixing = true
      continue
    }
    const dismissed = await dismissOne(r, id, reason)
    if (dismissed.ok) done++
    else refusal ??= dismissed
  }
  const some = `Dismissed ${done} of ${wanted.length} findings`
  if (refusal) {
    return done ? fail('partial', `${some}; the others weren’t: ${refusal.error.message}`) : refusal
  }
  if (!isFixing) return null
  return fail(done ? 'partial' : 'busy', `${some}; ${r.agent} started fixing the other. Stop the fix first.`)
}

async function dismissOne(r: Stage07Memory, id: string, reason: string): Promise<Result<unknown>> {
  const answer = await dismissFinding(id, reason)
  const finding = findingIn(r, id)?.finding
  if (!answer.ok || !finding) return answer
  Object.assign(finding, answer.data)
  const fix = r.fixes.get(id)
  dropFix(r, id)
  if (fix?.taskId && fix.status !== 'done' && fix.status !== 'running') {
    const told = { status: 'canceled', reason: `Dismissed: ${reason}`.slice(0, LONGEST_TASK_REASON) }
    store.post(r, { method: 'PATCH', path: path`/tasks/${fix.taskId}`, body: told })
  }
  const run = newestRun(r)
  const { resolvedBy, resolvedAt } = answer.data
  // For whoever has the stage open on another computer.
  if (run) log(r, run, { type: 'dismissed', findingId: id, reason, resolvedBy, resolvedAt })
  return answer
}
