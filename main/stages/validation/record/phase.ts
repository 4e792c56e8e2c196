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

export function gateReasons(r: Stage09Memory): string[] {
  const run = newestRun(r)
  const { scenarios, requirements } = r
  const isOver = run && run.status !== 'canceled' && run.status !== 'failed'
  // What shows nothing isn't approved either.
  if (!isOver || (!isOpen(run) && !requirements.length)) return ['Run the validation first.']
  if (isOpen(run)) return ['The validation is still running.']
  const outdated = outdatedBy(r)
  const old = outdated
    ? `${outdated.live} is on the test environment now, and ${outdated.validated} was validated: run the validation again.`
    : 'What was validated has changed since: run the validation again.'
  return [
    ...(outdated || r.stage.stale ? [old] : []),
    ...openReasons({ waivers: waiversOf(r.project.id), scenarios, requirements }),
  ]
}

export function phaseOf(r: Stage09Memory): Stage09Phase {
  const run = newestRun(r)
  if (isStageDone(r.stage)) return 'approved'
  if (r.upstream && !isStageDone(r.upstream)) return 'locked'
  if (r.working || elsewhereOf(r)) return 'running'
  // New code was approved since: what was found in the code before says nothing about it.
  const isStartedOver = run?.status === 'done' && r.stage.status === 'not_started'
  if (!run || isStartedOver || run.status === 'canceled' || (run.status === 'queued' && !r.plan)) {
    return r.target.url ? 'not_started' : 'no_target'
  }
  if (interruptionOf(r.runs) || isOpen(run)) return 'interrupted'
  if (run.status === 'failed') return 'failed'
  return gateReasons(r).length ? 'review' : 'ready'
}

/** An approval stands, unless what it was given for is another by now. */
export const mayRunAgain = (r: Stage09Memory): boolean =>
  Boolean(r.stage.stale || r.stage.carried || outdatedBy(r))

/** Why nothing of the stage can be changed now, whoever asks. */
export function refusalOf(r: Stage09Memory): string | null {
  const phase = phaseOf(r)
  if (phase === 'approved') return 'The stage is approved.'
  if (phase === 'no_target') return noAddress(r)
  if (phase !== 'locked') return null
  return `Approve stage ${pad2(r.upstream?.number ?? r.stage.number - 1)} first: the validation runs against the approved test deployment.`
}

export const noAddress = ({ project }: Pick<Stage09Memory, 'project'>): string =>
  `There’s no live test environment: deploy to test (${stageCalled(project.stages, 'deploy_test')}) first.`
