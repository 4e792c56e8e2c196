// Gathers what is known of the newest deployment's failure, for the rules that recognise known failures.

import { ssh } from '../../../connectors'
import { getShellEnv, shellQuoted } from '../../../core/process'
import type { Deployment, DeployStep } from '../../../deploy/records'
import type { Stage08Memory } from '../memory'
import { planOf } from '../record/fold'
import { readStepLines } from '../record/load'
import { type FailureReason, failureOfStep } from '../record/step-failure'
import type { FailureFacts } from './match'

export interface FailedStep extends FailureReason {
  deployment: Deployment
  step: DeployStep
  error: string
}

/** Null: the newest deployment hasn't failed. */
export function failedStep(record: Pick<Stage08Memory, 'deployments' | 'events'>): FailedStep | null {
  const [deployment] = record.deployments
  const step = deployment?.steps.find(({ status }) => status === 'failed')
  return deployment?.result === 'failed' && step
    ? { deployment, step, error: step.error ?? '', ...failureOfStep(record, step) }
    : null
}

const LONGEST_ERROR = 120

/** Equal for two failures of a deployment when they are the same but for numbers, such as ports and times. */
export const signatureOf = ({ deployment, step, error }: FailedStep): string =>
  `${deployment.id}:${step.key}:${error.replace(/\d+/g, '#').slice(0, LONGEST_ERROR)}`

export async function readFailureFacts(
  record: Stage08Memory,
  { deployment, step, error, code, status }: FailedStep,
  signal: AbortSignal,
): Promise<FailureFacts> {
  const [read, logs] = await Promise.all([
    readStepLines(record, step.key),
    containerLogs(record, step, signal),
  ])
  const lines = read.ok && read.data.length ? read.data : (record.lines.get(step.key) ?? [])
  return {
    step: step.key,
    route: deployment.route,
    error,
    causes: step.likelyCauses,
    logs,
    code,
    status,
    lines: lines.map(({ text }) => text),
    containerPort: record.setup?.containerPort ?? null,
    envKeys: Object.keys(record.setup?.env ?? {}),
  }
}

const READ_MS = 30_000

/**
 * What the product's container has printed last. Empty when there is no container yet, when the host can't be asked, and for
 * steps that aren't about the container.
 */
async function containerLogs(
  record: Stage08Memory,
  { key }: DeployStep,
  signal: AbortSignal,
): Promise<string> {
  const plan = planOf(record)
  if (!record.host || !plan?.container || (key !== 'start_container' && key !== 'smoke_test')) return ''
  const command = `docker logs --tail 200 ${shellQuoted(plan.container)} 2>&1`
  // Private: the product may print secrets, and the diagnostics log gets none of that.
  const options = { timeoutMs: READ_MS, signal, isPrivate: true }
  const { code, stdout } = await ssh(record.host, command, await getShellEnv(), options)
  return code === 0 ? stdout : ''
}
