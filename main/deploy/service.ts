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
    | {
        environment: 'test'
        /** The phase of the build that is shown before the product is tested. Null for the whole product. */
        source?: PhasePreview | null
      }
    | { environment: 'production'; confirmation: string; options?: ReleaseOptions }
  )

/** The newest deployment comes first. */
export const listDeployments = (projectId: string, environment: DeployEnvironment, limit = 10) =>
  call<Deployment[]>(
    'GET',
    `${path`/projects/${projectId}/deployments`}?environment=${environment}&limit=${limit}`,
  )

/** Pauses before the second and the third try. */
const RETRY_PAUSES_MS = [300, 1500]

/** When the answer gets lost, it is asked for again: by the request's key, the service knows what it has done already. */
function begin(path: string, body: object): Promise<Result<Deployment>> {
  const key = idempotent()
  return retry(() => call<Deployment>('POST', path, body, key), {
    afterAnswer: (result, attempt) =>
      result.ok || !mayHaveArrived(result.error) ? null : RETRY_PAUSES_MS[attempt - 1],
  })
}

export const createDeployment = (projectId: string, deployment: NewDeployment) =>
  begin(path`/projects/${projectId}/deployments`, deployment)

const changeDeployment = (id: string, change: object) =>
  call<Deployment>('PATCH', path`/deployments/${id}`, change)

/** Tells the service that the run works on this deployment. */
export const linkRun = (id: string, runId: string) => changeDeployment(id, { runId })

/** For a deployment that the service has made by itself: only the application knows its version. */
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

/** Begins a new deployment, which brings the version of an earlier one back. */
export const rollback = (projectId: string, environment: DeployEnvironment, toDeploymentId: string) =>
  begin(`${environmentPath(projectId, environment)}/rollback`, { toDeploymentId })

const environmentPath = (projectId: string, environment: DeployEnvironment) =>
  path`/projects/${projectId}/environments/${environment}`

export const getEnvironment = (projectId: string, environment: DeployEnvironment) =>
  call<EnvironmentRecord>('GET', environmentPath(projectId, environment))

/** The fields that the application reports. */
type ReportedFields = Pick<EnvironmentRecord, 'url' | 'host' | 'container' | 'proxy' | 'dns' | 'health'>

/** The service refuses longer texts. */
const LONGEST_TEXT = 300

/** A change of the environment's record, for the outbox: it is sent until it arrives. */
export function environmentFact(
  projectId: string,
  environment: DeployEnvironment,
  change: Partial<ReportedFields>,
): Fact {
  const texts = Object.entries(change).map(([name, value]) => [name, value?.slice(0, LONGEST_TEXT) ?? null])
  return { method: 'PATCH', path: environmentPath(projectId, environment), body: Object.fromEntries(texts) }
}
