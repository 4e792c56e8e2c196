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
import { markAtProxy, settled } from '../checks/served'
import { ensureRecord, recordFor } from '../dns/records'
import { type HostContainer, isNewer, isOvertakenIn as isPortTaken, listContainers } from '../host/containers'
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

/** Somebody who deployed later has the address: nothing of it is this deployment's to put back. */
const TAKEN = Symbol()

type Kind = Change['kind']
/** All of one thing, the oldest first: that is what it goes back to. */
type Changes<K extends Kind> = [Extract<Change, { kind: K }>, ...Extract<Change, { kind: K }>[]]
type Undo<K extends Kind> = (
  context: StepContext,
  changes: Changes<K>,
) => Promise<string | null | typeof TAKEN>

/** In this order: first what visitors see, and only then what they would see in other places. */
const UNDO: { [K in Kind]: Undo<K> } = {
  proxy: undoProxy,
  alias: undoAlias,
  stack: undoStack,
  container: undoContainer,
  dns: undoRecord,
  started: undoStart,
}

/** What can't be put back stays on the plan's list. Never throws. */
export async function undoChanges(given: StepContext): Promise<Undone[]> {
  // A cancel of the deployment must not stop this: it asks for it.
  const context = uncancelable(given)
  const { plan } = context
  const undone: Undone[] = []
  const remove = async (done: readonly Change[]) => {
    plan.changes = plan.changes.filter(change => !done.includes(change))
    // Where that isn't saved, it is undone once more.
    await context.savePlan().catch(() => {})
  }
  for (const kind of Object.keys(UNDO) as Kind[]) {
    const all = plan.changes.filter(change => change.kind === kind)
    for (const name of new Set(all.map(change => change.name))) {
      const changes = all.filter(change => change.name === name)
      try {
        const to = await (UNDO[kind] as Undo<Kind>)(context, changes as Changes<Kind>)
        if (to === TAKEN) {
          // But for what works on unseen.
          await remove(plan.changes.filter(({ kind }) => kind !== 'started'))
          break
        }
        undone.push({ kind, name, to, error: null })
        await remove(changes)
      } catch (error) {
        undone.push({ kind, name, to: null, error: (error as Error).message })
      }
    }
  }
  return undone
}

/** How long a proxy may take to lead elsewhere, and how long it takes where nobody can look. */
const SWITCH_MS = 8000
const UNSEEN_MS = 1500

const ADDRESSES: readonly Kind[] = ['proxy', 'alias', 'dns']

/**
 * For a deployment that has passed: what it has changed stays. An earlier one may have failed under another name, where visitors still
 * are, or have left its version running.
 */
export async function keepChanges(context: StepContext): Promise<void> {
  const { plan, savePlan } = context
  if (context.environment === 'production' && !plan.previous) {
    const others = plan.changes.filter(
      change =>
        (change.kind === 'proxy' || change.kind === 'dns') &&
        change.name === plan.hostname &&
        change.before !== null,
    )
    if (others.length) plan.tookOver = others
  }
  plan.changes = plan.changes.filter(({ kind, name }) =>
    kind === 'started' ? name !== plan.container : ADDRESSES.includes(kind) && name !== plan.hostname,
  )
  await savePlan()
  if (plan.changes.length) await undoChanges(context)
}

export const leadsTo = (host: ProxyHost, { forwardHost, forwardPort }: ProxyTarget): boolean =>
  host.forward_host === forwardHost && host.forward_port === forwardPort

async function undoProxy(context: StepContext, changes: Changes<'proxy'>) {
  const { signal } = context
  const [{ name, before }] = changes
  const login = await readProxyLogin()
  if (!login) throw new Error(`The Nginx Proxy Manager login is gone from ${OS.thisDevice}.`)
  const session = await signIn(login, signal)
  const host = await findProxyHost(session, name, signal)
  const ours =
    host && changes.some(({ now }) => leadsTo(host, now)) && (await isOwnPort(context, host.forward_port))
  if (!before) {
    if (host?.enabled && !ours) return TAKEN
    if (host?.enabled) {
      await disableProxyHost(session, host.id, signal)
      await untilLeft(host, name)
    }
    return 'out of service (first release)'
  }
  if (!host) return TAKEN
  const { forwardHost, forwardPort, forwardScheme = 'http' } = before
  if (!leadsTo(host, before)) {
    if (!ours) return TAKEN
    const target = { forward_scheme: forwardScheme, forward_host: forwardHost, forward_port: forwardPort }
    await pointProxyHost(session, host, target, signal)
    await untilLeft(host, name)
  }
  return `${forwardHost}:${forwardPort}`
}

/** The version is stopped next, and visitors would be led to nothing. */
async function untilLeft({ certificate_id }: ProxyHost, hostname: string): Promise<void> {
  const hasLeft = async () => {
    const told = await markAtProxy({ hostname, tls: certificate_id > 0 })
    return told === undefined ? null : told === null
  }
  if ((await settled(hasLeft, { patienceMs: SWITCH_MS })) === null) await wait(UNSEEN_MS)
}

/**
 * The list of changes may have been read in a log, into which others write too: it must not move another product's address. A host
 * that can't be asked has no say.
 */
async function isOwnPort(context: StepContext, port: number): Promise<boolean> {
  const own = await listContainers(context).catch(() => null)
  if (!own) return true
  // Two deployments may have got the same port, one after the other.
  if (isPortTaken(own, context, port)) return false
  const { project, environment, setup } = context
  const ports = [...own.map(one => one.port), ...(setup?.ports ?? []).map(({ host }) => host)]
  return environment === 'test' || [...ports, ...portPair(project.id, environment)].includes(port)
}

const isTaken = (own: readonly HostContainer[], context: StepContext): boolean =>
  own.some(one => one.running && one.name !== context.plan.container && isNewer(one, context))

async function undoStack(context: StepContext, [{ name }]: Changes<'stack'>) {
  if (isTaken(await listContainers(context), context)) return TAKEN
  const services = await restoreStack(context, name)
  return services && `${services} as before`
}

async function undoContainer(context: StepContext, [{ name }]: Changes<'container'>) {
  const { container, host } = context.plan
  if (context.environment === 'production') await untilMigrated(context)
  const own = await listContainers(context)
  if (isTaken(own, context)) return TAKEN
  const isOwn = (name: string) => own.some(one => one.name === name)
  if (!isOwn(name)) throw new Error(`It’s gone from ${host}.`)
  const stop = isOwn(container) ? `docker stop -t 10 ${shellQuoted(container)} >/dev/null 2>&1; ` : ''
  const command = `${stop}docker start ${shellQuoted(name)}`
  const { code, stderr } = await onHost(context, command, { echo: false, timeoutMs: 90_000 })
  // The last line only names the container once more.
  const said = stderr.replace(/^Error: failed to start containers:.*/m, '')
  if (code !== 0) {
    throw dockerProblem(said, context) ?? new Error(tail(said, 1) || `docker start exited ${code}`)
  }
  return `${name} running again`
}

async function undoStart(context: StepContext, [{ name }]: Changes<'started'>) {
  const { changes, tookOver } = context.plan
  // A first release that gives its address back is all that visitors see until that has worked.
  const isGivenBack = (change: Change) => tookOver?.some(taken => isDeepStrictEqual(taken, change))
  if (changes.some(change => change.kind === 'proxy' || isGivenBack(change))) {
    throw new Error('Visitors are still led to it.')
  }
  const there = (await listContainers(context)).find(one => one.name === name)
  if (!there?.running || isNewer(there, context)) return null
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
  const want = {
    ...recordFor(name, content, proxied, recordComment(context)),
    ...(comment !== undefined && { kept: { ttl, comment: comment ?? '' } }),
  }
  let isOurs = true
  const check = async ({ before: current }: Extract<Change, { kind: 'dns' }>) => {
    isOurs =
      // The application's comment may stand behind the user's own, and go on with the service's name.
      current?.comment?.includes(want.comment) === true &&
      changes.some(({ now }) => now.type === current.type && now.content === current.content)
    if (!isOurs) throw new Error('Somebody else has changed it.')
  }
  const result = await ensureRecord(want, context.signal, undefined, check).catch(error => {
    if (isOurs) throw error
  })
  if (!result) return null
  if (result.ok) return `${type} ${name} → ${content}`
  throw new Error(
    result.reason === 'several' ? `${name} has several records.` : `No active Cloudflare zone for ${name}.`,
  )
}
