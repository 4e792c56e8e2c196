// The last step of the ways onto a hosting service: the address answers on every path that was chosen for it, as soon as
// its name and its certificate are known everywhere, and its home page opens.

import { setTimeout as wait } from 'node:timers/promises'
import { addressesOf, movedLookup } from '../dns/lookup'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import { type HttpCheckResult, httpCheck, logCheck } from './http-check'
import { renderCheck } from './render-check'

/** Seconds between two tries. */
const WAIT_S = 10
/** Seconds after which a failure counts that could pass by itself. */
const PATIENCE_S = 180

/** What lets a request past the protection of a hosting service. */
export interface Pass {
  headers: Record<string, string>
  /** The address for a browser, which takes no headers. */
  pageUrl(url: string): string
}

interface Options {
  /** Likely causes of a failure. `passed`: the request had a pass. */
  causes(result: HttpCheckResult, passed: boolean): string[]
  /** Called once, when the service lets nobody in. Null: there is no way past its protection. */
  findPass?(): Promise<Pass | null>
  /** A header that each answer of the service has. An answer without it comes from another server, however well it looks. */
  mark?: { header: string; service: string }
  /** For tests: how long a second takes. */
  secondMs?: number
}

/** `base` is the address without a path: "https://shop.example.com" */
export async function hostedSmokeTest(
  context: StepContext,
  base: string,
  { causes, findPass, mark, secondMs = 1000 }: Options,
): Promise<StepResult> {
  const { plan, setup, tools, signal, add, activity } = context
  const paths = setup?.smokePaths.length ? setup.smokePaths : ['/']
  const deadline = performance.now() + PATIENCE_S * secondMs
  /** Set while some name servers still lead to where the address was before. It sends the requests to the new place. */
  const lookup = await movedLookup(context)
  /** Undefined: nobody has asked for it yet. */
  let pass: Pass | null | undefined
  /** An answer came from another server than the service's. */
  let isForeign = false
  /** The host that a redirect has led to. It may be a login, and then nobody has seen what is behind it. */
  let redirectedTo: string | null = null

  const visit = async (path: string): Promise<void> => {
    const result = await httpCheck(base + path, signal, { headers: pass?.headers, lookup })
    throwIfCanceled(signal)
    const { status, error, transient, headers, finalUrl } = result
    logCheck(add, result)
    const isOurs = !mark || mark.header in headers
    if (!error) {
      const { host } = new URL(finalUrl)
      const hasStayed = host === new URL(base).host
      if (!isOurs && hasStayed) isForeign = true
      // Where the service can be recognised, a redirect is known to be its own.
      if (!mark && !hasStayed) redirectedTo = host
      return
    }

    if ((status === 401 || status === 403) && isOurs && pass === undefined && findPass) {
      pass = await findPass()
      if (pass) return visit(path)
    }
    if (!transient || performance.now() > deadline) {
      const message = status === null ? `GET ${path} failed: ${error}` : `GET ${path} answered ${status}`
      // `toolId: null`: the product or its address is to blame, and no tool.
      throw new StepError(message, causes(result, Boolean(pass)), { toolId: null, status })
    }
    activity(`Waiting for ${new URL(base).host} (certificate or DNS)…`)
    await wait(WAIT_S * secondMs, undefined, { signal }).catch(() => {})
    throwIfCanceled(signal)
    return visit(path)
  }

  for (const path of paths) await visit(path)

  const { hostname } = new URL(base)
  const note = isForeign ? ` · not from ${mark?.service}` : ''
  if (note) {
    add(
      `It wasn’t ${mark?.service} that answered: ${hostname} may lead somewhere else (see its DNS record).`,
      'warn',
    )
  }

  // The plan keeps where the address leads in place of the service.
  const elsewhere = isForeign ? (await addressesOf(hostname))[0] : undefined
  if (plan.elsewhere !== elsewhere) {
    plan.elsewhere = elsewhere
    await context.savePlan()
  }

  const withBrowser = tools.includes('playwright')
  if (!withBrowser) add('Playwright isn’t on this stage: HTTP checks only.', 'dim')
  // A browser asks the name servers itself, and might open what was there before.
  const page = withBrowser && !lookup ? await renderCheck(context, base, pass?.pageUrl(`${base}/`)) : null
  const title = page?.title ? ` · “${page.title}”` : ''
  const redirect = redirectedTo ? ` from ${redirectedTo}, where it leads` : ''
  return { detail: `GET ${paths.join(' and ')} → 200${redirect}${note}${title}`, used: page !== null }
}
