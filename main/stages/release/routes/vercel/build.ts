// Has Vercel build the release beside the live one, and sees that it answers before any visitor is sent there.

import { retry } from '../../../../core/retry'
import type { Pass } from '../../../../deploy/checks/hosted-smoke-test'
import { type HttpCheckResult, httpCheck, logCheck } from '../../../../deploy/checks/http-check'
import { StepError, throwIfCanceled } from '../../../../deploy/steps/errors'
import type { StepResult } from '../../../../deploy/steps/records'
import type { Pace } from '../../../../deploy/steps/retry'
import { buildOnVercel, finishBuild, plannedDeployment } from '../../../../deploy/vercel/build'
import { findPass } from '../../../../deploy/vercel/smoke-test'
import type { ReleaseContext } from '../records'
import { bringCommit } from './commit'

const TRIES = 3
const WAIT_S = 3

interface Options extends Pace {
  /** For tests: where a deployment answers. */
  origin?(url: string): string
}

export async function buildRelease(
  context: ReleaseContext,
  { origin = url => `https://${url}`, ...pace }: Options = {},
): Promise<StepResult> {
  const { mode, plan, add } = context
  if (mode !== 'rollback') await bringCommit(context)
  const result = mode === 'rollback' ? await keptBuild(context, pace) : await buildOnVercel(context, pace)
  add(`${plan.hostname} stays where it is until this deployment answers.`)
  const answer = await probe(context, origin(plan.vercel?.url ?? ''), pace)
  return { ...result, detail: `${result.detail} · ${answer}` }
}

/** The very deployment that has served visitors before: a new build might come out differently. */
async function keptBuild(context: ReleaseContext, pace: Pace): Promise<StepResult> {
  const { plan } = context
  const known = await plannedDeployment(context, pace)
  if (plan.vercel && known?.state === 'READY') {
    return finishBuild(context, plan.vercel, known, 'kept for the rollback')
  }
  const state = known ? ` (${known.state.toLowerCase()})` : ''
  throw new StepError(
    `${plan.version}’s deployment isn’t on Vercel any more${state}: it can’t be rolled back to.`,
    ['Deploy that version again instead.'],
    { toolId: null },
  )
}

/** Whether it starts at all; what it shows is looked at under the production name. */
async function probe(context: ReleaseContext, base: string, pace: Pace): Promise<string> {
  const { setup, signal, add } = context
  const url = base + (setup?.smokePaths[0] ?? '/')
  const isLocked = ({ status }: HttpCheckResult) => status === 401 || status === 403
  // Often to the production name, which may not lead anywhere yet.
  const leadsAway = ({ finalUrl }: HttpCheckResult) => new URL(finalUrl).host !== new URL(url).host
  let pass: Pass | null | undefined
  const look = async (): Promise<HttpCheckResult> => {
    const result = await httpCheck(url, signal, { headers: pass?.headers })
    throwIfCanceled(signal)
    logCheck(add, result)
    if (!isLocked(result) || pass !== undefined) return result
    pass = await findPass(context, pace)
    return pass ? look() : result
  }
  const result = await retry(look, {
    signal,
    afterAnswer: (result, attempt) =>
      result.transient && !leadsAway(result) && attempt < TRIES
        ? WAIT_S * attempt * (pace.secondMs ?? 1000)
        : null,
  })
  throwIfCanceled(signal)
  const { status, error, finalUrl } = result
  if (status !== null && status < 500) return `answers ${status}${isLocked(result) ? ' (protected)' : ''}`
  if (leadsAway(result)) return `leads to ${new URL(finalUrl).host}`
  const answer = status === null ? `doesn’t answer: ${error}` : `answers ${status}`
  throw new StepError(
    `The new deployment ${answer} on its own URL.`,
    [
      'It fails at startup in production: open its runtime logs on Vercel.',
      'A variable the app needs in production is missing (the test environment’s variables go to the project as production variables).',
    ],
    { toolId: null },
  )
}
