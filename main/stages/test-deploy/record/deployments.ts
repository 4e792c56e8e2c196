// The deployments of a project's test environment, as the record holds them: the newest one is what the stage is about.

import type { Deployment, DeployRoute } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { isStageDone } from '../../../pipeline'
import type { Stage08Memory } from '../memory'

export const isHosted = (route: DeployRoute): boolean => route !== 'docker'

/** Testing isn't approved: only merged phases can be looked at. */
export const isEarly = ({ upstream }: Pick<Stage08Memory, 'upstream'>): boolean =>
  upstream !== null && !isStageDone(upstream)

/** The merged phase that a preview shows. */
export function phaseOfDeployment(
  { index }: Pick<Stage08Memory, 'index'>,
  { id, source }: Pick<Deployment, 'id' | 'source'>,
): { number: number; name: string } | null {
  const known = index[id]?.phase
  const number = source?.phaseNumber ?? known?.number
  if (number === undefined) return null
  return { number, name: source?.phaseName || known?.name || `Phase ${number}` }
}

/** The runs whose logs tell of a deployment, the newest first. */
export const runsOfDeployment = (
  { index }: Pick<Stage08Memory, 'index'>,
  { id, runIds }: Pick<Deployment, 'id' | 'runIds'>,
): string[] => [...new Set([...runIds, ...(index[id]?.runIds ?? [])])].reverse()

/** The live version was stopped for one that visitors don't get to yet. */
export function isLiveStopped({ alone, changes }: DeployPlan, { steps }: Pick<Deployment, 'steps'>): boolean {
  // On the same port, it has the address as soon as it answers.
  const served = steps.find(({ key }) => key === (alone ? 'configure_proxy' : 'start_container'))
  return served?.status !== 'succeeded' && changes.some(({ kind }) => kind === 'container')
}

// ── Changes ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** A new deployment becomes the newest; what was known of the one before is its own. */
export function putDeployment(record: Stage08Memory, deployment: Deployment): void {
  const at = record.deployments.findIndex(({ id }) => id === deployment.id)
  if (at >= 0) {
    record.deployments = record.deployments.with(at, deployment)
  } else {
    record.deployments = [deployment, ...record.deployments]
    record.events = []
    record.lines = new Map()
    record.diagnosis = null
  }
}
