// Tries to mend failed deployments without being asked. There are a few attempts in a row, with a note about each; after them,
// it is the user's turn.

import { fail, ok, type Result } from '../../../core/result'
import { unlessAborted } from '../../../core/time-limit'
import type { Stage } from '../../../session/records'
import { AUTO_MAX } from '../../common/auto-fix'
import { mendRun } from '../../common/mending'
import { isInUse, pad2, workNow } from '../../common/record'
import { STOPPED, start } from '../../common/work'
import { returnedTo, startReturnedStages } from '../../starters'
import { deployChanges } from '../chat/deploy-changes'
import { BLOCKED_PREFIX } from '../drive/report'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import { driverElsewhere } from '../record/driver'
import type { AutoFixNote, Stage08View } from '../records'
import { store } from '../store'
import { type NextDeployment, noteFix, tryToFix } from './attempt'
import { type FailedStep, failedStep, signatureOf } from './failed'
import { autoFixes, isAutoFixOn } from './state'

/** When the same failure has come this often, neither fix has helped, and the user has to look at it. */
const MOST_ALIKE = 2

type FixNote = Pick<AutoFixNote, 'title' | 'detail' | 'outcome'>

/** Tries to mend the newest deployment, if it has failed and the user hasn't switched automatic fixes off. */
export function autopilot(record: Stage08Memory): void {
  const failed = failedStep(record)
  if (!failed || !isAutoFixOn(record) || isInUse(record) || driverElsewhere(record)) return
  const { deployment, step } = failed
  const tell = (note: FixNote) => noteFix(record, { step: step.key, source: 'plovin', ...note })

  const state = autoFixes.stateOf(record.project.id)
  const signature = signatureOf(failed)
  const alikeCount = state.signatures.filter(each => each === signature).length
  const refusal = whyNoFix(record, failed, state.attempts, alikeCount)
  if (refusal) {
    tell(refusal)
    return
  }
  state.attempts++
  state.signatures.push(signature)

  let next: NextDeployment | null = null
  let returnedStage: Stage | null = null
  start(
    store,
    record,
    {
      ...workNow('Telling the pipeline service…'),
      step: null,
      whole: 'Fixing a failed deployment automatically…',
    },
    {
      async run(job) {
        // When the autopilot is stopped, the agents that it has asked stop too.
        job.signal.addEventListener('abort', () => {
          for (const name of [DIAGNOSIS, CHAT]) record.sideWork.get(name)?.controller.abort(job.signal.reason)
        })
        // In a loop, an earlier stage may have to mend the failure. The service decides that once it has heard of it.
        await store.delivered(record, job.signal)
        // Only one computer at a time mends a run.
        await mendRun(record, job)
        await unlessAborted(job.signal, store.refresh(record))
        returnedStage = returnedTo(record.project, record.stage, runsOfDeployment(record, deployment)[0])
        if (returnedStage) return

        job.say('Reading what failed…')
        next = await tryToFix(record, failed, alikeCount > 0, job)
      },
      async failed({ message, stopped }) {
        if (!stopped) tell({ title: 'Fixing automatically failed', detail: message, outcome: 'failed' })
      },
      ended(stopped) {
        if (returnedStage) {
          deploymentFailed(record, returnedStage)
          startReturnedStages(record.project).catch(() => {})
        }
        if (next && !stopped) void deployNext(next)
      },
    },
    AUTOPILOT,
  )

  async function deployNext({ sha }: NextDeployment): Promise<void> {
    const { id } = record.project
    const newestId = await store.use(id, async ({ deployments }) => ok(deployments[0]?.id), { reload: true })
    const isReplaced = newestId.ok && newestId.data !== deployment.id
    // Without a new commit, the code is the same, and no image has to be built anew.
    const begun = isReplaced
      ? fail('conflict', 'Somebody else has deployed since.')
      : await deployChanges(id, { sha, rebuild: sha !== null }, 'auto')
    if (!begun.ok) tell({ title: 'Couldn’t retry', detail: begun.error.message, outcome: 'failed' })
  }
}

/** Why no fix is tried, as a note for the user. Null: one may be. `alikeCount`: how often the same failure has come before. */
function whyNoFix(
  { setup }: Stage08Memory,
  { code, error }: FailedStep,
  attempts: number,
  alikeCount: number,
): FixNote | null {
  if (code === 'blocked' || code === 'canceled') {
    return { title: 'Needs you', detail: error.replace(BLOCKED_PREFIX, ''), outcome: 'asked' }
  }
  if (!setup) {
    const detail = 'Automatic fixes begin once the environment’s setup is saved.'
    return { title: 'Needs you', detail, outcome: 'asked' }
  }
  if (attempts >= AUTO_MAX) {
    const detail = 'The diagnosis and the Agent block can take it from here.'
    return { title: `Stopped after ${AUTO_MAX} automatic attempts`, detail, outcome: 'gave_up' }
  }
  if (alikeCount >= MOST_ALIKE) {
    const detail = 'Neither the known fix nor the agent’s changed it: stopped so it doesn’t loop.'
    return { title: 'The same failure came back', detail, outcome: 'gave_up' }
  }
  return null
}

// ── Around a deployment ──────────────────────────────────────────────────────────────────────────────────────────

/** A user who deploys takes over from the autopilot. */
export function deploymentBegins(record: Stage08Memory, trigger: 'user' | 'auto'): void {
  if (trigger === 'user') autoFixes.reset(record.project.id)
}

export function deploymentPassed(record: Stage08Memory): void {
  const { attempts } = autoFixes.stateOf(record.project.id)
  if (!attempts) return
  const title = `Passed after ${attempts} automatic ${attempts === 1 ? 'fix' : 'fixes'}`
  noteFix(record, { step: 'smoke_test', source: 'plovin', title, detail: '', outcome: 'applied' })
  autoFixes.reset(record.project.id)
}

/** `returned`: in a loop, the earlier stage that the work went back to, which has to mend the failure. Null: it is ours to mend. */
export function deploymentFailed(record: Stage08Memory, returned: Stage | null): void {
  if (!returned) {
    autopilot(record)
    return
  }
  const { name, number, loopReturn } = returned
  const whatFollows = `${name} runs again, then this deployment.`
  noteFix(record, {
    step: failedStep(record)?.step.key ?? 'smoke_test',
    source: 'loop',
    outcome: 'returned',
    title: `Returned to ${pad2(number)} · ${name}`,
    detail: loopReturn
      ? `This phase goes back on failure (attempt ${loopReturn.attempts} of ${loopReturn.maxAttempts}): ${whatFollows}`
      : whatFollows,
  })
}

// ── What the user says ───────────────────────────────────────────────────────────────────────────────────────────

function stopAutopilot(record: Stage08Memory): void {
  const running = record.sideWork.get(AUTOPILOT)
  if (!running) return
  running.controller.abort(STOPPED)
  running.work = { ...running.work, activity: 'Stopping…' }
}

export const setAutoFix = (projectId: string, enabled: unknown): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    autoFixes.choose(projectId, enabled === true)
    if (enabled !== true) {
      stopAutopilot(record)
    } else if (!record.sideWork.has(AUTOPILOT)) {
      autoFixes.reset(projectId)
      autopilot(record)
    }
    store.emit(record)
    return store.reply(record)
  })

export const stopAutoFix = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    stopAutopilot(record)
    store.emit(record)
    return store.reply(record)
  })
