// Where the stage stands, and what keeps its results from being approved.

import { stageCalled } from '../../../../common/stage-kinds'
import { isStageDone } from '../../../pipeline'
import { elsewhereOf, newestRun, pad2 } from '../../common/record'
import { interruptionOf, isOpen } from '../../common/runs'
import type { Stage09Memory } from '../memory'
import type { Stage09Phase, Stage09View } from '../records'
import { gateReasons as openReasons } from '../verdict/gate'
import { isAnother } from './target'
import { waiversOf } from './waivers-file'

/** Another version is on the test environment than the one that was validated. */
export const outdatedBy = ({
  tested,
  target,
}: Pick<Stage09Memory, 'tested' | 'target'>): Stage09View['outdated'] =>
  tested?.version && target.version && isAnother(tested, target)
    ? { validated: tested.version, live: target.version }
    : null

export function gateReasons(record: Stage09Memory): string[] {
  const run = newestRun(record)
  const { scenarios, requirements } = record
  const isOver = run && run.status !== 'canceled' && run.status !== 'failed'
  // What shows nothing isn't approved either.
  if (!isOver || (!isOpen(run) && !requirements.length)) return ['Run the validation first.']
  if (isOpen(run)) return ['The validation is still running.']
  const outdated = outdatedBy(record)
  const old = outdated
    ? `${outdated.live} is on the test environment now, and ${outdated.validated} was validated: run the validation again.`
    : 'What was validated has changed since: run the validation again.'
  return [
    ...(outdated || record.stage.stale ? [old] : []),
    ...openReasons({ waivers: waiversOf(record.project.id), scenarios, requirements }),
  ]
}

export function phaseOf(record: Stage09Memory): Stage09Phase {
  const run = newestRun(record)
  if (isStageDone(record.stage)) return 'approved'
  if (record.upstream && !isStageDone(record.upstream)) return 'locked'
  if (record.working || elsewhereOf(record)) return 'running'
  // New code was approved since: what was found in the code before says nothing about it.
  const isStartedOver = run?.status === 'done' && record.stage.status === 'not_started'
  if (!run || isStartedOver || run.status === 'canceled' || (run.status === 'queued' && !record.plan)) {
    return record.target.url ? 'not_started' : 'no_target'
  }
  if (interruptionOf(record.runs) || isOpen(run)) return 'interrupted'
  if (run.status === 'failed') return 'failed'
  return gateReasons(record).length ? 'review' : 'ready'
}

/** An approval stands, unless what it was given for is another by now. */
export const mayRunAgain = (record: Stage09Memory): boolean =>
  Boolean(record.stage.stale || record.stage.carried || outdatedBy(record))

/** Why nothing of the stage can be changed now, whoever asks. */
export function refusalOf(record: Stage09Memory): string | null {
  const phase = phaseOf(record)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase === 'no_target') return noAddress(record)
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(record.upstream?.number ?? record.stage.number - 1)} first: the validation runs against the approved test deployment.`
}

export const noAddress = ({ project }: Pick<Stage09Memory, 'project'>): string =>
  `There’s no live test environment: deploy to test (${stageCalled(project.stages, 'deploy_test')}) first.`
