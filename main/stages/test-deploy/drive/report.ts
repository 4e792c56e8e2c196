// Tells whether a failed deployment is the code's fault. In a loop, the work then goes back to an earlier stage. What has to be
// mended there is reported as a finding, from which the service makes a task.

import { STEP_META } from '../../../deploy/steps/table'
import { createCheck, createFindings, updateCheck } from '../../build'
import type { Journey, Problem } from '../../common/deploying/journey'
import { oneLine } from '../../common/text'
import { isHosted } from '../record/deployments'
import { hostProblem } from './host-problems'

/** Begins the error of a deployment that was refused before its first step. */
export const BLOCKED_PREFIX = 'Before deploying: '
const READ_LINES = 30

/** Whether a change of the code can mend the failure. It can't when a network, a tool or the host was the cause. */
export function isMendable(
  { record, context }: Pick<Journey, 'record' | 'context'>,
  { code, toolId, unreachable }: Problem,
): boolean {
  if (unreachable || (toolId && toolId !== 'docker') || code === 'blocked') return false
  const failed = record.deployments[0]?.steps.find(({ status }) => status === 'failed')
  const lines = (failed && record.lines.get(failed.key)?.slice(-READ_LINES)) ?? []
  const failure = { code, lines: lines.map(({ text }) => text) }
  return !hostProblem(failure, { isHosted: isHosted(context.deployment.route) })
}

const SHOWN_LINES = 20
const LONGEST_TITLE = 200

/** Has to be called before the run ends. When the service can't be reached, the work goes back without a task. */
export async function reportFailure(
  { record, run, mask }: Journey,
  { message, causes }: Problem,
): Promise<void> {
  const phase = record.project.loop?.phases.find(({ stages }) => stages.includes(record.stage.number))
  const failed = record.deployments[0]?.steps.find(({ status }) => status === 'failed')
  if (phase?.onFailure.action !== 'return' || !failed) return

  const { label, toolId } = STEP_META[failed.key]
  const summary = mask(message)
  const check = await createCheck(run.run.id, { toolId, name: label, status: 'running' })
  if (!check.ok) return
  const lastLines = record.lines.get(failed.key)?.slice(-SHOWN_LINES) ?? []
  const finding = {
    severity: 'high' as const,
    title: `${label} failed: ${oneLine(summary, LONGEST_TITLE)}`,
    file: null,
    line: null,
    rule: null,
    snippet: lastLines.map(({ text }) => text).join('\n') || null,
    fixHint: causes.map(mask).join(' ') || null,
  }
  await createFindings(check.data.id, [finding])
  await updateCheck(check.data.id, { status: 'failed', summary })
}
