// The last step of the ways onto a hosting service: the address answers on every path that was chosen for it, as soon as
// its name and its certificate are known everywhere, and its home page opens.

import { setTimeout as wait } from 'node:timers/promises'
import { addressesOf, movedLookup } from '../dns/lookup'
import { StepError, throwIfCanceled } from '../steps/errors'
import type { StepContext, StepResult } from '../steps/records'
import { type HttpCheckResult, httpCheck, tellCheck } from './http-check'
import { renderCheck } from './render-check'

const WAIT_S = 10
const PATIENCE_S = 180

/** How somebody asks who may pass. */
export interface Pass {
  headers: Record<string, string>
  /** The address for a browser, which takes no headers. */
  pageUrl(url: string): string
}

interface Options {
  causes(result: HttpCheckResult, passed: boolean): string[]
  /** Asked for once, when the service lets nobody in. Null: there is no way past it. */
  findPass?(): Promise<Pass | null>
  /** What each answer of the service has. Who answers without it is somebody else, with a fine page perhaps. */
  mark?: { header: string; service: string }
  /** For tests: how long a second takes. */
  secondMs?: number
}

export async function hostedSmokeTest(
  context: StepContext,
  base: string,
  { causes, findPass, mark, secondMs = 1000 }: Options,
): Promise<StepResult> {
  const { plan, setup, tools, signal, add, activity } = context
  const paths = setup?.smokePaths.length ? setup.smokePaths : ['/']
  const end = performance.now() + PATIENCE_S * secondMs
  const lookup = await movedLookup(context)
  let pass: Pass | null | undefined
  let isForeign = false
  /** A login, perhaps: what is behind it, nobody has seen. */
  let ledTo: string | null = null
  const visit = async (path: string): Promise<void> => {
    const result = await httpCheck(base + path, signal, { headers: pass?.headers, lookup })
    throwIfCanceled(signal)
    const { status, error, transient, headers, finalUrl } = result
    tellCheck(add, result)
    const isOurs = !mark || mark.header in headers
    if (!error) {
      const { host } = new URL(finalUrl)
      const isThere = host === new URL(base).host
      if (!isOurs && isThere) isForeign = true
      // By its marks, a service is known before it leads anywhere.
      if (!mark && !isThere) ledTo = host
      return
    }
    if ((status === 401 || status === 403) && isOurs && pass === undefined && findPass) {
      pass = await findPass()
      if (pass) return visit(path)
    }
    if (!transient || performance.now() > end) {
      const message = status === null ? `GET ${path} failed: ${error}` : `GET ${path} answered ${status}`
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
  const elsewhere = isForeign ? (await addressesOf(hostname))[0] : undefined
  if (plan.elsewhere !== elsewhere) {
    plan.elsewhere = elsewhere
    await context.savePlan()
  }

  const withBrowser = tools.includes('playwright')
  if (!withBrowser) add('Playwright isn’t on this stage: HTTP checks only.', 'dim')
  const page = withBrowser && !lookup ? await renderCheck(context, base, pass?.pageUrl(`${base}/`)) : null
  const title = page?.title ? ` · “${page.title}”` : ''
  const other = ledTo ? ` from ${ledTo}, where it leads` : ''
  return { detail: `GET ${paths.join(' and ')} → 200${other}${note}${title}`, used: page !== null }
}
