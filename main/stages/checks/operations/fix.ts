// Queues findings for the coding agent to fix. If the checks are running, the fixes are made in between. Otherwise they begin at once.

import { isAgentFixable, isMended, isSetup, isTimeout } from '../../../../common/finding-rules'
import { isClosedRun } from '../../../../common/runs'
import { OS } from '../../../core/platform'
import { fail } from '../../../core/result'
import { path } from '../../../session'
import type { Run } from '../../../session/records'
import { createFixTask } from '../../build'
import { newestRun } from '../../common/record'
import { no } from '../../common/work'
import { rankOf } from '../findings/words'
import { isOpenFinding } from '../gate'
import type { Stage07Memory } from '../memory'
import type { FindingRecord } from '../records'
import { findingIn, rowOf } from '../rows'
import { drive } from '../run/drive'
import { dropFix, queueFix, stopFix as stopRunning, waitsForCheck } from '../run/queue'
import { store } from '../store'
import { type Answer, refuse } from './control'
import { pickedIds } from './dismiss'

const closedRun = ({ number }: Run) =>
  no(`Run #${number} is closed: run the checks again to fix what they find.`)

export const fix = (projectId: string, id: string): Answer =>
  store.use(projectId, record => {
    const refused = refuse(record)
    if (refused) return refused
    const run = newestRun(record)
    if (!run || run.status === 'canceled') return no('Run the checks first.')
    if (isClosedRun(run)) return closedRun(run)

    const finding = findingIn(record, id)?.finding
    if (!finding) return fail('not_found', 'That finding isn’t in the current run.')
    const reason = whyNotFixable(record, finding)
    if (reason) return no(reason)
    queueFix(record, id)
    return drive(record)
  })

function whyNotFixable({ agentName }: Stage07Memory, finding: FindingRecord): string | null {
  const { rule } = finding
  const cant = (why: string) => `${agentName} can’t fix this one: ${why}`
  if (isSetup(rule)) return cant(`it’s about ${OS.thisDevice}’s setup.`)
  if (isTimeout(rule)) {
    return cant('the check ran out of time. Raise the time limit in Test settings, then run it again.')
  }
  if (!isAgentFixable(rule)) return cant('run the check again, or dismiss it.')
  return isOpenFinding(finding) ? null : 'That finding is already resolved.'
}

/**
 * Queues findings of one check. Each gets a task in the pipeline service, which the build stage lists as well. Without ids, all findings
 * that the agent can fix are meant.
 */
export const createFixTasks = (projectId: string, key: string, ids?: string[]): Answer =>
  store.use(projectId, async record => {
    const refused = refuse(record)
    if (refused) return refused
    const row = rowOf(record, key)
    const run = newestRun(record)
    if (!row || !run) return fail('not_found', 'That check isn’t in the current run.')
    if (isClosedRun(run)) return closedRun(run)

    const picked = pickedIds(ids)
    // The check runs soon, and shows whether the fixes that were made since have helped: those aren't made twice.
    const willConfirmFixes = row.status === 'running' || waitsForCheck(record, row.def.key)
    const isWanted = ({ id }: FindingRecord) =>
      picked ? picked.has(id) : !(willConfirmFixes && isMended(record.fixes.get(id)))
    const findings = row.findings.filter(
      finding => isOpenFinding(finding) && isAgentFixable(finding.rule) && isWanted(finding),
    )
    if (!findings.length) {
      return no(
        picked
          ? `None of the selected findings is one ${record.agentName} can fix.`
          : `${row.def.name} has no open finding ${record.agentName} can fix.`,
      )
    }

    for (const { id } of findings.toSorted((one, other) => rankOf(one) - rankOf(other))) {
      const task = record.fixes.get(id)?.taskId ? null : await createFixTask(id)
      // The finding may have been dismissed while its task was created.
      const finding = findingIn(record, id)?.finding
      if (finding && isOpenFinding(finding)) queueFix(record, id, task?.ok ? task.data.id : null)
    }
    return drive(record)
  })

/** Stops the running fix, and drops those that wait. The checks go on. */
export const stopFix = (projectId: string): Answer =>
  store.use(projectId, record => {
    for (const job of record.queue) {
      if (job.kind !== 'fix') continue
      const taskId = record.fixes.get(job.findingId)?.taskId
      dropFix(record, job.findingId)
      const body = { status: 'canceled', reason: `Stopped before ${record.agentName} started it.` }
      if (taskId) store.post(record, { method: 'PATCH', path: path`/tasks/${taskId}`, body })
    }
    stopRunning(record)
    store.emit(record)
    return store.reply(record)
  })
