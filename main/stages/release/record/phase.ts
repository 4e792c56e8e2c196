// Where the stage stands, and what keeps a release from starting.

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

/** A rollback has no run of its own that would tell: whoever makes one leaves signs in the log. */
export const driverElsewhere = (r: Stage10Memory): Run['drive'] =>
  elsewhereOf(r) ?? signedElsewhere(lastEvent(r, 'sign', r.deployments[0]?.id), r.deployments[0])

/** The stage before isn't approved: nothing new may go out. What is live can still be looked after. */
export const isLocked = ({ upstream }: Pick<Stage10Memory, 'upstream'>): boolean =>
  upstream !== null && !isStageDone(upstream)

const isRollback = ({ rollbackTargetDeploymentId }: Deployment): boolean =>
  rollbackTargetDeploymentId !== null

/** The deployment is about a version that was live before, and doesn't wait for any stage. */
const isOfLive = ({ entries }: Stage10Memory, deployment: Deployment): boolean =>
  isRollback(deployment) || entries[deployment.id]?.redeploy === true

/** Another version has passed everything since: that one is what the stage waits for. */
const hasNext = (r: Stage10Memory, deployment: Deployment): boolean =>
  r.image !== null && r.image.version !== versionOf(r, deployment) && !isLocked(r) && !r.upstream?.stale

/**
 * The release is live, and its approval is missing: the application has ended, or the service was away in that moment.
 * Not one of an earlier iteration, nor one that was approved before the code was worked on again.
 */
export function isUnsaid(r: Stage10Memory, deployment: Deployment): boolean {
  const { runs, stage } = r
  if (hasNext(r, deployment)) return false
  const own = runs.filter(({ id }) => deployment.runIds.includes(id))
  const has = (wanted: Run['status']) => own.some(({ status }) => status === wanted)
  if (deployment.result !== 'succeeded' || isRollback(deployment) || !own.length || has('done')) return false
  // The stage stays done while the next version goes out.
  return has('needs_review') || !isStageDone(stage)
}

export function phaseOf(r: Stage10Memory): Stage10Phase {
  const [newest] = r.deployments
  if (r.working || driverElsewhere(r)) return 'running'
  // Production may be half-way between two versions, whatever the next iteration is at.
  if (newest?.result === 'in_progress') return 'interrupted'
  if (newest?.result === 'failed' && (isOfLive(r, newest) || !isLocked(r))) return 'failed'
  if (isLocked(r)) return 'locked'
  if (newest && isUnsaid(r, newest)) return 'interrupted'
  if (isStageDone(r.stage) && liveVersion(r) !== null) return 'live'
  if (!r.config || (stageRoute(r) === 'docker' && !r.host)) return 'setup'
  if (r.schedule) return 'scheduled'
  return blockers(r).length ? 'blocked' : 'ready'
}

/** Why the version that has passed can't be released now. */
export function blockers(r: Stage10Memory): string[] {
  const { upstream, config, setupProblem, image, checklist } = r
  const locked = isLocked(r)
  const reasons: string[] = []
  if (locked && upstream) reasons.push(`Approve stage ${pad2(upstream.number)} (${upstream.name}) first.`)
  if (!config) reasons.push(setupProblem ?? 'Set up the production address first.')
  if (!image) reasons.push('No image passed the test environment: deploy to test first.')
  for (const { passed, label, detail } of preflightItems(r)) {
    if (passed === false) reasons.push(`${label}: ${detail ?? 'failed'}`)
  }
  if (!checklist && !locked) reasons.push('The pre-flight checklist couldn’t be read.')
  return reasons
}

const CONCERNS_THE_LIVE_ONE: readonly CheckKey[] = [
  'cloudflare_token_valid',
  'dns_tunnel_ready',
  'stored_data',
  'served_throughout',
]

/** Why the live version can't go out once more. What has become of the next one meanwhile doesn't matter to it. */
export function redeployBlockers(r: Stage10Memory): string[] {
  if (!r.config) return [r.setupProblem ?? 'Set up the production address first.']
  return preflightItems(r).flatMap(({ key, passed, label, detail }) =>
    passed !== false || !CONCERNS_THE_LIVE_ONE.includes(key) ? [] : `${label}: ${detail ?? 'failed'}`,
  )
}
