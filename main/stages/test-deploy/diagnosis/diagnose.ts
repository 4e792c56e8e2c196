// Lets an agent find out why the newest deployment has failed. The diagnosis goes into the run's log, so that colleagues see it
// too.

import { stageOfKind } from '../../../../common/stage-kinds'
import { OS } from '../../../core/platform'
import { getShellEnv } from '../../../core/process'
import { fail, type Result } from '../../../core/result'
import type { Deployment, DeployStep } from '../../../deploy/records'
import { type Checkout, findCheckout } from '../../../git'
import type { Run } from '../../../session/records'
import { mendRun } from '../../common/mending'
import { isBusy, workNow } from '../../common/record'
import { runsOf } from '../../common/store-loading'
import { isLost, type Job, no, STOPPED, start } from '../../common/work'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import { eventChunk, isBorrowedRun } from '../record/log'
import type { Diagnosis, Stage08View } from '../records'
import { store } from '../store'
import { readFailedDeployment } from './failure'
import { investigate } from './investigate'

const FIRST_ACTIVITY = 'Gathering the failure…'

/** By the project's id: resolves when its diagnosis is over. */
const runningDiagnoses = new Map<string, Promise<void>>()

export const diagnose = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, async record => {
    const checkout = record.checkout ?? (await findCheckout(projectId))
    if (isBusy(record)) return fail('busy', 'Wait for the deployment to finish.')
    if (record.sideWork.has(DIAGNOSIS)) {
      return fail('busy', 'The agent is already investigating this failure.')
    }
    if (record.sideWork.has(CHAT)) {
      return fail('busy', 'The agent is working on your request: wait for it, or stop it.')
    }

    const [deployment] = record.deployments
    const failedStep = deployment?.steps.find(({ status }) => status === 'failed')
    if (deployment?.result !== 'failed' || !failedStep) {
      return no('Only a failed deployment step can be investigated.')
    }
    // The setup has the secret values that must be hidden from the agent. With a hosting service there may be none.
    if (record.setupProblem) return fail('setup_required', record.setupProblem)
    if (!record.setup && deployment.route === 'docker') {
      return fail('setup_required', 'Set up the test environment first.')
    }
    if (!checkout) return no(`There’s no checkout of the project on ${OS.thisDevice} to investigate.`)

    record.diagnosis = newDiagnosis(deployment, failedStep)
    return startDiagnosis(record, deployment, checkout)
  })

const newDiagnosis = (deployment: Deployment, failedStep: DeployStep): Diagnosis => ({
  deploymentId: deployment.id,
  step: failedStep.key,
  failedAt: failedStep.finishedAt,
  status: 'running',
  startedAt: new Date().toISOString(),
  finishedAt: null,
  agent: null,
  model: null,
  costUsd: 0,
  activity: FIRST_ACTIVITY,
  trail: [],
  summary: null,
  rootCause: null,
  confidence: null,
  evidence: [],
  fixes: [],
  raw: null,
  error: null,
})

function startDiagnosis(
  record: Stage08Memory,
  deployment: Deployment,
  checkout: Checkout,
): Result<Stage08View> {
  let onEnd = () => {}
  const ended = new Promise<void>(resolve => {
    onEnd = resolve
  })
  runningDiagnoses.set(record.project.id, ended)

  const update = (change: Partial<Diagnosis>) => {
    if (record.diagnosis) record.diagnosis = { ...record.diagnosis, ...change }
  }
  const finish = async (change: Partial<Diagnosis>) => {
    update({ ...change, activity: null, finishedAt: new Date().toISOString() })
    if (change.status === 'stopped') return
    await logDiagnosis(record).catch(error => console.error('[plovin]', error))
  }
  const run = async (job: Job) => {
    const { signal, say } = job
    whenLost(signal, onEnd)
    // When the autopilot has started the diagnosis, it has claimed the run already.
    if (!record.sideWork.has(AUTOPILOT)) await mendRun(record, job)

    const failure = await readFailedDeployment(record)
    if (!failure) throw new Error('Only a failed deployment step can be investigated.')
    const show = (activity: string, trail: string[] = []) => {
      update({ activity, ...(trail.length && { trail }) })
      say(activity)
    }
    const env = await getShellEnv()
    const [runId = null] = runsOfDeployment(record, deployment)
    await finish(await investigate(record, failure, { checkout, env, signal, runId, show }))
  }
  return start(
    store,
    record,
    // `whole` is for the question whether to quit meanwhile: `activity` may only tell of a detail then.
    { ...workNow(FIRST_ACTIVITY), step: null, whole: 'The agent is investigating a failed deployment…' },
    {
      run,
      failed: ({ message, stopped }) =>
        finish(stopped ? { status: 'stopped' } : { status: 'failed', error: message }),
      ended: () => onEnd(),
    },
    DIAGNOSIS,
  )
}

/**
 * Calls `onLost` when the application quits or another computer takes over the run. The work's end isn't told then, and without
 * this, whoever waits for it would wait for ever.
 */
export const whenLost = (signal: AbortSignal, onLost: () => void): void =>
  signal.addEventListener('abort', () => isLost(signal) && onLost(), { once: true })

/** Waits until the diagnosis under way is over, and answers it. */
export async function waitForDiagnosis(record: Stage08Memory): Promise<Diagnosis | null> {
  await runningDiagnoses.get(record.project.id)
  return record.diagnosis
}

export const stopDiagnosis = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    const investigation = record.sideWork.get(DIAGNOSIS)
    if (!investigation) return no('The agent isn’t investigating anything.')
    investigation.controller.abort(STOPPED)
    if (record.diagnosis) record.diagnosis = { ...record.diagnosis, activity: 'Stopping…' }
    store.emit(record)
    return store.reply(record)
  })

async function logDiagnosis(record: Stage08Memory): Promise<void> {
  const { diagnosis } = record
  const run = await runWithLog(record)
  if (!diagnosis || !run) return
  const { deploymentId } = diagnosis
  // Colleagues get the result, and not each of the agent's actions on the way to it.
  const event = { type: 'diagnosis' as const, deploymentId, diagnosis: { ...diagnosis, trail: [] } }
  store.log(record, run, [eventChunk(event, { isBorrowed: isBorrowedRun(record, run) })])
}

/** The run that has the newest deployment's log. For a preview, that is one of the implementation stage. */
async function runWithLog(record: Stage08Memory): Promise<Run | null> {
  const [deployment] = record.deployments
  const [id] = deployment ? runsOfDeployment(record, deployment) : []
  const ownRun = record.runs.find(run => run.id === id)
  const implementation = stageOfKind(record.project.stages, 'implementation')
  if (ownRun || !id || !implementation) return ownRun ?? null
  const runs = await runsOf(record.project, implementation)
  return (runs.ok && runs.data.find(run => run.id === id)) || null
}
