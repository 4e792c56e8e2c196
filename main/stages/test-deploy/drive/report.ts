// In a loop, a stage that fails sends the work back. What has to be mended is told as a finding: the service makes a task of it.

import { STEP_META } from '../../../deploy/steps/table'
import { createCheck, createFindings, updateCheck } from '../../build'
import type { Problem } from '../../common/deploying/journey'
import { oneLine } from '../../common/text'
import type { Journey } from './context'

const SHOWN_LINES = 20
const LONGEST_TITLE = 200

/** Before the run ends. Without the service, the work goes back without a task. */
export async function reportFailure({ r, run, mask }: Journey, { message, causes }: Problem): Promise<void> {
  const phase = r.project.loop?.phases.find(({ stages }) => stages.includes(r.stage.number))
  const failed = r.deployments[0]?.steps.find(({ status }) => status === 'failed')
  if (phase?.onFailure.action !== 'return' || !failed) return
  const { label, toolId } = STEP_META[failed.key]
  const summary = mask(message)
  const check = await createCheck(run.run.id, { toolId, name: label, status: 'running' })
  if (!check.ok) return
  const said = r.lines.get(failed.key)?.slice(-SHOWN_LINES) ?? []
  const finding = {
    ...{ severity: 'high' as const, title: `${label} failed: ${oneLine(summary, LONGEST_TITLE)}` },
    ...{ file: null, line: null, rule: null },
    snippet: said.map(({ text }) => text).join('\n') || null,
    fixHint: causes.map(mask).join(' ') || null,
  }
  await createFindings(check.data.id, [finding])
  await updateCheck(check.data.id, { status: 'failed', summary })
}
