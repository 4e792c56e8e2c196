// Deploys one version to the test environment, step by step.

import { Failed, type Result } from '../../../core/result'
import { unlessAborted } from '../../../core/time-limit'
import type { Deployment } from '../../../deploy/records'
import { finishDeployment } from '../../../deploy/service'
import { StepError } from '../../../deploy/steps/errors'
import type { Checkout } from '../../../git'
import { isStageDone, settleBefore } from '../../../pipeline'
import { path } from '../../../session'
import { fetchNewest, hasCommit, openRepository } from '../../common/deploying/commit'
import { type EarlyEnds, endEarly, isWaiting } from '../../common/deploying/ours'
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
import { chooseDeployment, commitFor, type Wanted } from './choose'
import { type Journey, journeyOf } from './context'
import { fail, giveUp, putBack, succeed } from './ends'
import { aroundDeployment, type Blocked } from './later'
import { makePlan } from './plan'
import { BEFORE } from './report'
import { noteRestored } from './restore'
import { runSteps } from './steps'
import { type Deploying, takeRun } from './take-run'
import { recheckTools } from './tools'

/** "auto": nobody has asked for it, so it fails in silence and the autopilot goes on counting. */
export function drive(
  record: Stage08Memory,
  mode: DriveMode,
  trigger: 'user' | 'auto' = 'user',
  /** What a way back leads to: what was offered, whatever visitors see by the time that it begins. */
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
        if (!stopped && run) whatFollows(record, run, mode)
      },
    },
  )
}

function whatFollows(record: Stage08Memory, { run, isBorrowed }: Deploying, mode: DriveMode): void {
  const [newest] = record.deployments
  // The run may have ended before it made a deployment.
  if (!newest?.runIds.includes(run.id)) return
  const returned = isBorrowed || mode === 'rollback' ? null : returnedTo(record.project, record.stage, run.id)
  if (newest.result === 'succeeded') {
    aroundDeployment().passed(record)
    if (!isBorrowed && isStageDone(record.stage)) {
      void startNextStage(record.project, record.stage.number).catch(() => {})
    }
  } else if (newest.result === 'failed' && mode !== 'rollback') {
    aroundDeployment().failed(record, returned)
  }
}

async function deploy(record: Stage08Memory, run: Deploying, wanted: Wanted): Promise<void> {
  let journey: Journey | null = null
  try {
    journey = await begin(record, run, wanted, begun => {
      journey = begun
    })
    await runSteps(journey)
    await succeed(journey)
  } catch (error) {
    await endEarly(store, { record, run, journey, error }, EARLY_ENDS)
  }
}

async function begin(
  record: Stage08Memory,
  run: Deploying,
  wanted: Wanted,
  begun: (journey: Journey) => void,
): Promise<Journey> {
  const { mode, trigger } = wanted
  const missing = setupMissing(record)
  if (missing) throw new Failed(missing)
  const { env, signal } = run
  run.say('Fetching the repository…')
  const checkout = await openRepository(record.project, { env, signal })
  record.checkout = checkout
  let notHere: string[] = []
  if (mode === 'start') {
    // What was tested may still be on its way to the base branch.
    notHere = await unlessAborted(signal, settleBefore(record.project, record.stage.number))
    await fetchNewest(checkout, signal)
  } else {
    const commit = commitFor(record, wanted)
    if (commit && !(await hasCommit(checkout, commit))) await fetchNewest(checkout, signal).catch(() => {})
    signal.throwIfAborted()
  }
  if (mode !== 'resume' && mode !== 'retry') await leaveEarlier(record, run, checkout)
  const chosen = await chooseDeployment(record, wanted, checkout)
  const { deployment, sha } = chosen
  aroundDeployment().begins(record, trigger, mode)
  putDeployment(record, { ...deployment, runIds: [...new Set([...deployment.runIds, run.run.id])] })
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${deployment.id}`,
    body: { runId: run.run.id },
  })

  run.begins(deployment.id)
  run.say(ABOUT[deployment.route])
  const isNew = mode === 'start' || mode === 'phase'
  if (isNew && sha && deployment.route === 'docker') await decideCompose(record, checkout, sha)
  const plan = await makePlan(record, chosen, run)
  record.retryAt = null
  const journey = journeyOf(record, run, deployment, plan, checkout)
  begun(journey)
  await journey.context.savePlan()
  const { version, image, compose } = plan
  const known = record.index[deployment.id]
  remember(record, deployment.id, {
    ...(sha && { sha, version, image, compose: compose && { file: compose.file, service: compose.service } }),
    runIds: [...new Set([...(known?.runIds ?? []), run.run.id])],
  })
  const problem = await addressProblem(journey.context)
  if (problem) throw blockedBy({ problem })
  return isHosted(deployment.route) || mode === 'resume' || mode === 'rollback'
    ? journey
    : checked(journey, notHere)
}

/** A deployment that didn't come to its end may have left the address leading nowhere. The next one begins from order. */
async function leaveEarlier(record: Stage08Memory, run: Deploying, checkout: Checkout): Promise<void> {
  const [earlier] = record.deployments
  const plan = planOf(record)
  if (!earlier || earlier.result === 'succeeded' || isWaiting(earlier)) return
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

const ABOUT = {
  docker: 'Reaching the test host…',
  vercel: 'Planning the Vercel deployment…',
  github_actions: 'Planning the GitHub Actions deployment…',
}

/** The check may have filled in variables. */
async function checked(journey: Journey, notHere: readonly string[]): Promise<Journey> {
  const { record, run, context } = journey
  run.say('Checking the setup…')
  const blocked = await aroundDeployment().preflight(record, context, run.tell, notHere)
  const { deployment, plan, checkout } = context
  if (record.setup) plan.marks = setupMarks(record.setup, deployment.route)
  await context.savePlan()
  if (blocked) throw blockedBy(blocked)
  return journeyOf(record, run, deployment, plan, checkout)
}

const blockedBy = ({ problem, isDockerDown }: Blocked): StepError =>
  isDockerDown
    ? new StepError(
        BEFORE + problem,
        [
          'The Docker daemon on the test host is stopped or restarting (systemctl status docker).',
          'Docker was upgraded or the host rebooted, and the service didn’t start again.',
          'The disk is full, so the daemon can’t start (df -h, then docker system df).',
        ],
        { toolId: 'docker', unreachable: true, code: 'blocked' },
      )
    : new StepError(BEFORE + problem, [], { toolId: null, code: 'blocked' })

const EARLY_ENDS: EarlyEnds<Journey> = {
  quit: bringLiveBack,
  left: bringLiveBack,
  replaced: giveUp,
  failed: fail,
}

/**
 * Nobody here goes on with it. Where the live version was stopped for one that doesn't answer yet, it is started again. False: that hasn't
 * worked yet.
 */
async function bringLiveBack(journey: Journey): Promise<boolean> {
  const { plan, deployment } = journey.context
  const known = journey.record.deployments.find(({ id }) => id === deployment.id)
  if (!isLiveStopped(plan, known ?? { steps: [] })) return true
  await putBack(journey)
  const isBack = !plan.changes.some(({ kind }) => kind === 'container')
  if (isBack) noteRestored(deployment.id)
  return isBack
}
