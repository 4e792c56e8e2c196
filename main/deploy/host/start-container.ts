// The third step: starts the new version beside the one that is live, which goes on answering until the address is
// pointed to the new one.

import { shellQuoted } from '../../core/process'
import { StepError, throwIfCanceled } from '../steps/errors'
import { shortHash } from '../steps/names'
import type { StepContext, StepResult } from '../steps/records'
import { tail } from '../steps/text'
import { shortHost } from './build-image'
import {
  allContainers,
  type HostContainer,
  isNewer,
  listContainers,
  overtaken,
  removeContainer,
} from './containers'
import { holdsData } from './holds-data'
import {
  findLive,
  isLive,
  isPrevious,
  nextPort,
  othersPorts,
  routedPort,
  routedPorts,
  type StartContext,
} from './live-version'
import { onHost, uncancelable } from './on-host'
import { imageToRun } from './passed'
import { mustHaveRoom } from './room'
import { PortTaken, runSingle } from './run-single'
import { hasStoredData } from './stored-data'
import { untilItAnswers } from './until-it-answers'

/** Starts the version's container on the host port. */
type Start = (context: StepContext, hostPort: number) => Promise<void>

interface Options {
  /** The host's containers, if they have been listed just now. */
  listedContainers?: readonly HostContainer[]
  /** A way back to an earlier version: its container is taken as it is, whatever the setup says by now. */
  asItIs?: boolean
}

export const startContainer = (context: StepContext): Promise<StepResult> =>
  startNextToLive(context, runSingle)

/** Starts the version's container, or takes the one that is there, and waits until it answers. */
export async function startNextToLive(
  stepContext: StepContext,
  start: Start,
  { listedContainers, asItIs = false }: Options = {},
): Promise<StepResult> {
  const { plan, setup, environment, add } = stepContext
  const context: StartContext =
    environment === 'production' ? { ...stepContext, routed: await routedPorts(stepContext) } : stepContext
  const containers = listedContainers ?? (await allContainers(context))
  await chooseName(context, containers, asItIs)

  const ownContainers = containers.filter(({ isOwn }) => isOwn)
  // The ports that the setup gives the product on the host, the application's own first. Without any, a free one is chosen.
  const fixedPorts = (setup?.ports ?? []).map(port => port.host)
  const existing = ownContainers.find(({ name }) => name === plan.container)
  plan.previous ??= findLive(ownContainers, context)
  const reused = existing
    ? await reusedOrReplaced(context, existing, { asItIs, fixedPort: fixedPorts[0] })
    : null
  // Among these is an existing container that was renamed to make room.
  const others = ownContainers.filter(({ name }) => name !== plan.container)

  let port = reused?.port
  // A container that runs already is noted as well: after a failure nobody would stop it any more.
  if (environment === 'production' && !(reused && isLive(reused, context))) await noteStart(context)
  if (port && reused?.running) {
    add(`${plan.container} is already running on port ${port}.`, 'ok')
  } else {
    await stopDataHolder(context, others)
    await freePorts(context, others, fixedPorts)
    // A stopped container is started again on the port that it had, which another version may have by now.
    if (environment === 'production') {
      for (const other of others) {
        if (other.port === port && !isPrevious(context, other)) await freePortOf(context, other)
      }
    }
    if (!port || !(await startAgain(context))) {
      port = await startNew(context, start, containers, fixedPorts)
    }
  }

  plan.hostPort = port
  await context.savePlan()
  await untilItAnswers(context, port, { wasJustStarted: !reused?.running })
  const stack = plan.compose?.stack.length ? ` · with ${plan.compose.stack.join(', ')}` : ''
  return {
    detail: `${shortHost(context)} · healthy on :${port}${stack}`,
    fact: { kind: 'container', value: `healthy · :${port}`, tone: 'success' },
    used: true,
  }
}

/** The version's existing container, if it can be used again. Null: it has made room for a new one. */
async function reusedOrReplaced(
  context: StartContext,
  existing: HostContainer,
  { asItIs, fixedPort }: { asItIs: boolean; fixedPort: number | undefined },
): Promise<HostContainer | null> {
  if (!asItIs && (await replaceOutdated(context, existing, fixedPort))) return null
  if (await setAsideWithoutData(context, existing)) return null
  return existing
}

/**
 * Gives the version's container another name when its own is taken: two projects may deploy the same repository, and in
 * production a container that was released before stays as it is, for the way back.
 */
async function chooseName(
  { plan, project, environment, deployment, savePlan }: StepContext,
  containers: readonly HostContainer[],
  asItIs: boolean,
): Promise<void> {
  const existing = containers.find(({ name }) => name === plan.container)
  if (!existing) return
  const isFromEarlierRelease =
    existing.isOwn && environment === 'production' && !asItIs && existing.since !== deployment.createdAt
  if (existing.isOwn && !isFromEarlierRelease) return
  plan.container = `${plan.container}-${shortHash(isFromEarlierRelease ? deployment.id : project.id)}`
  await savePlan()
}

/**
 * Notes that the container has to be stopped when the release fails: it must not work on beside the live one, on the same data.
 */
async function noteStart(context: StepContext): Promise<void> {
  const { container: name, changes } = context.plan
  if (!changes.some(change => change.kind === 'started' && change.name === name)) {
    await context.before({ kind: 'started', name })
  }
}

/**
 * Starts a new container, and answers its port. Another program may have taken the port: then another one is tried. When nothing
 * on the host explains who has it, there is only one more try (`mayRetry`).
 */
async function startNew(
  context: StepContext,
  start: Start,
  containers: readonly HostContainer[],
  fixedPorts: readonly number[],
  mayRetry = true,
): Promise<number> {
  const { container } = context.plan
  const others = containers.filter(({ isOwn, name }) => isOwn && name !== container)
  const takenPorts = fixedPorts.length ? [] : await othersPorts(context, containers)
  let port = fixedPorts[0] ?? nextPort(context, containers, takenPorts)

  const othersOnPort = () => others.filter(one => one.port === port && !isPrevious(context, one))
  // Somebody else's deployment may have led the address to that port already.
  const isRunningThere = !fixedPorts.length && othersOnPort().some(({ running }) => running)
  if (isRunningThere && (await routedPort(context)) === port) {
    port = nextPort(context, containers, [...takenPorts, port])
  }
  for (const other of othersOnPort()) await freePortOf(context, other)

  try {
    await start(context, port)
    return port
  } catch (error) {
    if (!(error instanceof PortTaken)) throw error
    await onHost(context, `docker rm -f ${shellQuoted(container)}`, { echo: false })
    const currentContainers = await allContainers(context)
    // Somebody else may have started a version there meanwhile, or have had the live one started again.
    const isNewThere = (one: HostContainer) =>
      one.port === port &&
      !containers.some(({ name, running }) => name === one.name && running === one.running)
    const hasChanged = currentContainers.some(isNewThere)
    if (!hasChanged && !mayRetry) throw error
    const currentOthers = currentContainers.filter(({ isOwn, name }) => isOwn && name !== container)
    await freePorts(context, currentOthers, fixedPorts)
    return startNew(context, start, currentContainers, fixedPorts, hasChanged)
  }
}

/**
 * Makes room for a new container when the version's existing one was started with another setup, build or port. Visitors stay on
 * the old one, under another name; else it is removed. Answers whether it had to go.
 */
async function replaceOutdated(
  context: StartContext,
  existing: HostContainer,
  fixedPort?: number,
): Promise<boolean> {
  const { plan, setup, setupMark, add } = context
  const { name, port, version, mark } = existing
  const isLiveNow = isLive(existing, context)
  // Whoever goes back to a version without having the setup starts a container without a mark. While visitors are on one, that alone
  // is no reason to replace it.
  const hasOtherSetup = setup !== null && mark !== setupMark && (mark !== '' || !isLiveNow)
  const hasOtherBuild = !plan.compose && existing.image !== imageToRun(context)
  const hasOtherPort = fixedPort !== undefined && port !== fixedPort
  if (!hasOtherSetup && !hasOtherBuild && !hasOtherPort) return false
  if (isNewer(existing, context)) throw overtaken(context)

  if (isLiveNow && port) {
    const newName = replacedName(name)
    const renamed = await onHost(context, `docker rename ${shellQuoted(name)} ${shellQuoted(newName)}`)
    if (renamed.code === 0) {
      existing.name = newName
      plan.previous ??= { container: newName, version, port }
      await context.savePlan()
      add(
        `${name} runs with the previous setup: renamed ${newName}, it stays routed until the new one passes.`,
      )
      return true
    }
  }

  if (hasOtherSetup) {
    add(`${name} was started with another setup (container port, variables or service): it’s recreated.`)
  } else if (hasOtherPort) {
    add(`${name} is published on port ${port}, not the setup’s ${fixedPort}: it’s recreated.`)
  } else {
    add(`${name} was started from another build of ${version}: it’s recreated.`)
  }
  await onHost(context, `docker rm -f ${shellQuoted(name)}`)
  return true
}

/** A container gets this name when another one takes its place. */
const replacedName = (name: string): string => `${name}-was-${Date.now().toString(36)}`

/**
 * In production, sets an earlier container of the version aside when it doesn't have the live version's data. A new one takes its
 * place, and it stays, stopped, with whatever is in it. Answers whether that was so.
 */
async function setAsideWithoutData(context: StartContext, existing: HostContainer): Promise<boolean> {
  const { name, version } = existing
  if (context.environment === 'test' || isLive(existing, context)) return false
  if (await hasStoredData(context, name)) return false
  const newName = replacedName(name)
  const image = shellQuoted(imageToRun(context))
  const { code, stderr } = await onHost(
    context,
    `docker image inspect ${image} >/dev/null 2>&1 || docker tag "$(docker inspect --format '{{.Image}}' ${shellQuoted(name)})" ${image}
docker stop -t 10 ${shellQuoted(name)} >/dev/null && docker rename ${shellQuoted(name)} ${shellQuoted(newName)}`,
    { echo: false },
  )
  if (code !== 0) throw new StepError(`Couldn’t set ${name} aside: ${tail(stderr, 1) || `exit ${code}`}`)
  existing.name = newName
  existing.running = false
  context.add(
    `${name} has stored data of its own, not that of the live version: ${version} starts anew with production’s data. What it had stays in ${newName}.`,
    'warn',
  )
  return true
}

/**
 * Stops or removes what has the ports that the setup fixes: with such ports, a project has only one version running at a time.
 */
async function freePorts(
  context: StepContext,
  others: readonly HostContainer[],
  fixedPorts: readonly number[],
): Promise<void> {
  const { plan } = context
  for (const other of others) {
    const { name, port, running } = other
    if (port === null || !fixedPorts.includes(port)) continue
    const isNoted = plan.changes.some(change => change.kind === 'container' && change.name === name)
    if (!running) {
      if (isPrevious(context, other) && !isNoted) await context.before({ kind: 'container', name })
      continue
    }
    if (!isPrevious(context, other)) {
      await freePortOf(context, other)
      continue
    }
    await mustHaveRoom(context)
    await stopLive(context, other, `to free port ${port}: the new version takes the same ports`, STOPS_S)
  }
}

/**
 * Stops the container that visitors are on, after it was noted that a failure has to start it again. `why` goes on in the log's
 * sentence.
 */
async function stopLive(
  context: StepContext,
  live: HostContainer,
  why: string,
  patienceS: number,
): Promise<void> {
  const { plan, add } = context
  const { name, version } = live
  add(`Stopping ${name} (${version}, live) ${why}, so ${plan.hostname} doesn’t answer until it starts.`)
  await context.savePlan()
  if (!plan.changes.some(change => change.kind === 'container' && change.name === name)) {
    await context.before({ kind: 'container', name })
  }
  const stop = `docker stop -t ${patienceS} ${shellQuoted(name)}`
  // A cancel doesn't cut this off: Docker takes a container that is still stopping for running, and so nothing would start it
  // again.
  const { code, stderr } = await onHost(uncancelable(context), stop, { timeoutMs: (patienceS + 60) * 1000 })
  throwIfCanceled(context.signal)
  if (code !== 0) throw new StepError(`Couldn’t stop ${name}: ${tail(stderr, 1) || `exit ${code}`}`)
  live.running = false
}

/** Seconds that a container gets to end by itself before Docker kills it. */
const STOPS_S = 10
/** Seconds that a database gets to write everything to the disk before it is stopped. */
const WRITES_S = 60

/** Stops the live version first when it has the stored data for itself, as a database does. */
async function stopDataHolder(context: StepContext, others: readonly HostContainer[]): Promise<void> {
  const live = others.find(one => one.running && isPrevious(context, one))
  if (!live || context.plan.compose) return
  const holder = await holdsData(context, live.name)
  if (!holder) return
  await mustHaveRoom(context)
  context.plan.alone = true
  const why = `first: it has the stored data for itself (${holder}), and the new version needs it`
  await stopLive(context, live, why, WRITES_S)
}

/** For the migrations, which come to the stored data before the new version does. */
export async function freeData(stepContext: StepContext): Promise<void> {
  const context: StartContext = { ...stepContext, routed: await routedPorts(stepContext) }
  const own = await listContainers(context)
  context.plan.previous ??= findLive(own, context)
  await stopDataHolder(context, own)
}

/**
 * Frees the port of a container that visitors aren't led to. On the test environment it is removed, in production only stopped.
 */
async function freePortOf(context: StepContext, other: HostContainer): Promise<void> {
  if (isNewer(other, context)) throw overtaken(context)
  const { name, version, port, running } = other
  if (context.environment === 'production') {
    // One that is stopped already stays, since somebody may go back to it.
    if (!running) return
    // Visitors were on it until a release failed, and couldn't be led back to it yet.
    const isWayBack = context.plan.changes.some(
      change => change.kind === 'proxy' && change.before?.forwardPort === port,
    )
    if (isWayBack) await context.before({ kind: 'container', name })
    context.add(`Stopping ${name} (${version}, not routed) to free port ${port}.`)
    await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`)
    return
  }
  context.add(`Removing ${name} (${version}, not routed) to free port ${port}.`)
  await removeContainer(context, other)
}

/**
 * Starts the version's container again, which has stopped with its host or by hand. One that can't be started makes room for a
 * new one. Answers whether it was started.
 */
async function startAgain({ environment, ...context }: StepContext): Promise<boolean> {
  const name = shellQuoted(context.plan.container)
  const newName = shellQuoted(replacedName(context.plan.container))
  // In production it isn't removed: customers may have left something in it.
  const makeRoom = environment === 'production' ? `docker rename ${name} ${newName}` : `docker rm -f ${name}`
  const { code } = await onHost(uncancelable(context), `docker start ${name} || { ${makeRoom}; exit 1; }`)
  throwIfCanceled(context.signal)
  return code === 0
}
