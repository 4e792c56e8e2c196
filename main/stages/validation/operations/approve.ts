// Approves a run's report, together with the failures that the user ignores. After that, the release to production may begin.

import { givenText } from '../../../../common/json'
import { kindOf } from '../../../../common/stage-kinds'
import { fail, ok, type Result } from '../../../core/result'
import { ownVersions } from '../../../pipeline'
import { startRun } from '../../../session'
import type { Approval } from '../../../session/records'
import { approve as approveShown } from '../../common/approval'
import { pad2 } from '../../common/record'
import { no } from '../../common/work'
import { isFixing, type Stage09Memory } from '../memory'
import { gateReasons } from '../record/phase'
import { waiversOf } from '../record/waivers-file'
import { store } from '../store'
import { requirementWaiver, waiverSummary } from '../verdict/waivers'
import { type Answer, refuse } from './refuse'

const LONGEST = { note: 2000, comment: 8000 }

/** `mark` stands for what the user saw when they approved. If there is something newer by now, they have to look first. */
export const approve = (projectId: string, note: string | null, mark: unknown): Answer =>
  store.use(
    projectId,
    record => {
      if (isFixing(record)) return fail('busy', 'The validation is still running.')
      const refused = refuse(record)
      if (refused) return refused
      const reasons = gateReasons(record)
      if (reasons.length) return fail('gate_not_satisfied', reasons.join(' '))
      const { number, status } = record.stage
      if (status !== 'needs_review') {
        return no(
          `Stage ${pad2(number)} isn’t in review (it’s ${status.replace('_', ' ')}): run the validation again.`,
        )
      }
      return approveShown(store, record, mark, {
        body: async () => approvalOf(record, note),
        afterApproval: () => offerRelease(record),
      })
    },
    { reload: true },
  )

/** What is sent with the approval: the user's note, and a list of what they ignore. */
function approvalOf(record: Stage09Memory, typedNote: unknown): Result<Approval> {
  const { scenarios, requirements } = record
  const waivers = waiversOf(record.project.id)
  const note = givenText(typedNote, LONGEST.note)
  const comment = [note, waiverSummary(waivers, { scenarios, requirements })].filter(Boolean).join('\n\n')
  const waived = requirements.flatMap(requirement => {
    const waiver = requirementWaiver(waivers, requirement, scenarios)
    return waiver ? { requirementId: requirement.id, note: waiver.note } : []
  })
  return ok({
    artifactVersions: ownVersions(record.stage.number, [record.report]),
    ...(comment && { comment: comment.slice(0, LONGEST.comment) }),
    ...(waived.length && { waivedRequirements: waived }),
  })
}

/** Makes a run for the release stage. It waits for a person, so nothing is released yet. */
async function offerRelease({ project, stage }: Stage09Memory): Promise<void> {
  const release = project.stages.find(
    each => each.number > stage.number && kindOf(each) === 'deploy_production',
  )
  if (release?.status === 'not_started') await startRun(project.id, release.number, { trigger: 'user' })
}
