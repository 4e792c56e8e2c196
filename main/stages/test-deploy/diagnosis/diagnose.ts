// Asks an agent why the newest deployment has failed, and keeps what it finds in the run's log, for everybody.

import { stageOfKind } from '../../../../common/stage-kinds'
import { OS } from '../../../core/platform'
import { getShellEnv } from '../../../core/process'
import { fail, type Result } from '../../../core/result'
import { findCheckout } from '../../../git'
import type { Run } from '../../../session/records'
import { mendRun } from '../../common/mending'
import { isBusy, workNow } from '../../common/record'
import { runsOf } from '../../common/store'
import { isLost, type Job, no, STOPPED, start } from '../../common/work'
import { AUTOPILOT, CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import { eventChunk, isBorrowed } from '../record/log'
import type { Diagnosis, Stage08View } from '../records'
import { store } from '../store'
import { readFailure } from './failure'
import { investigate } from './investigate'

const FIRST = 'Gathering the failure…'

/** By project: resolves when its diagnosis is over. */
const ends = new Map<string, Promise<void>>()

export const diagnose = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, async record => {
    const checkout = record.checkout ?? (await findCheckout(projectId))
    if (isBusy(record)) return fail('busy', 'Wait for the deployment to finish.')
    if (record.beside.has(DIAGNOSIS)) return fail('busy', 'The agent is already investigating this failure.')
    if (record.beside.has(CHAT)) {
      return fail('busy', 'The agent is working on your request: wait for it, or stop it.')
    }
    const [deployment] = record.deployments
    const failed = deployment?.steps.find(({ status }) => status === 'failed')
    if (deployment?.result !== 'failed' || !failed) {
      return no('Only a failed deployment step can be investigated.')
    }
    // Without it nobody knows what to hide from the agent. A hosting service needs none.
    if (record.setupProblem) return fail('setup_required', record.setupProblem)
    if (!record.setup && deployment.route === 'docker') {
      return fail('setup_required', 'Set up the test environment first.')
    }
    if (!checkout) return no(`There’s no checkout of the project on ${OS.thisDevice} to investigate.`)

    record.diagnosis = {
      deploymentId: deployment.id,
      step: failed.key,
      failedAt: failed.finishedAt,
      status: 'running',
      startedAt: new Date().toISOString(),
      finishedAt: null,
      agent: null,
      model: null,
      costUsd: 0,
      activity: FIRST,
      trail: [],
      summary: null,
      rootCause: null,
      confidence: null,
      evidence: [],
      fixes: [],
      raw: null,
      error: null,
    }
    let over = () => {}
    ends.set(
      projectId,
      new Promise(resolve => {
        over = resolve
      }),
    )
    const put = (change: Partial<Diagnosis>) => {
      if (record.diagnosis) record.diagnosis = { ...record.diagnosis, ...change }
    }
    const end = async (change: Partial<Diagnosis>) => {
      put({ ...change, activity: null, finishedAt: new Date().toISOString() })
      if (change.status !== 'stopped') await keep(record).catch(error => console.error('[plovin]', error))
    }
    const run = async (job: Job) => {
      const { signal, say } = job
      whenLost(signal, over)
      // Who has begun it mends the run already.
      if (!record.beside.has(AUTOPILOT)) await mendRun(record, job)
      const failure = await readFailure(record)
      if (!failure) throw new Error('Only a failed deployment step can be investigated.')
      const show = (activity: string, trail: string[] = []) => {
        put({ activity, ...(trail.length && { trail }) })
        say(activity)
      }
      const env = await getShellEnv()
      const [runId = null] = runsOfDeployment(record, deployment)
      await end(await investigate(record, failure, { checkout, env, signal, runId, show }))
    }
    return start(
      store,
      record,
      { ...workNow(FIRST), step: null, whole: 'The agent is investigating a failed deployment…' },
      {
        run,
        failed: ({ message, stopped }) =>
          end(stopped ? { status: 'stopped' } : { status: 'failed', error: message }),
        ended: () => over(),
      },
      DIAGNOSIS,
    )
  })

/** Its end isn't told when the application quits, or when another computer has the run: whoever waits for it would do so for ever. */
export const whenLost = (signal: AbortSignal, over: () => void): void =>
  signal.addEventListener('abort', () => isLost(signal) && over(), { once: true })

/** When the diagnosis that goes on is over, with what it has found. */
export async function diagnosed(record: Stage08Memory): Promise<Diagnosis | null> {
  await ends.get(record.project.id)
  return record.diagnosis
}

export const stopDiagnosis = (projectId: string): Promise<Result<Stage08View>> =>
  store.use(projectId, record => {
    const investigation = record.beside.get(DIAGNOSIS)
    if (!investigation) return no('The agent isn’t investigating anything.')
    investigation.controller.abort(STOPPED)
    if (record.diagnosis) record.diagnosis = { ...record.diagnosis, activity: 'Stopping…' }
    store.emit(record)
    return store.reply(record)
  })

async function keep(record: Stage08Memory): Promise<void> {
  const { diagnosis } = record
  const run = await runWithLog(record)
  if (!diagnosis || !run) return
  const { deploymentId } = diagnosis
  const event = { type: 'diagnosis' as const, deploymentId, diagnosis: { ...diagnosis, trail: [] } }
  store.log(record, run, [eventChunk(event, isBorrowed(record, run))])
}

/** In which the newest deployment's log stands: the implementation's, of a preview. */
async function runWithLog(record: Stage08Memory): Promise<Run | null> {
  const [deployment] = record.deployments
  const [id] = deployment ? runsOfDeployment(record, deployment) : []
  const own = record.runs.find(run => run.id === id)
  const implementation = stageOfKind(record.project.stages, 'implementation')
  if (own || !id || !implementation) return own ?? null
  const runs = await runsOf(record.project, implementation)
  return (runs.ok && runs.data.find(run => run.id === id)) || null
}
