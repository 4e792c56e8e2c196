// Deploys one version to the test environment, step by step.

import { Failed, type Result } from '../../../core/result'
import { unlessAborted } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'
import { finishDeployment } from '../../../deploy/service'
import { StepError } from '../../../deploy/steps/errors'
import type { DeployPlan } from '../../../deploy/steps/records'
import type { Checkout } from '../../../git'
import { isStageDone, mergeEarlierStages } from '../../../pipeline'
import { path } from '../../../session'
import { fetchNewest, hasCommit, openRepository } from '../../common/deploying/commit'
import { type EarlyEnds, endEarly, isNotBegun } from '../../common/deploying/ours'
import { workNow } from '../../common/record'
import { start } from '../../common/work'
import { returnedTo, startNextStage } from '../../starters'
import type { Stage08Memory } from '../memory'
import { addressProblem } from '../preflight/address'
import { decideCompose } from '../preflight/decide-compose'
import { isHosted, isLiveStopped, putDeployment } from '../record/deployments'
import { planOf } from '../record/fold'
import { remember } from '../record/index-file'
import { setupMarks } from '../record/marks'
import { setupMissing } from '../record/phase'
import type { DriveMode, Stage08View } from '../records'
import { store } from '../store'
import { chooseDeployment, commitFor, type DeployRequest } from './choose'
import { type Journey, journeyOf } from './context'
import { fail, giveUp, putBack, succeed } from './ends'
import { type Blocked, deploymentHooks } from './hooks'
import { makePlan } from './plan'
import { BLOCKED_PREFIX } from './report'
import { noteRestored } from './restore'
import { runSteps } from './steps'
import { type Deploying, takeRun } from './take-run'
import { recheckTools } from './tools'

/**
 * Starts a deployment and answers the view while it runs. With the trigger "auto" no user has asked for it: it fails silently
 * when it couldn't even begin, and the autopilot goes on counting its attempts.
 */
export function drive(
  record: Stage08Memory,
  mode: DriveMode,
  trigger: 'user' | 'auto' = 'user',
  /** For a rollback: the deployment to bring back, as the user was offered it. The live version may have changed since. */
  target: Deployment | null = null,
): Result<Stage08View> {
  let run: Deploying | null = null
  return start(
    store,
    record,
    { ...workNow('Starting…'), step: null },
    {
      async run(job) {
        try {
          await recheckTools(record, job)
          run = await takeRun(record, job, mode, trigger)
          await deploy(record, run, { mode, trigger, target })
        } finally {
          if (mode === 'phase') record.phaseRequest = null
        }
      },
      async failed({ stopped, lost, ...failure }) {
        if (!stopped && !lost && (trigger === 'user' || run)) record.error = failure
      },
      ended(stopped) {
        if (!stopped && run) startFollowUps(record, run, mode)
      },
    },
  )
}

/** After the end of a deployment: the next stage begins, or the autopilot looks at the failure. */
function startFollowUps(record: Stage08Memory, { run, isBorrowed }: Deploying, mode: DriveMode): void {
  const [newest] = record.deployments
  // The run may have ended before it made a deployment.
  if (!newest?.runIds.includes(run.id)) return

  // Only a run of this stage can send the work back to an earlier one. That of a preview is borrowed from the implementation.
  const returnedStage =
    isBorrowed || mode === 'rollback' ? null : returnedTo(record.project, record.stage, run.id)
  if (newest.result === 'succeeded') {
    deploymentHooks().onPassed(record)
    if (!isBorrowed && isStageDone(record.stage)) {
      void startNextStage(record.project, record.stage.number).catch(() => {})
    }
  } else if (newest.result === 'failed' && mode !== 'rollback') {
    deploymentHooks().onFailed(record, returnedStage)
  }
}

async function deploy(record: Stage08Memory, run: Deploying, request: DeployRequest): Promise<void> {
  let journey: Journey | null = null
  try {
    journey = await begin(record, run, request, planned => {
      journey = planned
    })
    await runSteps(journey)
    await succeed(journey)
  } catch (error) {
    await endEarly(store, { record, run, journey, error }, EARLY_ENDS)
  }
}

/**
 * Everything before the first step. `onPlanned` gets the journey as soon as there is one: when something fails behind that
 * point, the deployment has to be ended, and not only the run.
 */
async function begin(
  record: Stage08Memory,
  run: Deploying,
  request: DeployRequest,
  onPlanned: (journey: Journey) => void,
): Promise<Journey> {
  const { mode, trigger } = request
  const missing = setupMissing(record)
  if (missing) throw new Failed(missing)

  run.say('Fetching the repository…')
  const checkout = await openRepository(record.project, { env: run.env, signal: run.signal })
  record.checkout = checkout
  const missingWork = await fetchCode(record, run, request, checkout)
  if (mode !== 'resume' && mode !== 'retry') await endEarlierDeployment(record, run, checkout)

  const chosenDeployment = await chooseDeployment(record, request, checkout)
  const { deployment, sha } = chosenDeployment
  deploymentHooks().onBegin(record, trigger, mode)
  putDeployment(record, { ...deployment, runIds: [...new Set([...deployment.runIds, run.run.id])] })
  // By the run, others find the deployment's log.
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${deployment.id}`,
    body: { runId: run.run.id },
  })

  run.begins(deployment.id)
  run.say(FIRST_ACTIVITY[deployment.route])
  const isNew = mode === 'start' || mode === 'phase'
  if (isNew && sha && deployment.route === 'docker') await decideCompose(record, checkout, sha)
  const plan = await makePlan(record, chosenDeployment, run)
  record.retryAt = null
  const journey = journeyOf(record, run, deployment, plan, checkout)
  onPlanned(journey)
  await journey.context.savePlan()
  rememberPlan(record, plan, run.run.id)

  const problem = await addressProblem(journey.context)
  if (problem) throw blockedBy({ problem })
  const needsPreflight = !isHosted(deployment.route) && mode !== 'resume' && mode !== 'rollback'
  return needsPreflight ? runPreflight(journey, missingWork) : journey
}

/** Gets the commit to deploy into the checkout. Answers what was approved and isn't in it yet, as sentences. */
async function fetchCode(
  record: Stage08Memory,
  { signal }: Deploying,
  request: DeployRequest,
  checkout: Checkout,
): Promise<string[]> {
  if (request.mode === 'start') {
    // What was tested may still be on its way to the base branch.
    const missingWork = await unlessAborted(signal, mergeEarlierStages(record.project, record.stage.number))
    await fetchNewest(checkout, signal)
    return missingWork
  }
  const commit = commitFor(record, request)
  if (commit && !(await hasCommit(checkout, commit))) await fetchNewest(checkout, signal).catch(() => {})
  signal.throwIfAborted()
  return []
}

/** Keeps on this computer what a later rollback to this version needs. */
function rememberPlan(record: Stage08Memory, plan: DeployPlan, runId: string): void {
  const { deploymentId, sha, version, image, compose } = plan
  const earlierRunIds = record.index[deploymentId]?.runIds ?? []
  remember(record, deploymentId, {
    ...(sha && { sha, version, image, compose: compose && { file: compose.file, service: compose.service } }),
    runIds: [...new Set([...earlierRunIds, runId])],
  })
}

/** Undoes what an unfinished deployment has changed: it may have left the address leading nowhere. */
async function endEarlierDeployment(
  record: Stage08Memory,
  run: Deploying,
  checkout: Checkout,
): Promise<void> {
  const [earlier] = record.deployments
  const plan = planOf(record)
  if (!earlier || earlier.result === 'succeeded' || isNotBegun(earlier)) return
  if (!plan) {
    // The deployment was cut off before it had a plan: there is nothing to put back.
    if (earlier.result === 'in_progress') await finishDeployment(earlier.id, 'failed')
    return
  }
  const journey = journeyOf(record, run, earlier, plan, checkout)
  if (plan.changes.length) run.say('Putting back what was changed…')
  await putBack(journey)
  if (earlier.result === 'in_progress') giveUp(journey)
}

const FIRST_ACTIVITY = {
  docker: 'Reaching the test host…',
  vercel: 'Planning the Vercel deployment…',
  github_actions: 'Planning the GitHub Actions deployment…',
}

/** Answers a new journey: the check may have filled in variables, which change the setup and the plan. */
async function runPreflight(journey: Journey, missingWork: readonly string[]): Promise<Journey> {
  const { record, run, context } = journey
  run.say('Checking the setup…')
  const blocked = await deploymentHooks().preflight(record, context, run.tell, missingWork)
  const { deployment, plan, checkout } = context
  if (record.setup) plan.marks = setupMarks(record.setup, deployment.route)
  await context.savePlan()
  if (blocked) throw blockedBy(blocked)
  return journeyOf(record, run, deployment, plan, checkout)
}

/** The error of a deployment that the checks before it don't let begin. */
function blockedBy({ problem, isDockerDown }: Blocked): StepError {
  const message = BLOCKED_PREFIX + problem
  if (!isDockerDown) return new StepError(message, [], { toolId: null, code: 'blocked' })
  const causes = [
    'The Docker daemon on the test host is stopped or restarting (systemctl status docker).',
    'Docker was upgraded or the host rebooted, and the service didn’t start again.',
    'The disk is full, so the daemon can’t start (df -h, then docker system df).',
  ]
  return new StepError(message, causes, { toolId: 'docker', unreachable: true, code: 'blocked' })
}

const EARLY_ENDS: EarlyEnds<Journey> = {
  quit: bringLiveBack,
  leftAlone: bringLiveBack,
  replaced: giveUp,
  failed: fail,
}

/**
 * This computer doesn't go on with the deployment. If it has stopped the live version for one that doesn't answer yet, the live
 * version is started again. Answers false when that didn't work.
 */
async function bringLiveBack(journey: Journey): Promise<boolean> {
  const { plan, deployment } = journey.context
  const currentDeployment = journey.record.deployments.find(({ id }) => id === deployment.id)
  if (!isLiveStopped(plan, currentDeployment ?? { steps: [] })) return true

  await putBack(journey)
  const isBack = !plan.changes.some(({ kind }) => kind === 'container')
  if (isBack) noteRestored(deployment.id)
  return isBack
}
