// Approves the screens. First they are read from the design tool once more: only what people have seen on Plovin's screen may go onto the
// base branch.

import { plural } from '../../../../common/amounts'
import { isClosedRun } from '../../../../common/runs'
import { fail, failureOf, ok, type Result } from '../../../core/result'
import { commitFiles } from '../../../git'
import { ownVersions, type ShownApproval } from '../../../pipeline'
import type { Approval, Run } from '../../../session/records'
import { approve as approveStage, mustBeShown, notUpForApproval } from '../../common/approval'
import { newestRun, pad2, targetOf } from '../../common/record'
import { exclusive, refusedNow } from '../../common/work'
import { requireFeatures } from './inputs'
import { renderInventory, SCREENS_FILE } from './inventory'
import {
  BUSY,
  coverage,
  DESCRIPTION,
  describeGap,
  isInFigma,
  ownArtifacts,
  phaseOf,
  type Stage04Memory,
  textsShown,
} from './memory'
import { saveOutputs } from './outputs'
import type { Stage04View } from './records'
import { store } from './store'
import { currentDesign } from './sync'

type Answer = Promise<Result<Stage04View>>

export const approve = (projectId: string, acknowledgeGaps: unknown, mark: unknown): Answer =>
  store.change(projectId, async record => {
    const run = newestRun(record)
    const refused = whyNotApprovable(record, run)
    if (refused || !run) return refused ?? fail('invalid_state', 'This stage has no run yet.')

    // The mark also stands for the drawing itself, which a colleague may have changed without changing a text.
    const shown = mustBeShown(store, record, mark)
    if (!shown.ok) return shown
    const textsNow = () => JSON.stringify([textsShown(record), record.ownCommits])
    const textsSeen = textsNow()
    const designSeen = record.inventory?.design

    // The design tool may show a newer drawing: whoever changes it on this computer sees that there.
    let design: string | Uint8Array | null = null
    const synced = await exclusive(store, record, async () => {
      try {
        await requireFeatures(record)
        design = await currentDesign(record)
        return ok(null)
      } catch (error) {
        return { ok: false, error: { ...failureOf(error), code: 'pen_unavailable' } }
      }
    })
    const changed = synced.ok ? refusedNow(record, BUSY) : synced
    if (changed) return changed
    // After a run that was stopped, the change may be the agent's, and nobody has looked at it.
    const wasStopped = isClosedRun(run) && run.status !== 'done'
    if (wasStopped && record.inventory?.design !== designSeen) {
      return fail('conflict', 'The screen flow changed. Look at it, then approve.')
    }

    const { gaps } = coverage(record)
    if (gaps.length && acknowledgeGaps !== true) {
      const count = gaps.length === 1 ? '1 feature isn’t' : `${gaps.length} features aren’t`
      return fail('gaps_unacknowledged', `${count} fully covered. Acknowledge the gaps to approve anyway.`)
    }

    // With other texts than people have seen there is no valid mark, and the approval is refused.
    const currentMark = textsNow() === textsSeen ? store.approves(record)?.mark : null
    return approveStage(store, record, currentMark, { body: () => approvalOf(record, run, design) })
  })

export const approveShown = (projectId: string, mark: string, { acknowledge }: ShownApproval = {}): Answer =>
  approve(projectId, acknowledge, mark)

/** The answer when nothing can be approved now. Null: it can. */
function whyNotApprovable(record: Stage04Memory, run: Run | null): Result<never> | null {
  if (phaseOf(record) !== 'review') return notUpForApproval(record, 'The screen flow')
  // The service keeps an earlier result in review when its rework has failed.
  if (run && isClosedRun(run) && record.stage.status !== 'needs_review') {
    return fail('invalid_state', `Run #${run.number} didn’t finish. Try again, then approve.`)
  }
  if (isInFigma(record) && !record.description && !record.artifacts[DESCRIPTION]) {
    return fail('invalid_state', 'There is no DESIGN.md yet. Import the design again.')
  }
  return null
}

/** Saves what is approved, and gives what the service is told of it. `design`: null when the uploaded one stays. */
async function approvalOf(
  record: Stage04Memory,
  run: Run,
  design: string | Uint8Array | null,
): Promise<Result<Approval>> {
  await saveOutputs(record, run, design, 'As approved')
  const { gaps } = coverage(record)
  const acknowledged = gaps.length ? `${plural(gaps.length, 'coverage gap')} acknowledged` : null
  if (record.checkout && record.inventory) {
    const subject = `docs(stage-${pad2(record.stage.number)}): screen flow for approval`
    const body = acknowledged && `${acknowledged}.`
    const files = [{ path: SCREENS_FILE, content: renderInventory(record.inventory) }]
    // The stage's branch tells of a commit that fails, and the merge takes along what is left.
    await commitFiles(targetOf(record), { subject, body, run }, files).catch(() => {})
  }
  const list = gaps.map(gap => `- ${describeGap(record, gap, ': ')}`)
  return ok({
    artifactVersions: ownVersions(record.stage.number, ownArtifacts(record)),
    ...(acknowledged && { comment: [`Approved with ${acknowledged}:`, ...list].join('\n') }),
  })
}
