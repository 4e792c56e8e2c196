// What a release has left half-way: by its failure, or because the application or the computer has ended in the middle of it. It is
// put back, or told to have passed where only the last words were missing. Until that has worked, it is tried again.

import type { Result } from '../../../core/result'
import type { Deployment } from '../../../deploy/records'
import type { Change } from '../../../deploy/way-back/records'
import { workNow } from '../../common/record'
import { tellSoon } from '../../common/runs'
import { refusedNow, start } from '../../common/work'
import type { Stage10Memory } from '../memory'
import { leftHalfWay } from '../record/deployments'
import { driverElsewhere, isLocked, isUnsaid } from '../record/phase'
import { calledOf, type LiveRelease } from '../record/versions'
import type { Stage10View } from '../records'
import { store } from '../store'
import { type Journey, journeyOf, lookAtUnfinished, noteUnfinished } from './context'
import { finishDeployment, giveUp, putBack, succeed } from './ends'
import { cancelSteps, isThrough } from './steps'
import { type Releasing, takeRun } from './take-run'

const CUT_OFF = 'Interrupted: it was cut off before its end.'
const AGAIN_MS = 60_000

/** Null: it was cut off before anything was written down for it, and so before anything was changed. */
function goneOnWith(record: Stage10Memory, run: Releasing, deployment: Deployment): Journey | null {
  const known = record.entries[deployment.id]
  if (!known) return null
  const isBack = deployment.rollbackTargetDeploymentId !== null
  const mode = isBack ? 'rollback' : known.redeploy ? 'redeploy' : 'deploy'
  return journeyOf(record, run, { deployment, entry: structuredClone(known), mode })
}

const hasLeft = (record: Stage10Memory): boolean =>
  Boolean(record.entries[leftHalfWay(record)?.id ?? '']?.plan.changes.length)

/** Puts back what an earlier release has left, while the newest has nothing written down. Gives what couldn't be. */
async function putEarlierBack(record: Stage10Memory, run: Releasing, newest: Deployment): Promise<Change[]> {
  const last = leftHalfWay(record)
  const journey = last && goneOnWith(record, run, last)
  if (!journey) return []
  await putBack(journey, newest)
  return journey.context.plan.changes
}

/** Begins the next release from order. Gives what couldn't be put back: that is the next one's to do then. */
export async function takeLeftovers(record: Stage10Memory, run: Releasing): Promise<Change[]> {
  const [newest] = record.deployments
  if (!newest || newest.result === 'succeeded') return []
  const journey = goneOnWith(record, run, newest)
  let left: Change[] = []
  if (journey) {
    const { plan } = journey.context
    if (plan.changes.length) run.say('Putting back what was changed…')
    await putBack(journey)
    // The changes stay on this release's list until the next one has them on its own: that one may not even begin.
    left = plan.changes
  } else {
    left = await putEarlierBack(record, run, newest)
  }
  if (newest.result !== 'in_progress') return left
  if (journey) giveUp(journey, CUT_OFF)
  else finishDeployment(record, newest.id, 'failed')
  // Only a release that has failed can be tried again.
  await tellSoon(store, record)
  return left
}

/** Null: nothing was left half-way. */
export function tidyUp(record: Stage10Memory): Result<Stage10View> | null {
  const [newest] = record.deployments
  if (!newest) return null
  const isOpen = newest.result === 'in_progress'
  if (!isOpen && !isUnsaid(record, newest) && !(newest.result === 'failed' && hasLeft(record))) return null
  const isBack = newest.rollbackTargetDeploymentId !== null
  const steps = newest.steps.every(({ status }) => status === 'succeeded' || status === 'skipped')
  const isLive = steps && newest.result !== 'failed' && record.entries[newest.id] !== undefined
  const activity = isLive
    ? `Completing the release of ${calledOf(record, newest)}…`
    : 'Putting production back…'
  return start(
    store,
    record,
    { ...workNow(activity), step: null, kind: !isLive ? 'undo' : isBack ? 'rollback' : 'deploy' },
    {
      async run(job) {
        // New code may have been approved since: the stage has no run then, and what is live is live all the same.
        const run = await takeRun(record, job, isLive && !isBack && !isLocked(record) ? 'deploy' : 'rollback')
        if (isOpen) run.begins(newest.id)
        const journey = goneOnWith(record, run, newest)
        if (!journey) {
          if (newest.runIds.some(id => record.readUpTo[id] === undefined)) {
            throw new Error(`What ${calledOf(record, newest)} has changed can’t be read now: try again.`)
          }
          const left = await putEarlierBack(record, run, newest)
          finishDeployment(record, newest.id, 'failed')
          noteUnfinished(record, left.length > 0)
        } else if (isLive && isThrough(journey)) {
          await succeed(journey, null)
        } else {
          await putBack(journey)
          if (isOpen) giveUp(journey, CUT_OFF)
          noteUnfinished(record, journey.context.plan.changes.length > 0)
        }
        // Whoever reads the release anew right after this finds how it has ended.
        await tellSoon(store, record)
      },
      async failed({ stopped, lost: _, ...failure }) {
        if (!stopped) record.error = failure
      },
      ended: () => tryAgain(record),
    },
  )
}

/** The first release goes, and its address shows again what stood there before. */
export function giveBack(record: Stage10Memory, { deployment }: LiveRelease): Result<Stage10View> {
  return start(
    store,
    record,
    { ...workNow('Giving the address back…'), step: null, kind: 'undo' },
    {
      async run(job) {
        const run = await takeRun(record, job, 'rollback')
        const journey = goneOnWith(record, run, deployment)
        if (!journey) {
          throw new Error(`What stood there before ${calledOf(record, deployment)} can’t be read now.`)
        }
        const { plan, savePlan } = journey.context
        const { tookOver = [], forwardHost, hostPort } = plan
        // A redeploy, or a way back to it, may have moved it to another port.
        const asNow = (change: Change): Change =>
          change.kind === 'proxy' && hostPort !== null
            ? { ...change, now: { forwardHost, forwardPort: hostPort } }
            : change
        plan.changes = [...tookOver.map(asNow), { kind: 'started', name: plan.container }]
        await savePlan()
        await putBack(journey)
        // Until then it is the way back, also after a crash.
        if (!plan.changes.length) {
          plan.tookOver = undefined
          await savePlan().catch(() => {})
        }
        cancelSteps(journey)
        finishDeployment(record, deployment.id, 'failed')
        noteUnfinished(record, plan.changes.length > 0)
        await tellSoon(store, record)
      },
      async failed({ stopped, lost: _, ...failure }) {
        if (!stopped) record.error = failure
      },
      ended: () => tryAgain(record),
    },
  )
}

/** By project. */
const waiting = new Set<string>()
/** Nobody here can do anything about it any more. */
const GONE = ['not_found', 'forbidden']

/** For what couldn't be put back: as long as the application runs, and then its next start goes on with it. */
export function tryAgain(record: Stage10Memory): void {
  const { id } = record.project
  const [newest] = record.deployments
  if (newest?.result !== 'failed' || !hasLeft(record) || waiting.has(id)) return
  waiting.add(id)
  const look = async () => {
    waiting.delete(id)
    const looked = await lookAt(id).catch(() => null)
    // The service is away, say, or other work was in the way. What has begun goes on by itself.
    if (!record.working && (!looked || looked.ok || !GONE.includes(looked.error.code))) tryAgain(record)
  }
  setTimeout(() => void look(), AGAIN_MS).unref()
}

const lookAt = (projectId: string): Promise<Result<Stage10View>> =>
  store.use(
    projectId,
    record => {
      // Whoever works on the release, here or elsewhere, puts it in order.
      if (!refusedNow(record, '') && !driverElsewhere(record) && !tidyUp(record)) {
        noteUnfinished(record, false)
      }
      return store.reply(record)
    },
    { reload: true },
  )

/** Once, at start-up: production doesn't wait until somebody opens the project. */
export const lookAtCutOff = (): void => lookAtUnfinished(lookAt)
