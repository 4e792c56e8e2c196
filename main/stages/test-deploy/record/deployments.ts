// Questions about the deployments in the stage's record. The newest comes first, and is the one that the stage is about.

import type { Deployment, DeployRoute } from '../../../deploy/records'
import type { DeployPlan } from '../../../deploy/steps/records'
import { isStageDone } from '../../../pipeline'
import type { Stage08Memory } from '../memory'

/** Whether a hosting service runs the product, and not the user's own test host. */
export const isHosted = (route: DeployRoute): boolean => route !== 'docker'

/** Testing isn't approved yet. Until then, only previews of merged phases can be deployed. */
export const isEarly = ({ upstream }: Pick<Stage08Memory, 'upstream'>): boolean =>
  upstream !== null && !isStageDone(upstream)

/** The merged phase that the deployment shows. Null: it is no preview, but the whole tested product. */
export function phaseOfDeployment(
  { index }: Pick<Stage08Memory, 'index'>,
  { id, source }: Pick<Deployment, 'id' | 'source'>,
): { number: number; name: string } | null {
  const phaseInIndex = index[id]?.phase
  const number = source?.phaseNumber ?? phaseInIndex?.number
  if (number === undefined) return null
  return { number, name: source?.phaseName || phaseInIndex?.name || `Phase ${number}` }
}

/** Ids of the runs whose logs tell of a deployment, the newest first. */
export const runsOfDeployment = (
  { index }: Pick<Stage08Memory, 'index'>,
  { id, runIds }: Pick<Deployment, 'id' | 'runIds'>,
): string[] => [...new Set([...runIds, ...(index[id]?.runIds ?? [])])].reverse()

/** Whether the deployment has stopped the live version, while visitors don't get to the new one yet. */
export function isLiveStopped({ alone, changes }: DeployPlan, { steps }: Pick<Deployment, 'steps'>): boolean {
  // The live version was stopped for one of two reasons. Either it had the stored data for itself (`alone`): then visitors get to
  // the new one once the proxy is pointed to it. Or the new one needed its port, and has the address as soon as it answers there.
  const servingStep = steps.find(({ key }) => key === (alone ? 'configure_proxy' : 'start_container'))
  return servingStep?.status !== 'succeeded' && changes.some(({ kind }) => kind === 'container')
}

// ── Changes ──────────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Replaces a deployment, or adds it as the newest. Events, lines and diagnosis belong to the newest one, so they begin anew
 * with it.
 */
export function putDeployment(record: Stage08Memory, deployment: Deployment): void {
  const position = record.deployments.findIndex(({ id }) => id === deployment.id)
  if (position >= 0) {
    record.deployments = record.deployments.with(position, deployment)
  } else {
    record.deployments = [deployment, ...record.deployments]
    record.events = []
    record.lines = new Map()
    record.diagnosis = null
  }
}
