// Mends failed deployments without being asked: a few attempts in a row, with a note about each. Then it is the user's turn.

import { fail, ok, type Result } from '../../../core/result'
import { unlessAborted } from '../../../core/time-limit'
import type { Stage } from '../../../session/records'
import { AUTO_MAX } from '../../common/auto-fix'
import { mendRun } from '../../common/mending'
import { isInUse, pad2, workNow } from '../../common/record'
import { STOPPED, start } from '../../common/work'
import { returnedTo, startReturnedStages } from '../../starters'
import { deployChanges } from '../chat/deploy-changes'
import { BEFORE } from '../drive/report'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import { driverElsewhere } from '../record/driver'
import type { Stage08View } from '../records'
import { store } from '../store'
import { attempt, type Next, note } from './attempt'
import { failedStep, signatureOf } from './failed'
import { fixes, isOn } from './state'

/** A failure that comes back this often is nobody's to mend here. */
const MOST_ALIKE = 2

export function autopilot(record: Stage08Memory): void {
  const failed = failedStep(record)
  if (!failed || !isOn(record) || isInUse(record) || driverElsewhere(record)) return
  const { deployment, error, code, step } = failed
  const tell = (title: string, detail: string, outcome: 'asked' | 'gave_up' | 'failed') =>
    note(record, { step: step.key, source: 'plovin', title, detail, outcome })
  if (code === 'blocked' || code === 'canceled') {
    tell('Needs you', error.replace(BEFORE, ''), 'asked')
    return
  }
  if (!record.setup) {
    tell('Needs you', 'Automatic fixes begin once the environment’s setup is saved.', 'asked')
    return
  }
  const state = fixes.of(record.project.id)
  if (state.attempts >= AUTO_MAX) {
    const detail = 'The diagnosis and the Agent block can take it from here.'
    tell(`Stopped after ${AUTO_MAX} automatic attempts`, detail, 'gave_up')
    return
  }
  const signature = signatureOf(failed)
  const alike = state.signatures.filter(each => each === signature).length
  if (alike >= MOST_ALIKE) {
    const detail = 'Neither the known fix nor the agent’s changed it: stopped so it doesn’t loop.'
    tell('The same failure came back', detail, 'gave_up')
    return
  }
  state.attempts++
  state.signatures.push(signature)

  let next: Next | null = null
  let returned: Stage | null = null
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
        // The agents that it asks stop with it.
        job.signal.addEventListener('abort', () => {
          for (const name of [DIAGNOSIS, CHAT]) record.beside.get(name)?.controller.abort(job.signal.reason)
        })
        // Only once the service has heard of the failure, it is known whose that is to mend.
        await store.delivered(record, job.signal)
        await mendRun(record, job)
        await unlessAborted(job.signal, store.refresh(record))
        returned = returnedTo(record.project, record.stage, runsOfDeployment(record, deployment)[0])
        if (returned) return
        job.say('Reading what failed…')
        next = await attempt(record, failed, alike > 0, job)
      },
      async failed({ message, stopped }) {
        if (!stopped) tell('Fixing automatically failed', message, 'failed')
      },
      ended(stopped) {
        if (returned) {
          deploymentFailed(record, returned)
          startReturnedStages(record.project).catch(() => {})
        }
        if (next && !stopped) void follow(next)
      },
    },
    AUTOPILOT,
  )

  async function follow({ sha }: Next): Promise<void> {
    const { id } = record.project
    const newest = await store.use(id, async ({ deployments }) => ok(deployments[0]?.id), true)
    const isReplaced = newest.ok && newest.data !== deployment.id
    const begun = isReplaced
      ? fail('conflict', 'Somebody else has deployed since.')
      : await deployChanges(id, { sha, rebuild: sha !== null }, 'auto')
    if (!begun.ok) tell('Couldn’t retry', begun.error.message, 'failed')
  }
}

// ── Around a deployment ──────────────────────────────────────────────────────────────────────────────────────────

/** A user who deploys takes over from the autopilot. */
export function deploymentBegins(record: Stage08Memory, trigger: 'user' | 'auto'): void {
  if (trigger === 'user') fixes.reset(record.project.id)
}

export function deploymentPassed(record: Stage08Memory): void {
  const { attempts } = fixes.of(record.project.id)
  if (!attempts) return
  const title = `Passed after ${attempts} automatic ${attempts === 1 ? 'fix' : 'fixes'}`
  note(record, { step: 'smoke_test', source: 'plovin', title, detail: '', outcome: 'applied' })
  fixes.reset(record.project.id)
}

/** `returned`: the work went back to that stage, which mends it. */
export function deploymentFailed(record: Stage08Memory, returned: Stage | null): void {
  if (!returned) {
    autopilot(record)
    return
  }
  const { name, number, loopReturn } = returned
  const again = `${name} runs again, then this deployment.`
  note(record, {
    step: failedStep(record)?.step.key ?? 'smoke_test',
    source: 'loop',
    outcome: 'returned',
    title: `Returned to ${pad2(number)} · ${name}`,
    detail: loopReturn
      ? `This phase goes back on failure (attempt ${loopReturn.attempts} of ${loopReturn.maxAttempts}): ${again}`
      : again,
  })
}

// ── What the user says ───────────────────────────────────────────────────────────────────────────────────────────

function stop(record: Stage08Memory): void {
  const work = record.beside.get(AUTOPILOT)
  if (!work) return
  work.controller.abort(STOPPED)
  work.work = { ...work.work, activity: 'Stopping…' }
}

export const setAutoFix = (projectId: string, on: unknown): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    fixes.choose(projectId, on === true)
    if (on !== true) {
      stop(record)
    } else if (!record.beside.has(AUTOPILOT)) {
      fixes.reset(projectId)
      autopilot(record)
    }
    store.emit(record)
    return store.reply(record)
  })

export const stopAutoFix = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    stop(record)
    store.emit(record)
    return store.reply(record)
  })
