// The last step of a deployment to the user's own host and proxy. The address has to answer on every path that was chosen
// for it. Where Playwright is installed, the home page has to open in a browser, too, even if the stage doesn't list Playwright.

import { findProxyHost, MARK, readProxyLogin, signIn } from '../../connectors'
import { siteOrigin } from '../../core/config'
import { addressesOf, movedLookup } from '../dns/lookup'
import { isOvertaken, overtaken } from '../host/containers'
import { statusOnHost } from '../host/until-it-answers'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import { withRetry } from '../steps/retry'
import { type Asking, httpCheck, logCheck } from './http-check'
import { renderCheck } from './render-check'
import { becomesSteady, isRefused, markAtProxy } from './served'
import { explainFailure, FailedPath } from './smoke-causes'
import { whileItRuns } from './steady'

/** How long the new version may take to answer at the address. A proxy needs less to load a new target. */
const PATIENCE_MS = 15_000
/** The limit for an address that seems to lead past the proxy. */
const ELSEWHERE_MS = 2000

export async function smokeTest(context: StepContext, { secondMs = 1000 } = {}): Promise<StepResult> {
  const { plan, setup } = context
  const base = siteOrigin(plan.hostname, plan)
  const paths = setup?.smokePaths.length ? setup.smokePaths : ['/']
  /** Set when name servers still lead to where the address was before. */
  let lookup: Asking['lookup']
  /** The proxy asks visitors of some page for a password. */
  let isGuarded = false

  const visitAll = async () => {
    lookup = await movedLookup(context)
    await untilNew(context, base, paths[0]!, { lookup })
    isGuarded = false
    for (const path of paths) {
      if (await visit(context, base, path, { lookup })) isGuarded = true
    }
  }
  const isTransient = (error: unknown) => error instanceof FailedPath && error.result.transient
  const testPages = async () => {
    await withRetry(context, visitAll, { transient: isTransient, secondMs }).catch(error => {
      throw error instanceof FailedPath ? explainFailure(error, context) : error
    })
    // A browser would go to the old place, or wouldn't know the password.
    return lookup || isGuarded ? null : renderCheck(context, base)
  }
  const page = await whileItRuns(context, testPages, secondMs)

  // Where all versions share one port, a newer deployment's version may have answered.
  if (plan.hostPort !== null && (await isOvertaken(context, plan.hostPort))) throw overtaken(context)
  const title = page?.title ? ` · “${page.title}”` : ''
  const where = isGuarded ? ` on ${plan.host} · visitors are asked for the proxy’s password` : ''
  return { detail: `GET ${paths.join(' and ')} → 200${where}${title}`, used: page !== null }
}

/** Waits until the address leads to the new version. Until then, the one before it would pass the test just as well. */
async function untilNew(context: StepContext, base: string, path: string, asking: Asking): Promise<void> {
  const { plan, signal, add, activity } = context
  const { mark, hostname, hostPort } = plan
  if (!mark) return

  activity(`Waiting until ${hostname} leads to the new version…`)
  const isNew = async () => {
    const result = await askForMark(context, base, asking)
    if (result.status !== null && result.status < 500) return result.isNew
    logCheck(add, result)
    throw new FailedPath(path, result)
  }
  const patienceMs = plan.elsewhere ? ELSEWHERE_MS : PATIENCE_MS
  if (await becomesSteady(isNew, { signal, patienceMs })) {
    // The new version answers, so the address does lead to the proxy.
    plan.elsewhere = undefined
    return
  }

  throwIfCanceled(signal)
  if (hostPort !== null && (await isOvertaken(context, hostPort))) throw overtaken(context)
  // When the proxy itself leads to the new version, the address must lead past the proxy.
  if (!plan.elsewhere && (await markAtProxy(plan, signal)) === mark) {
    plan.elsewhere = (await addressesOf(hostname))[0]
  }
  if (!plan.elsewhere) {
    throw new StepError(
      `${hostname} doesn’t lead to the new version: something else answers there.`,
      [
        'Nginx Proxy Manager hasn’t loaded the new target: retry in a minute.',
        `${hostname} leads to another server than Nginx Proxy Manager (see the DNS step).`,
      ],
      { toolId: 'nginx_proxy_manager' },
    )
  }
  add(`It isn’t the new version that answers at ${hostname}, which leads to ${plan.elsewhere}.`, 'warn')
  await context.savePlan()
}

async function askForMark({ plan, signal }: StepContext, base: string, asking: Asking) {
  const result = await httpCheck(base + MARK.path, signal, asking)
  throwIfCanceled(signal)
  return { ...result, isNew: result.headers[MARK.header] === plan.mark }
}

/**
 * Throws when the page doesn't answer as it should. Answers whether the proxy asks visitors for a password: then the page was
 * asked for on the host itself.
 */
async function visit(context: StepContext, base: string, path: string, asking: Asking): Promise<boolean> {
  const { plan, signal, add } = context
  const result = await httpCheck(base + path, signal, asking)
  throwIfCanceled(signal)
  logCheck(add, result)
  if (!result.error) return false
  if (!isRefused(result.status) || plan.hostPort === null || !(await hasAccessList(context))) {
    // The address may lead elsewhere for a while, as during a request for a certificate. Then it is worth another try. Where
    // nobody can tell what has answered, it is taken for the new version.
    const isOfNewVersion =
      result.transient || !plan.mark || plan.elsewhere || (await askForMark(context, base, asking)).isNew
    throw new FailedPath(path, isOfNewVersion ? result : { ...result, transient: true })
  }

  const status = await statusOnHost(context, plan.hostPort, path, plan.hostname)
  const isWell = status !== null && status >= 200 && status < 400
  add(
    `That’s the access list of Nginx Proxy Manager. GET http://127.0.0.1:${plan.hostPort}${path} on ${plan.host} → ${status || 'no answer'}`,
    isWell ? 'ok' : 'error',
  )
  if (isWell) return true
  const whySilent = status === null ? `neither curl nor wget is on ${plan.host}` : 'no answer on the host'
  throw new FailedPath(path, {
    ...result,
    status: status || null,
    error: status ? `answered ${status}` : whySilent,
  })
}

async function hasAccessList({ plan, signal }: StepContext): Promise<boolean> {
  const login = await readProxyLogin()
  const find = async () => login && findProxyHost(await signIn(login, signal), plan.hostname, signal)
  return Boolean((await find().catch(() => null))?.access_list_id)
}
