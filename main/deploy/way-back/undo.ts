// Puts back what a deployment has changed, so that the address shows again what it showed before. That works any number
// of times: after a crash, the list that the plan still has is worked off by whoever deploys next.

import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import {
  disableProxyHost,
  findProxyHost,
  type ProxyHost,
  pointProxyHost,
  readProxyLogin,
  signIn,
} from '../../connectors'
import { OS } from '../../core/platform'
import { shellQuoted } from '../../core/process'
import { becomesSteady, markAtProxy } from '../checks/served'
import { ensureRecord, recordFor } from '../dns/records'
import { type HostContainer, isNewer, isOvertakenIn, listContainers } from '../host/containers'
import { untilMigrated } from '../host/migrations'
import { onHost, uncancelable } from '../host/on-host'
import { restoreStack } from '../host/stack'
import { dockerProblem } from '../host/transfer-image'
import { portPair, recordComment } from '../steps/names'
import type { StepContext } from '../steps/records'
import { tail } from '../steps/text'
import { withVercel } from '../vercel/client'
import { deploymentAt } from '../vercel/deployments'
import { assignAlias } from '../vercel/domains'
import type { Change, ProxyTarget, Undone } from './records'

/** The answer when something else has taken the place, as a later deployment: then this one has nothing to put back any more. */
const TAKEN = Symbol()

type Kind = Change['kind']
/** All changes of one thing, the oldest first: what was there before that one is put back. */
type Changes<K extends Kind> = [Extract<Change, { kind: K }>, ...Extract<Change, { kind: K }>[]]
/**
 * Answers what is there again, in words for the user. Null: there was nothing to put back, as when nothing was there before. Then what is
 * there stays.
 */
type Undo<K extends Kind> = (
  context: StepContext,
  changes: Changes<K>,
) => Promise<string | null | typeof TAKEN>

/** The kinds are put back in this order: first where visitors are led, and only then what runs there. */
const UNDO: { [K in Kind]: Undo<K> } = {
  proxy: undoProxy,
  alias: undoAlias,
  stack: undoStack,
  container: undoContainer,
  dns: undoRecord,
  started: undoStart,
}

/** Puts back what the plan lists. What can't be put back stays on that list. Never throws. */
export async function undoChanges(stepContext: StepContext): Promise<Undone[]> {
  // A cancel of the deployment is a reason for this, and must not stop it.
  const context = uncancelable(stepContext)
  const { plan } = context
  const undone: Undone[] = []
  const takeOffList = async (changes: readonly Change[]) => {
    plan.changes = plan.changes.filter(change => !changes.includes(change))
    // When that can't be saved, they are put back once more the next time, which does no harm.
    await context.savePlan().catch(() => {})
  }

  for (const kind of Object.keys(UNDO) as Kind[]) {
    const ofKind = plan.changes.filter(change => change.kind === kind)
    for (const name of new Set(ofKind.map(change => change.name))) {
      const changes = ofKind.filter(change => change.name === name)
      try {
        const restored = await (UNDO[kind] as Undo<Kind>)(context, changes as Changes<Kind>)
        if (restored === TAKEN) {
          // A version that this deployment has started would still work on unseen: that is to be stopped.
          await takeOffList(plan.changes.filter(({ kind }) => kind !== 'started'))
          break
        }
        undone.push({ kind, name, to: restored, error: null })
        await takeOffList(changes)
      } catch (error) {
        undone.push({ kind, name, to: null, error: (error as Error).message })
      }
    }
  }
  return undone
}

/** How long a proxy may take to lead elsewhere. */
const SWITCH_MS = 8000
/** How long that is waited for when the proxy can't be asked. */
const UNSEEN_MS = 1500

/** The kinds of changes that lead visitors elsewhere. */
const ADDRESSES: readonly Kind[] = ['proxy', 'alias', 'dns']

/**
 * To be called for a deployment that has passed: its own changes stay. The list may also have changes of an earlier one that has
 * failed: at another address, where visitors still are, or with a version that still runs. Those are put back.
 */
export async function keepChanges(context: StepContext): Promise<void> {
  const { plan, savePlan } = context
  // The first release keeps how to give the address back to another site that had it before.
  if (context.environment === 'production' && !plan.previous) {
    const takenOver = plan.changes.filter(
      change =>
        (change.kind === 'proxy' || change.kind === 'dns') &&
        change.name === plan.hostname &&
        change.before !== null,
    )
    if (takenOver.length) plan.tookOver = takenOver
  }
  plan.changes = plan.changes.filter(({ kind, name }) =>
    kind === 'started' ? name !== plan.container : ADDRESSES.includes(kind) && name !== plan.hostname,
  )
  await savePlan()
  if (plan.changes.length) await undoChanges(context)
}

/** Whether the proxy leads the host's addresses to the target. */
export const leadsTo = (host: ProxyHost, { forwardHost, forwardPort }: ProxyTarget): boolean =>
  host.forward_host === forwardHost && host.forward_port === forwardPort

async function undoProxy(context: StepContext, changes: Changes<'proxy'>) {
  const { signal } = context
  const [{ name, before }] = changes
  const login = await readProxyLogin()
  if (!login) throw new Error(`The Nginx Proxy Manager login is gone from ${OS.thisDevice}.`)
  const session = await signIn(login, signal)
  const host = await findProxyHost(session, name, signal)
  const isOurs =
    host && changes.some(({ now }) => leadsTo(host, now)) && (await isOwnPort(context, host.forward_port))

  if (!before) {
    if (host?.enabled && !isOurs) return TAKEN
    if (host?.enabled) {
      await disableProxyHost(session, host.id, signal)
      await untilProxyLeft(host, name)
    }
    return 'out of service (first release)'
  }

  if (!host) return TAKEN
  const { forwardHost, forwardPort, forwardScheme = 'http' } = before
  if (!leadsTo(host, before)) {
    if (!isOurs) return TAKEN
    const target = { forward_scheme: forwardScheme, forward_host: forwardHost, forward_port: forwardPort }
    await pointProxyHost(session, host, target, signal)
    await untilProxyLeft(host, name)
  }
  return `${forwardHost}:${forwardPort}`
}

/** Waits until the proxy no longer leads to the version: that is stopped next, and visitors would be led to nothing. */
async function untilProxyLeft({ certificate_id }: ProxyHost, hostname: string): Promise<void> {
  const hasLeft = async () => {
    const mark = await markAtProxy({ hostname, tls: certificate_id > 0 })
    const canAsk = mark !== undefined
    // Only versions have a mark, so without one something else answers.
    return canAsk ? mark === null : null
  }
  if ((await becomesSteady(hasLeft, { patienceMs: SWITCH_MS })) === null) await wait(UNSEEN_MS)
}

/**
 * Whether the port is one of the project's. The list of changes may have been read in a log, into which others write too: it must
 * not move another product's address. True also when the host can't be asked.
 */
async function isOwnPort(context: StepContext, port: number): Promise<boolean> {
  const ownContainers = await listContainers(context).catch(() => null)
  if (!ownContainers) return true
  // A later deployment may have got the same port.
  if (isOvertakenIn(ownContainers, context, port)) return false
  const { project, environment, setup } = context
  const ports = [...ownContainers.map(one => one.port), ...(setup?.ports ?? []).map(({ host }) => host)]
  return environment === 'test' || [...ports, ...portPair(project.id, environment)].includes(port)
}

/** Whether a later deployment has a version running, on whichever port. */
const isOvertakenByAny = (ownContainers: readonly HostContainer[], context: StepContext): boolean =>
  ownContainers.some(one => one.running && one.name !== context.plan.container && isNewer(one, context))

async function undoStack(context: StepContext, [{ name }]: Changes<'stack'>) {
  if (isOvertakenByAny(await listContainers(context), context)) return TAKEN
  const services = await restoreStack(context, name)
  return services && `${services} as before`
}

async function undoContainer(context: StepContext, [{ name }]: Changes<'container'>) {
  const { container, host } = context.plan
  if (context.environment === 'production') await untilMigrated(context)
  const ownContainers = await listContainers(context)
  if (isOvertakenByAny(ownContainers, context)) return TAKEN
  const exists = (name: string) => ownContainers.some(one => one.name === name)
  if (!exists(name)) throw new Error(`It’s gone from ${host}.`)

  const stop = exists(container) ? `docker stop -t 10 ${shellQuoted(container)} >/dev/null 2>&1; ` : ''
  const command = `${stop}docker start ${shellQuoted(name)}`
  const { code, stderr } = await onHost(context, command, { echo: false, timeoutMs: 90_000 })
  if (code !== 0) {
    // Docker's last line only names the container once more.
    const reason = stderr.replace(/^Error: failed to start containers:.*/m, '')
    throw dockerProblem(reason, context) ?? new Error(tail(reason, 1) || `docker start exited ${code}`)
  }
  return `${name} running again`
}

async function undoStart(context: StepContext, [{ name }]: Changes<'started'>) {
  const { changes, tookOver } = context.plan
  // A failed first release gives the address back to the site that had it before. Until that has worked, visitors see the new
  // version.
  const isGivenBack = (change: Change) => tookOver?.some(taken => isDeepStrictEqual(taken, change))
  if (changes.some(change => change.kind === 'proxy' || isGivenBack(change))) {
    throw new Error('Visitors are still led to it.')
  }
  const container = (await listContainers(context)).find(one => one.name === name)
  if (!container?.running || isNewer(container, context)) return null
  const { code, stderr } = await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`, { echo: false })
  if (code !== 0) throw new Error(tail(stderr, 1) || `docker stop exited ${code}`)
  return 'stopped'
}

function undoAlias({ plan }: StepContext, changes: Changes<'alias'>) {
  const [{ name, before }] = changes
  return withVercel(plan.vercel?.teamId ?? null, async vercel => {
    const current = (await deploymentAt(vercel, name))?.id ?? null
    if (current === before) return before
    if (!changes.some(({ now }) => now === current)) return TAKEN
    if (before) await assignAlias(vercel, before, name)
    return before
  })
}

async function undoRecord(context: StepContext, changes: Changes<'dns'>) {
  const [{ name, before }] = changes
  if (!before) return null
  const { type, content, proxied, ttl, comment } = before

  const request = {
    ...recordFor(name, content, { proxied, comment: recordComment(context) }),
    ...(comment !== undefined && { kept: { ttl, comment: comment ?? '' } }),
  }
  // Called before the record is changed. When it throws, the record stays as it is.
  let isOurs = true
  const check = async ({ before: current }: Extract<Change, { kind: 'dns' }>) => {
    isOurs =
      // The application's comment may stand behind the user's own, and go on with the service's name.
      current?.comment?.includes(request.comment) === true &&
      changes.some(({ now }) => now.type === current.type && now.content === current.content)
    if (!isOurs) throw new Error('Somebody else has changed it.')
  }
  const result = await ensureRecord(request, { signal: context.signal, before: check }).catch(error => {
    if (isOurs) throw error
  })

  if (!result) return null
  if (result.ok) return `${type} ${name} → ${content}`
  throw new Error(
    result.reason === 'several' ? `${name} has several records.` : `No active Cloudflare zone for ${name}.`,
  )
}
