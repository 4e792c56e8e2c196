// Brings one version to production, or back to it, step by step.

import type { Result } from '../../../core/result'
import type { Deployment, ReleaseOptions } from '../../../deploy/records'
import { path } from '../../../session'
import { openRepository } from '../../common/deploying/commit'
import { type EarlyEnds, endEarly } from '../../common/deploying/ours'
import { workNow } from '../../common/record'
import { isTakenOver, start } from '../../common/work'
import { unscheduleStop } from '../afterwards/stops/stops'
import { endValidation, validateRelease } from '../afterwards/validate'
import type { Stage10Memory } from '../memory'
import { postReleaseNotes } from '../notes/post'
import { putDeployment } from '../record/deployments'
import { failureOf, wentBack } from '../record/failure'
import { isLocked, phaseOf } from '../record/phase'
import { liveDeployment, rollbackTarget } from '../record/versions'
import type { ReleaseImage, ReleaseMode, Stage10View, Stage10Working } from '../records'
import { store } from '../store'
import { chooseRelease } from './choose'
import { type Journey, journeyOf } from './context'
import { fail, giveUp, putBack, succeed } from './ends'
import { takeLeftovers, tryAgain } from './leftovers'
import { addressOf } from './place'
import { runSteps } from './steps'
import { type Releasing, takeRun } from './take-run'

interface Asked {
  options?: ReleaseOptions | null
  /** How its user has confirmed it: "by typing DEPLOY". */
  confirmed?: string
}

const KINDS: Record<ReleaseMode, Stage10Working['kind']> = {
  deploy: 'deploy',
  retry: 'deploy',
  redeploy: 'redeploy',
  rollback: 'rollback',
}

/** Which earlier one it is about. */
const TARGETS: Record<ReleaseMode, (record: Stage10Memory) => Deployment | null> = {
  deploy: () => null,
  redeploy: liveDeployment,
  retry: ({ deployments: [newest] }) => newest ?? null,
  rollback: rollbackTarget,
}

export function drive(record: Stage10Memory, mode: ReleaseMode, asked: Asked = {}): Result<Stage10View> {
  // What visitors see may change while the way is prepared, and another version may pass its test: it is about what was shown.
  const target = TARGETS[mode](record)
  const { image } = record
  // Tried again, a way back is still one: it has no run of its own, and approves nothing.
  const isBack = mode === 'rollback' || (mode === 'retry' && Boolean(target?.rollbackTargetDeploymentId))
  const borrows = isBack || redeploysWhileNextWaits(record, mode, target)
  let journey: Journey | null = null
  const begun = (one: Journey) => {
    journey = one
  }
  endValidation(record)
  // That validation tells of the version that visitors see no longer.
  record.postValidation = null
  return start(
    store,
    record,
    {
      ...workNow(isBack ? 'Rolling back…' : 'Starting…'),
      step: null,
      kind: isBack ? 'rollback' : KINDS[mode],
    },
    {
      async run(job) {
        const run = await takeRun(record, job, borrows ? 'rollback' : mode)
        await release(record, run, { mode, asked, target, image }, begun)
      },
      async failed({ stopped, lost, ...failure }) {
        if (!stopped && !lost) record.error = failure
      },
      ended(stopped) {
        tryAgain(record)
        if (!stopped && journey) whatFollows(journey)
      },
    },
  )
}

/** The live version goes out once more while the stage waits for the next one: that one's run isn't taken for it. */
function redeploysWhileNextWaits(
  record: Stage10Memory,
  mode: ReleaseMode,
  target: Deployment | null,
): boolean {
  if (mode === 'redeploy') return phaseOf(record) !== 'live'
  if (mode !== 'retry' || !target || !record.entries[target.id]?.redeploy) return false
  const told = record.runs.find(({ id }) => id === target.runIds.at(-1))
  return isLocked(record) || told?.status === 'done'
}

interface Wanted {
  mode: ReleaseMode
  asked: Asked
  target: Deployment | null
  image: ReleaseImage | null
}

async function release(
  record: Stage10Memory,
  run: Releasing,
  wanted: Wanted,
  begun: (journey: Journey) => void,
): Promise<void> {
  let journey: Journey | null = null
  try {
    await begin(record, run, wanted, one => {
      journey = one
      begun(one)
    })
    // The compiler doesn't see that it has been set by now.
    await runSteps(journey as unknown as Journey)
    // Also in the last moment, but a service that is away keeps nothing from being live that answers.
    await run.check().catch(error => {
      if (isTakenOver(run.signal)) throw error
    })
  } catch (error) {
    return endEarly(store, { record, run, journey, error }, EARLY_ENDS)
  }
  // The version is live, whatever becomes of the release's last words: they can be said later.
  await succeed(journey as unknown as Journey, wanted.asked.confirmed ?? null)
}

async function begin(
  record: Stage10Memory,
  run: Releasing,
  wanted: Wanted,
  begun: (journey: Journey) => void,
): Promise<void> {
  const { mode, asked, target, image } = wanted
  const left = await takeLeftovers(record, run)
  const options = asked.options ?? null
  const chosen = await chooseRelease(record, { mode, options, target, image })
  const { deployment, entry } = chosen
  const { plan } = entry
  const known = record.deployments.find(({ id }) => id === deployment.id)
  if (known) putDeployment(record, { ...known, runIds: [...new Set([...known.runIds, run.run.id])] })
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${deployment.id}`,
    body: { runId: run.run.id },
  })
  run.begins(deployment.id)
  // Whatever couldn't be put back yet is this release's to put back should it fail.
  plan.changes = left
  const journey = journeyOf(record, run, chosen)
  begun(journey)
  run.tell({
    type: 'deploy',
    deploymentId: deployment.id,
    mode,
    version: plan.version,
    image: plan.image,
    options,
  })
  await journey.context.savePlan()
  if (plan.container) unscheduleStop(record, plan.container)
  if (deployment.route !== 'vercel' || mode === 'rollback') return
  run.say('Fetching the repository…')
  record.checkout = await openRepository(record.project, run)
  journey.context.checkout = record.checkout
}

/** The record is free again. */
function whatFollows({ record, run, context }: Journey): void {
  const { deployment, entry, mode, env } = context
  const ended = record.deployments.find(({ id }) => id === deployment.id)
  if (ended?.result === 'succeeded') {
    if (mode === 'rollback') return
    // The next version gets notes of its own.
    record.notesTried = false
    const { postReleaseNotes: posts, runFullValidation = true } = ended.options ?? {}
    if (posts && mode === 'deploy') void postReleaseNotes(record, entry.called ?? entry.plan.version)
    const place = { url: addressOf(entry), env, runId: run.run.id, deploymentId: deployment.id }
    if (runFullValidation) validateRelease(record, place)
    return
  }
  if (mode === 'rollback' || !wentBack(record, run.run.id)) return
  // The stage is locked until then, and shows nothing else of the release.
  record.error = failureOf(record)
  store.emit(record)
}

const EARLY_ENDS: EarlyEnds<Journey> = {
  // The next start of the application tells the others.
  quit: putBack,
  async left(journey) {
    journey.run.say('Putting production back…')
    await putBack(journey)
    return !journey.context.plan.changes.length
  },
  replaced: giveUp,
  failed: fail,
}
