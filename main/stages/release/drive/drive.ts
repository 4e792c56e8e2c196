// Brings a version to production, step by step: a new one, the live one once more, or an earlier one again.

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
import { failureOf, loopReturnText } from '../record/failure'
import { borrowsRun, phaseOf } from '../record/phase'
import { liveDeployment, rollbackTarget } from '../record/versions'
import type { ReleaseImage, ReleaseMode, Stage10View, Stage10Working } from '../records'
import { store } from '../store'
import { chooseRelease } from './choose'
import { type Journey, journeyOf } from './context'
import { fail, giveUp, putBack, succeed } from './ends'
import { retryLater, takeLeftovers } from './leftovers'
import { addressOf } from './place'
import { runSteps } from './steps'
import { type Releasing, takeRun } from './take-run'

/** What the user has chosen along with the release. */
interface ReleaseWishes {
  options?: ReleaseOptions | null
  /** How the user has confirmed it: "by typing DEPLOY". */
  confirmed?: string
}

const KINDS: Record<ReleaseMode, Stage10Working['kind']> = {
  deploy: 'deploy',
  retry: 'deploy',
  redeploy: 'redeploy',
  rollback: 'rollback',
}

/** The earlier release that each mode is about. */
const TARGET_OF_MODE: Record<ReleaseMode, (record: Stage10Memory) => Deployment | null> = {
  deploy: () => null,
  redeploy: liveDeployment,
  retry: ({ deployments: [newest] }) => newest ?? null,
  rollback: rollbackTarget,
}

/** Starts a release and answers the view while it runs. */
export function drive(
  record: Stage10Memory,
  mode: ReleaseMode,
  wishes: ReleaseWishes = {},
): Result<Stage10View> {
  // While the release is prepared, visitors may come to see another version, and another one may pass its test. What counts is what the
  // user was shown, so both are taken now.
  const target = TARGET_OF_MODE[mode](record)
  const { image } = record
  // A rollback that is tried again is still a rollback.
  const isRollback = mode === 'rollback' || (mode === 'retry' && Boolean(target?.rollbackTargetDeploymentId))
  const isRunBorrowed = usesEarlierRun(record, mode, target)
  /** The release under way, with its run and what its steps work with. Null until it is planned. */
  let journey: Journey | null = null

  endValidation(record)
  // The last validation tells of a version that visitors are about to see no longer.
  record.postValidation = null
  return start(
    store,
    record,
    {
      ...workNow(isRollback ? 'Rolling back…' : 'Starting…'),
      step: null,
      kind: isRollback ? 'rollback' : KINDS[mode],
    },
    {
      async run(job) {
        const run = await takeRun(record, job, isRunBorrowed ? 'rollback' : mode)
        await release(record, run, { mode, wishes, target, image }, planned => {
          journey = planned
        })
      },
      async failed({ stopped, lost, ...failure }) {
        if (!stopped && !lost) record.error = failure
      },
      ended(stopped) {
        retryLater(record)
        if (!stopped && journey) startFollowUps(journey)
      },
    },
  )
}

/** Whether the work uses the run of an earlier release: this stage's own run waits for the next version, and stays free. */
function usesEarlierRun(record: Stage10Memory, mode: ReleaseMode, target: Deployment | null): boolean {
  if (mode === 'redeploy') return phaseOf(record) !== 'live'
  return mode === 'rollback' || (mode === 'retry' && target !== null && borrowsRun(record, target))
}

interface ReleaseRequest {
  mode: ReleaseMode
  wishes: ReleaseWishes
  /** The earlier release that it is about. Null: it is a new version. */
  target: Deployment | null
  /** The version that had passed the test when the user clicked. */
  image: ReleaseImage | null
}

async function release(
  record: Stage10Memory,
  run: Releasing,
  request: ReleaseRequest,
  onPlanned: (journey: Journey) => void,
): Promise<void> {
  let journey: Journey | null = null
  try {
    journey = await begin(record, run, request, planned => {
      journey = planned
      onPlanned(planned)
    })
    await runSteps(journey)
    // Somebody may have taken the run over in the last moment. If the service can't be asked, the version is live all the same.
    await run.check().catch(error => {
      if (isTakenOver(run.signal)) throw error
    })
  } catch (error) {
    return endEarly(store, { record, run, journey, error }, EARLY_ENDS)
  }
  // From here on nothing is put back any more: the version is live, and what remains to be told can be told later.
  await succeed(journey, request.wishes.confirmed ?? null)
}

/**
 * Everything before the first step. `onPlanned` gets the journey as soon as there is one: when something fails behind that point, the
 * release has to be put back, and not only the run ended.
 */
async function begin(
  record: Stage10Memory,
  run: Releasing,
  { mode, wishes, target, image }: ReleaseRequest,
  onPlanned: (journey: Journey) => void,
): Promise<Journey> {
  const leftovers = await takeLeftovers(record, run)
  const options = wishes.options ?? null
  const chosenRelease = await chooseRelease(record, { mode, options, target, image })
  const { deployment, entry } = chosenRelease
  const { plan } = entry

  const knownDeployment = record.deployments.find(({ id }) => id === deployment.id)
  if (knownDeployment) {
    const runIds = [...new Set([...knownDeployment.runIds, run.run.id])]
    putDeployment(record, { ...knownDeployment, runIds })
  }
  store.post(record, {
    method: 'PATCH',
    path: path`/deployments/${deployment.id}`,
    body: { runId: run.run.id },
  })
  run.begins(deployment.id)

  // What earlier releases have left is put back together with this one's own changes, should it fail.
  plan.changes = leftovers
  const journey = journeyOf(record, run, chosenRelease)
  onPlanned(journey)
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

  const needsCode = deployment.route === 'vercel' && mode !== 'rollback'
  if (needsCode) {
    run.say('Fetching the repository…')
    record.checkout = await openRepository(record.project, run)
    journey.context.checkout = record.checkout
  }
  return journey
}

/** After the end of a release, when the record is free again: its notes are posted and its scenarios walked, or its failure is shown. */
function startFollowUps({ record, run, context }: Journey): void {
  const { deployment, entry, mode, env } = context
  const endedDeployment = record.deployments.find(({ id }) => id === deployment.id)
  if (endedDeployment?.result === 'succeeded') {
    if (mode === 'rollback') return
    // The next version gets notes of its own.
    record.notesTried = false
    const { postReleaseNotes: postsNotes, runFullValidation = true } = endedDeployment.options ?? {}
    if (postsNotes && mode === 'deploy') {
      void postReleaseNotes(record, entry.called ?? entry.plan.version)
    }
    const place = { url: addressOf(entry), env, runId: run.run.id, deploymentId: deployment.id }
    if (runFullValidation) validateRelease(record, place)
    return
  }

  if (mode === 'rollback' || !loopReturnText(record, run.run.id)) return
  // The work went back to an earlier stage. This one is locked until then, and shows nothing else of the release.
  record.error = failureOf(record)
  store.emit(record)
}

const EARLY_ENDS: EarlyEnds<Journey> = {
  // How it ended is written down by the next start of the application.
  quit: putBack,
  // Answers whether all is put back.
  async leftAlone(journey) {
    journey.run.say('Putting production back…')
    await putBack(journey)
    return !journey.context.plan.changes.length
  },
  replaced: giveUp,
  failed: fail,
}
