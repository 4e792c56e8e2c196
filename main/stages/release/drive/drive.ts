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
const TARGETS: Record<ReleaseMode, (r: Stage10Memory) => Deployment | null> = {
  deploy: () => null,
  redeploy: liveDeployment,
  retry: ({ deployments: [newest] }) => newest ?? null,
  rollback: rollbackTarget,
}

export function drive(r: Stage10Memory, mode: ReleaseMode, asked: Asked = {}): Result<Stage10View> {
  // What visitors see may change while the way is prepared, and another version may pass its test: it is about what was shown.
  const target = TARGETS[mode](r)
  const { image } = r
  // Tried again, a way back is still one: it has no run of its own, and approves nothing.
  const isBack = mode === 'rollback' || (mode === 'retry' && Boolean(target?.rollbackTargetDeploymentId))
  const borrows = isBack || redeploysWhileNextWaits(r, mode, target)
  let journey: Journey | null = null
  const begun = (one: Journey) => {
    journey = one
  }
  endValidation(r)
  // That validation tells of the version that visitors see no longer.
  r.postValidation = null
  return start(
    store,
    r,
    {
      ...workNow(isBack ? 'Rolling back…' : 'Starting…'),
      step: null,
      kind: isBack ? 'rollback' : KINDS[mode],
    },
    {
      async run(job) {
        const run = await takeRun(r, job, borrows ? 'rollback' : mode)
        await release(r, run, { mode, asked, target, image }, begun)
      },
      async failed({ stopped, lost, ...failure }) {
        if (!stopped && !lost) r.error = failure
      },
      ended(stopped) {
        tryAgain(r)
        if (!stopped && journey) whatFollows(journey)
      },
    },
  )
}

/** The live version goes out once more while the stage waits for the next one: that one's run isn't taken for it. */
function redeploysWhileNextWaits(r: Stage10Memory, mode: ReleaseMode, target: Deployment | null): boolean {
  if (mode === 'redeploy') return phaseOf(r) !== 'live'
  if (mode !== 'retry' || !target || !r.entries[target.id]?.redeploy) return false
  const told = r.runs.find(({ id }) => id === target.runIds.at(-1))
  return isLocked(r) || told?.status === 'done'
}

interface Wanted {
  mode: ReleaseMode
  asked: Asked
  target: Deployment | null
  image: ReleaseImage | null
}

async function release(
  r: Stage10Memory,
  run: Releasing,
  wanted: Wanted,
  begun: (journey: Journey) => void,
): Promise<void> {
  let journey: Journey | null = null
  try {
    await begin(r, run, wanted, one => {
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
    return endEarly(store, { r, run, journey, error }, EARLY_ENDS)
  }
  // The version is live, whatever becomes of the release's last words: they can be said later.
  await succeed(journey as unknown as Journey, wanted.asked.confirmed ?? null)
}

async function begin(
  r: Stage10Memory,
  run: Releasing,
  wanted: Wanted,
  begun: (journey: Journey) => void,
): Promise<void> {
  const { mode, asked, target, image } = wanted
  const left = await takeLeftovers(r, run)
  const options = asked.options ?? null
  const chosen = await chooseRelease(r, { mode, options, target, image })
  const { deployment, entry } = chosen
  const { plan } = entry
  const known = r.deployments.find(({ id }) => id === deployment.id)
  if (known) putDeployment(r, { ...known, runIds: [...new Set([...known.runIds, run.run.id])] })
  store.post(r, { method: 'PATCH', path: path`/deployments/${deployment.id}`, body: { runId: run.run.id } })
  run.begins(deployment.id)
  // Whatever couldn't be put back yet is this release's to put back should it fail.
  plan.changes = left
  const journey = journeyOf(r, run, chosen)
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
  if (plan.container) unscheduleStop(r, plan.container)
  if (deployment.route !== 'vercel' || mode === 'rollback') return
  run.say('Fetching the repository…')
  r.checkout = await openRepository(r.project, run)
  journey.context.checkout = r.checkout
}

/** The record is free again. */
function whatFollows({ r, run, context }: Journey): void {
  const { deployment, entry, mode, env } = context
  const ended = r.deployments.find(({ id }) => id === deployment.id)
  if (ended?.result === 'succeeded') {
    if (mode === 'rollback') return
    // The next version gets notes of its own.
    r.notesTried = false
    const { postReleaseNotes: posts, runFullValidation = true } = ended.options ?? {}
    if (posts && mode === 'deploy') void postReleaseNotes(r, entry.called ?? entry.plan.version)
    const place = { url: addressOf(entry), env, runId: run.run.id, deploymentId: deployment.id }
    if (runFullValidation) validateRelease(r, place)
    return
  }
  if (mode === 'rollback' || !wentBack(r, run.run.id)) return
  // The stage is locked until then, and shows nothing else of the release.
  r.error = failureOf(r)
  store.emit(r)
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
