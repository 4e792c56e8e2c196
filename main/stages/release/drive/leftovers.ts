// Puts production in order after a release that didn't end as it should: it has failed, or the application or the
// computer has stopped in the middle of it. What it has changed is put back. If all of its steps had passed, it is
// completed instead. Until that has worked, it is tried again.

import type { Result } from '../../../core/result'
import type { Deployment } from '../../../deploy/records'
import type { Change } from '../../../deploy/way-back/records'
import { workNow } from '../../common/record'
import { tellSoon } from '../../common/runs'
import { refusedNow, start } from '../../common/work'
import type { Stage10Memory } from '../memory'
import { leftHalfWay } from '../record/deployments'
import { borrowsRun, driverElsewhere, isApprovalMissing, isLocked } from '../record/phase'
import { calledOf, type LiveRelease } from '../record/versions'
import type { ReleaseEntry, Stage10View } from '../records'
import { store } from '../store'
import { type ChosenRelease, type Journey, journeyOf, lookAtUnfinished, noteUnfinished } from './context'
import { finishDeployment, giveUp, putBack, succeed } from './ends'
import { cancelSteps, isEveryStepDone } from './steps'
import { type Releasing, takeRun } from './take-run'

const CUT_OFF = 'Interrupted: it was cut off before its end.'
/** From one attempt to put production in order to the next. */
const RETRY_MS = 60_000

/**
 * What it takes to go on with a deployment, or to put it back. Null: it was interrupted before anything was written down for it, and
 * therefore before anything was changed.
 */
function journeyFor(record: Stage10Memory, run: Releasing, deployment: Deployment): Journey | null {
  const entry = record.entries[deployment.id]
  if (!entry) return null
  return journeyOf(record, run, {
    deployment,
    entry: structuredClone(entry),
    mode: modeOf(deployment, entry),
  })
}

function modeOf(deployment: Deployment, entry: ReleaseEntry): ChosenRelease['mode'] {
  if (deployment.rollbackTargetDeploymentId !== null) return 'rollback'
  return entry.redeploy ? 'redeploy' : 'deploy'
}

/** Whether a release has changed something that still has to be put back. */
const hasLeftovers = (record: Stage10Memory): boolean => {
  const unfinished = leftHalfWay(record)
  return unfinished !== null && Boolean(record.entries[unfinished.id]?.plan.changes.length)
}

/**
 * Puts back what an earlier release has left, when the newest was interrupted before it had written anything down. Answers what couldn't
 * be put back.
 */
async function putEarlierBack(record: Stage10Memory, run: Releasing, newest: Deployment): Promise<Change[]> {
  const unfinished = leftHalfWay(record)
  const journey = unfinished && journeyFor(record, run, unfinished)
  if (!journey) return []
  await putBack(journey, newest)
  return journey.context.plan.changes
}

/**
 * Puts back what earlier releases have left, before the next one begins. Answers what couldn't be put back: the next release has to do
 * that if it fails, too.
 */
export async function takeLeftovers(record: Stage10Memory, run: Releasing): Promise<Change[]> {
  const [newest] = record.deployments
  if (!newest || newest.result === 'succeeded') return []

  const journey = journeyFor(record, run, newest)
  let remaining: Change[] = []
  if (journey) {
    const { plan } = journey.context
    if (plan.changes.length) run.say('Putting back what was changed…')
    await putBack(journey)
    // The changes stay in this release's plan until the next one has them in its own: the next one may not even begin.
    remaining = plan.changes
  } else {
    remaining = await putEarlierBack(record, run, newest)
  }
  if (newest.result !== 'in_progress') return remaining

  if (journey) giveUp(journey, CUT_OFF)
  else finishDeployment(record, newest.id, 'failed')
  // Only a release that has failed can be tried again.
  await tellSoon(store, record)
  return remaining
}

/** Completes the newest release, or puts back what it has left. Null: there is nothing to put in order. */
export function tidyUp(record: Stage10Memory): Result<Stage10View> | null {
  const [newest] = record.deployments
  if (!newest) return null
  const isOpen = newest.result === 'in_progress'
  const isFailedHalfWay = newest.result === 'failed' && hasLeftovers(record)
  if (!isOpen && !isApprovalMissing(record, newest) && !isFailedHalfWay) return null

  const isRollback = newest.rollbackTargetDeploymentId !== null
  const areStepsDone = newest.steps.every(({ status }) => status === 'succeeded' || status === 'skipped')
  const isLive = areStepsDone && newest.result !== 'failed' && record.entries[newest.id] !== undefined
  const activity = isLive
    ? `Completing the release of ${calledOf(record, newest)}…`
    : 'Putting production back…'
  const completedKind = isRollback ? 'rollback' : 'deploy'
  return start(
    store,
    record,
    { ...workNow(activity), step: null, kind: isLive ? completedKind : 'undo' },
    {
      async run(job) {
        // New code may have been approved since. Then the stage has no run to claim, and what is live is live all the same.
        const hasRunToClaim = isLive && !isLocked(record) && !borrowsRun(record, newest)
        const run = await takeRun(record, job, hasRunToClaim ? 'deploy' : 'rollback')
        if (isOpen) run.begins(newest.id)
        await completeOrPutBack(record, run, newest, { isLive })
        // Whoever reads the release anew right after this finds how it has ended.
        await tellSoon(store, record)
      },
      async failed({ stopped, lost: _, ...failure }) {
        if (!stopped) record.error = failure
      },
      ended: () => retryLater(record),
    },
  )
}

async function completeOrPutBack(
  record: Stage10Memory,
  run: Releasing,
  newest: Deployment,
  { isLive }: { isLive: boolean },
): Promise<void> {
  const journey = journeyFor(record, run, newest)
  if (!journey) {
    const isLogUnread = newest.runIds.some(id => record.readUpTo[id] === undefined)
    if (isLogUnread) {
      throw new Error(`What ${calledOf(record, newest)} has changed can’t be read now: try again.`)
    }
    const remaining = await putEarlierBack(record, run, newest)
    finishDeployment(record, newest.id, 'failed')
    noteUnfinished(record, { isUnfinished: remaining.length > 0 })
    return
  }
  if (isLive && isEveryStepDone(journey)) {
    await succeed(journey, null)
    return
  }
  await putBack(journey)
  if (newest.result === 'in_progress') giveUp(journey, CUT_OFF)
  noteUnfinished(record, { isUnfinished: journey.context.plan.changes.length > 0 })
}

/** Takes the first release away, so that its address shows again what stood there before. */
export function giveAddressBack(record: Stage10Memory, { deployment }: LiveRelease): Result<Stage10View> {
  return start(
    store,
    record,
    { ...workNow('Giving the address back…'), step: null, kind: 'undo' },
    {
      async run(job) {
        const run = await takeRun(record, job, 'rollback')
        const journey = journeyFor(record, run, deployment)
        if (!journey) {
          throw new Error(`What stood there before ${calledOf(record, deployment)} can’t be read now.`)
        }
        const { plan, savePlan } = journey.context
        const { tookOver = [], forwardHost, hostPort } = plan
        // The changes say where the address led after them. A redeploy or a rollback may have moved that to another port since.
        const withPortOfToday = (change: Change): Change =>
          change.kind === 'proxy' && hostPort !== null
            ? { ...change, now: { forwardHost, forwardPort: hostPort } }
            : change
        plan.changes = [...tookOver.map(withPortOfToday), { kind: 'started', name: plan.container }]
        await savePlan()
        await putBack(journey)
        // `tookOver` is needed for the next attempt as long as anything is left to put back.
        if (!plan.changes.length) {
          plan.tookOver = undefined
          await savePlan().catch(() => {})
        }

        cancelSteps(journey)
        finishDeployment(record, deployment.id, 'failed')
        noteUnfinished(record, { isUnfinished: plan.changes.length > 0 })
        await tellSoon(store, record)
      },
      async failed({ stopped, lost: _, ...failure }) {
        if (!stopped) record.error = failure
      },
      ended: () => retryLater(record),
    },
  )
}

/** Ids of the projects for which a next attempt is planned. */
const waitingToRetry = new Set<string>()
/** Codes of errors after which no further attempt can help: the project is gone, or this user has left it. */
const FINAL_CODES = ['not_found', 'forbidden']

/** Plans the next attempt when something couldn't be put back. After the application has ended, its next start goes on with it. */
export function retryLater(record: Stage10Memory): void {
  const { id } = record.project
  const [newest] = record.deployments
  if (newest?.result !== 'failed' || !hasLeftovers(record) || waitingToRetry.has(id)) return
  waitingToRetry.add(id)
  const retry = async () => {
    waitingToRetry.delete(id)
    const answer = await putInOrder(id).catch(() => null)
    // Work that has begun plans its next attempt itself.
    if (record.working) return
    const isFinal = answer !== null && !answer.ok && FINAL_CODES.includes(answer.error.code)
    if (!isFinal) retryLater(record)
  }
  setTimeout(() => void retry(), RETRY_MS).unref()
}

/** Begins to put production in order, unless somebody is working on the release. */
const putInOrder = (projectId: string): Promise<Result<Stage10View>> =>
  store.use(
    projectId,
    record => {
      // The refusal itself is shown to nobody, so it needs no text.
      const isSomebodyAtWork = refusedNow(record, '') !== null || Boolean(driverElsewhere(record))
      // Whoever works on the release puts it in order as well.
      if (!isSomebodyAtWork && !tidyUp(record)) noteUnfinished(record, { isUnfinished: false })
      return store.reply(record)
    },
    { reload: true },
  )

/** Called once, at start-up: production is put in order also while nobody opens the project. */
export const putCutOffInOrder = (): void => lookAtUnfinished(putInOrder)
