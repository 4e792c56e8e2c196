// Has Vercel build the release beside the live one, and makes sure that it answers before visitors are sent there.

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

const MOST_ATTEMPTS = 3
/** Seconds after the first attempt. After each further one, so many more. */
const WAIT_S = 3

interface Options extends Pace {
  /** For tests: the address at which a deployment answers, made from its name at Vercel. */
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
  const answer = await askNewDeployment(context, origin(plan.vercel?.url ?? ''), pace)
  return { ...result, detail: `${result.detail} · ${answer}` }
}

/** For a rollback, takes the same deployment that visitors saw before. A new build of the same commit might come out differently. */
async function keptBuild(context: ReleaseContext, pace: Pace): Promise<StepResult> {
  const { plan } = context
  const deployment = await plannedDeployment(context, pace)
  if (plan.vercel && deployment?.state === 'READY') {
    return finishBuild(context, plan.vercel, deployment, 'kept for the rollback')
  }
  const state = deployment ? ` (${deployment.state.toLowerCase()})` : ''
  // `toolId: null`: Vercel itself works, so the failure isn't put down to it.
  throw new StepError(
    `${plan.version}’s deployment isn’t on Vercel any more${state}: it can’t be rolled back to.`,
    ['Deploy that version again instead.'],
    { toolId: null },
  )
}

/**
 * Checks whether the new deployment answers at all. What it shows is tested later, at the production name. Answers how it went: "answers
 * 200"
 */
async function askNewDeployment(context: ReleaseContext, base: string, pace: Pace): Promise<string> {
  const { setup, signal, add } = context
  const url = base + (setup?.smokePaths[0] ?? '/')
  const isLocked = ({ status }: HttpCheckResult) => status === 401 || status === 403
  // Products often send visitors on to the production name, which may not lead anywhere yet.
  const leadsAway = ({ finalUrl }: HttpCheckResult) => new URL(finalUrl).host !== new URL(url).host

  // Opens deployments that Vercel protects. Undefined: it wasn't needed yet. Null: there is none.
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
      result.transient && !leadsAway(result) && attempt < MOST_ATTEMPTS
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
