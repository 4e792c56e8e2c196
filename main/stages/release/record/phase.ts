// Decides where the stage stands, and what keeps a release from starting.

import type { Deployment } from '../../../deploy/records'
import { isStageDone } from '../../../pipeline'
import type { Run } from '../../../session/records'
import { stageRoute } from '../../common/deploying/deployments'
import { signedElsewhere } from '../../common/deploying/signs'
import { elsewhereOf, pad2 } from '../../common/record'
import type { Stage10Memory } from '../memory'
import { preflightItems } from '../preflight/rows'
import type { CheckKey, Stage10Phase } from '../records'
import { lastEvent } from './fold'
import { liveVersion, versionOf } from './versions'

/**
 * The other computer that works on the stage. Usually the run names it. A rollback has no run of its own: its computer
 * leaves a sign in the log every 15 seconds instead, as long as it works.
 */
export const driverElsewhere = (record: Stage10Memory): Run['drive'] =>
  elsewhereOf(record) ??
  signedElsewhere(lastEvent(record, 'sign', record.deployments[0]?.id), record.deployments[0])

/** The stage before isn't approved, so nothing new may go out. What is live can still be released anew or rolled back. */
export const isLocked = ({ upstream }: Pick<Stage10Memory, 'upstream'>): boolean =>
  upstream !== null && !isStageDone(upstream)

const isRollback = ({ rollbackTargetDeploymentId }: Deployment): boolean =>
  rollbackTargetDeploymentId !== null

/** Whether the deployment is about a version that was live before. Such a one doesn't wait for any stage. */
const isOfEarlierVersion = ({ entries }: Stage10Memory, deployment: Deployment): boolean =>
  isRollback(deployment) || entries[deployment.id]?.redeploy === true

/**
 * Whether the deployment tells of itself in the run of an earlier release, since it brings out a version that was live
 * before. Then this stage's own run waits for the next version, and nothing is approved when the deployment ends.
 */
export function borrowsRun(record: Stage10Memory, deployment: Deployment): boolean {
  if (isRollback(deployment)) return true
  if (!record.entries[deployment.id]?.redeploy) return false
  // The record lacks the runs of earlier iterations.
  const hasOwnRun = record.runs.some(({ id, status }) => deployment.runIds.includes(id) && status !== 'done')
  return isLocked(record) || !hasOwnRun
}

/** Whether another version has passed all stages since. Then the stage waits for that one. */
const hasNextVersion = (record: Stage10Memory, deployment: Deployment): boolean =>
  record.image !== null &&
  record.image.version !== versionOf(record, deployment) &&
  !isLocked(record) &&
  !record.upstream?.stale

/**
 * Whether the release is live and its approval is missing, since the application has ended or the service was away in
 * that moment. Releases of earlier iterations don't count, nor those that were approved before the code was worked on
 * again.
 */
export function isApprovalMissing(record: Stage10Memory, deployment: Deployment): boolean {
  const { runs, stage } = record
  if (hasNextVersion(record, deployment)) return false
  const itsRuns = runs.filter(({ id }) => deployment.runIds.includes(id))
  const hasRunWith = (wantedStatus: Run['status']) => itsRuns.some(({ status }) => status === wantedStatus)
  if (deployment.result !== 'succeeded' || isRollback(deployment)) return false
  if (!itsRuns.length || hasRunWith('done')) return false
  // The stage stays done while the next version goes out.
  return hasRunWith('needs_review') || !isStageDone(stage)
}

/** The phase of the stage's screen. The first that fits counts. */
export function phaseOf(record: Stage10Memory): Stage10Phase {
  const [newest] = record.deployments
  if (record.working || driverElsewhere(record)) return 'running'
  // Production may be half-way between two versions. That comes first, even if earlier stages are being worked on again.
  if (newest?.result === 'in_progress') return 'interrupted'
  if (newest?.result === 'failed' && (isOfEarlierVersion(record, newest) || !isLocked(record))) {
    return 'failed'
  }
  if (isLocked(record)) return 'locked'
  if (newest && isApprovalMissing(record, newest)) return 'interrupted'
  if (isStageDone(record.stage) && liveVersion(record) !== null) return 'live'
  if (!record.config || (stageRoute(record) === 'docker' && !record.host)) return 'setup'
  if (record.schedule) return 'scheduled'
  return blockers(record).length ? 'blocked' : 'ready'
}

/** Why the version that has passed the test can't be released now, in sentences. */
export function blockers(record: Stage10Memory): string[] {
  const { upstream, config, setupProblem, image, checklist } = record
  const locked = isLocked(record)
  const reasons: string[] = []
  if (locked && upstream) reasons.push(`Approve stage ${pad2(upstream.number)} (${upstream.name}) first.`)
  if (!config) reasons.push(setupProblem ?? 'Set up the production address first.')
  if (!image) reasons.push('No image passed the test environment: deploy to test first.')
  for (const { passed, label, detail } of preflightItems(record)) {
    if (passed === false) reasons.push(`${label}: ${detail ?? 'failed'}`)
  }
  if (!checklist && !locked) reasons.push('The pre-flight checklist couldn’t be read.')
  return reasons
}

/** Checks that also count when the live version goes out once more. */
const CONCERNS_THE_LIVE_ONE: readonly CheckKey[] = [
  'cloudflare_token_valid',
  'dns_tunnel_ready',
  'stored_data',
  'served_throughout',
]

/** Why the live version can't go out once more, in sentences. What stands in the way of the next version doesn't matter here. */
export function redeployBlockers(record: Stage10Memory): string[] {
  if (!record.config) return [record.setupProblem ?? 'Set up the production address first.']
  return preflightItems(record).flatMap(({ key, passed, label, detail }) =>
    passed !== false || !CONCERNS_THE_LIVE_ONE.includes(key) ? [] : `${label}: ${detail ?? 'failed'}`,
  )
}
