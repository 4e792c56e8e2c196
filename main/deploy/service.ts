// What the pipeline service keeps of deployments and of the environments that they make.

import type { Result } from '../core/result'
import { retry } from '../core/retry'
import { call, type Fact, idempotent, mayHaveArrived, path } from '../session'
import type {
  DeployEnvironment,
  Deployment,
  DeployRoute,
  DeployStep,
  DeployStepKey,
  EnvironmentRecord,
  PhasePreview,
  ReleaseOptions,
} from './records'

interface Version {
  /** As people see it. */
  imageTag: string
  commit: string | null
}

type NewDeployment = Version & { route: DeployRoute } & (
    | { environment: 'test'; source?: PhasePreview | null }
    | { environment: 'production'; confirmation: string; options?: ReleaseOptions }
  )

/** The newest first. */
export const listDeployments = (projectId: string, environment: DeployEnvironment, limit = 10) =>
  call<Deployment[]>(
    'GET',
    `${path`/projects/${projectId}/deployments`}?environment=${environment}&limit=${limit}`,
  )

const AGAIN_MS = [300, 1500]

/** An answer that got lost is asked for again: by its key, the service knows what it has done already. */
function begin(path: string, body: object): Promise<Result<Deployment>> {
  const key = idempotent()
  return retry(() => call<Deployment>('POST', path, body, key), {
    afterAnswer: (begun, attempt) =>
      begun.ok || !mayHaveArrived(begun.error) ? null : AGAIN_MS[attempt - 1],
  })
}

export const createDeployment = (projectId: string, deployment: NewDeployment) =>
  begin(path`/projects/${projectId}/deployments`, deployment)

const changeDeployment = (id: string, change: object) =>
  call<Deployment>('PATCH', path`/deployments/${id}`, change)

/** The run works on this deployment. */
export const linkRun = (id: string, runId: string) => changeDeployment(id, { runId })

/** For one that the service has made by itself. */
export const nameDeployment = (id: string, { imageTag, commit }: Version) =>
  changeDeployment(id, { imageTag, commit })

export const finishDeployment = (id: string, result: 'succeeded' | 'failed') =>
  changeDeployment(id, { result, finishedAt: new Date().toISOString() })

export const updateStep = (
  id: string,
  key: DeployStepKey,
  change: Pick<DeployStep, 'status'> & Partial<Pick<DeployStep, 'error' | 'likelyCauses'>>,
) => call<DeployStep>('PATCH', path`/deployments/${id}/steps/${key}`, change)

/** Puts a failed deployment in progress again, beginning with `fromStep`. */
export const retryDeployment = (id: string, fromStep: DeployStepKey) =>
  begin(path`/deployments/${id}/retry`, { fromStep })

/** A new deployment, which brings the version of that one back. */
export const rollback = (projectId: string, environment: DeployEnvironment, toDeploymentId: string) =>
  begin(`${placeOf(projectId, environment)}/rollback`, { toDeploymentId })

const placeOf = (projectId: string, environment: DeployEnvironment) =>
  path`/projects/${projectId}/environments/${environment}`

export const getEnvironment = (projectId: string, environment: DeployEnvironment) =>
  call<EnvironmentRecord>('GET', placeOf(projectId, environment))

type Place = Pick<EnvironmentRecord, 'url' | 'host' | 'container' | 'proxy' | 'dns' | 'health'>

/** The service refuses longer texts. */
const LONGEST_TEXT = 300

/** To be sent until it arrives. */
export function environmentFact(
  projectId: string,
  environment: DeployEnvironment,
  change: Partial<Place>,
): Fact {
  const texts = Object.entries(change).map(([name, value]) => [name, value?.slice(0, LONGEST_TEXT) ?? null])
  return { method: 'PATCH', path: placeOf(projectId, environment), body: Object.fromEntries(texts) }
}
