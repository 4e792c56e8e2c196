// Decides where the stage stands, and why its results can't be approved.

import { stageCalled } from '../../../../common/stage-kinds'
import { isStageDone } from '../../../pipeline'
import { elsewhereOf, newestRun, pad2 } from '../../common/record'
import { interruptionOf, isOpen } from '../../common/runs'
import type { Stage09Memory } from '../memory'
import type { Stage09Phase, Stage09View } from '../records'
import { gateReasons as openReasons } from '../verdict/gate'
import { isAnother } from './target'
import { waiversOf } from './waivers-file'

/** Both versions, if another one is on the test environment by now than the one that was validated. */
export const outdatedBy = ({
  tested,
  target,
}: Pick<Stage09Memory, 'tested' | 'target'>): Stage09View['outdated'] =>
  tested?.version && target.version && isAnother(tested, target)
    ? { validated: tested.version, live: target.version }
    : null

/** Sentences on why the results can't be approved. Empty: they can. */
export function gateReasons(record: Stage09Memory): string[] {
  const run = newestRun(record)
  const { scenarios, requirements } = record
  if (!run || run.status === 'canceled' || run.status === 'failed') return ['Run the validation first.']
  if (isOpen(run)) return ['The validation is still running.']
  // Without a requirement, the run shows nothing that could be approved.
  if (!requirements.length) return ['Run the validation first.']

  const outdated = outdatedBy(record)
  const outdatedReason = outdated
    ? `${outdated.live} is on the test environment now, and ${outdated.validated} was validated: run the validation again.`
    : 'What was validated has changed since: run the validation again.'
  return [
    ...(outdated || record.stage.stale ? [outdatedReason] : []),
    ...openReasons({ waivers: waiversOf(record.project.id), scenarios, requirements }),
  ]
}

export function phaseOf(record: Stage09Memory): Stage09Phase {
  const run = newestRun(record)
  if (isStageDone(record.stage)) return 'approved'
  if (record.upstream && !isStageDone(record.upstream)) return 'locked'
  if (record.working || elsewhereOf(record)) return 'running'

  // New code was approved after the run, so its results say nothing any more.
  const isStartedOver = run?.status === 'done' && record.stage.status === 'not_started'
  const hasNotBegun = run?.status === 'queued' && !record.plan
  if (!run || isStartedOver || hasNotBegun || run.status === 'canceled') {
    return record.target.url ? 'not_started' : 'no_target'
  }
  if (interruptionOf(record.runs) || isOpen(run)) return 'interrupted'
  if (run.status === 'failed') return 'failed'
  return gateReasons(record).length ? 'review' : 'ready'
}

/** Whether an approved stage may run again: something has changed since, or its results are those of an earlier iteration. */
export const mayRunAgain = (record: Stage09Memory): boolean =>
  Boolean(record.stage.stale || record.stage.carried || outdatedBy(record))

/** Why nobody can change anything in the stage now. Null: somebody may. */
export function refusalOf(record: Stage09Memory): string | null {
  const phase = phaseOf(record)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase === 'no_target') return noAddress(record)
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(record.upstream?.number ?? record.stage.number - 1)} first: the validation runs against the approved test deployment.`
}

export const noAddress = ({ project }: Pick<Stage09Memory, 'project'>): string =>
  `There’s no live test environment: deploy to test (${stageCalled(project.stages, 'deploy_test')}) first.`
