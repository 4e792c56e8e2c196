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
  type Starting,
} from './live-version'
import { onHost, toItsEnd } from './on-host'
import { imageToRun } from './passed'
import { mustHaveRoom } from './room'
import { PortTaken, runSingle } from './run-single'
import { hasStoredData } from './stored-data'
import { untilItAnswers } from './until-it-answers'

/** Starts the version's container on the host port. */
type Start = (context: StepContext, hostPort: number) => Promise<void>

interface Options {
  /** What has been listed just now. */
  known?: readonly HostContainer[]
  /** A way back: the version's container is taken as it is, whatever the setup says by now. */
  asItIs?: boolean
}

export const startContainer = (context: StepContext): Promise<StepResult> =>
  startNextToLive(context, runSingle)

export async function startNextToLive(
  given: StepContext,
  start: Start,
  { known, asItIs = false }: Options = {},
): Promise<StepResult> {
  const { plan, setup, environment, add } = given
  const context: Starting =
    environment === 'production' ? { ...given, routed: await routedPorts(given) } : given
  const containers = known ?? (await allContainers(context))
  await takeName(context, containers, asItIs)
  const own = containers.filter(({ own }) => own)
  const fixed = (setup?.ports ?? []).map(port => port.host)
  const there = own.find(({ name }) => name === plan.container)
  plan.previous ??= findLive(own, context)
  const stays = there && (asItIs || !(await makeRoom(context, there, fixed[0])))
  const kept = stays && !(await lacksData(context, there)) ? there : null
  const others = own.filter(({ name }) => name !== plan.container)

  let port = kept?.port
  // Also one that still runs: after a failure nobody would stop it any more.
  if (environment === 'production' && !(kept && isLive(kept, context))) await noteStart(context)
  if (port && kept?.running) {
    add(`${plan.container} is already running on port ${port}.`, 'ok')
  } else {
    await stopHolder(context, others)
    await freePorts(context, others, fixed)
    if (environment === 'production') {
      for (const other of others) {
        if (other.port === port && !isPrevious(context, other)) await remove(context, other)
      }
    }
    if (!port || !(await startAgain(context))) port = await startNew(context, start, containers, fixed)
  }
  plan.hostPort = port
  await context.savePlan()
  await untilItAnswers(context, port, !kept?.running)
  const stack = plan.compose?.stack.length ? ` · with ${plan.compose.stack.join(', ')}` : ''
  return {
    detail: `${shortHost(context)} · healthy on :${port}${stack}`,
    fact: { kind: 'container', value: `healthy · :${port}`, tone: 'success' },
    used: true,
  }
}

/** Two projects may deploy the same repository, and what was released before stays as it is for the way back. */
async function takeName(
  { plan, project, environment, deployment, savePlan }: StepContext,
  containers: readonly HostContainer[],
  asItIs: boolean,
): Promise<void> {
  const there = containers.find(({ name }) => name === plan.container)
  const isKept = there?.own && environment === 'production' && !asItIs && there.since !== deployment.createdAt
  if (!there || (there.own && !isKept)) return
  plan.container = `${plan.container}-${shortHash(isKept ? deployment.id : project.id)}`
  await savePlan()
}

/** A release that fails must not work on beside the live one, on the same data. */
async function noteStart(context: StepContext): Promise<void> {
  const { container: name, changes } = context.plan
  if (!changes.some(change => change.kind === 'started' && change.name === name)) {
    await context.before({ kind: 'started', name })
  }
}

/** Answers the port. `again`: whether it is tried once more when something has the port that nobody knows. */
async function startNew(
  context: StepContext,
  start: Start,
  containers: readonly HostContainer[],
  fixed: readonly number[],
  again = true,
): Promise<number> {
  const { container } = context.plan
  const others = containers.filter(({ own, name }) => own && name !== container)
  const taken = fixed.length ? [] : await othersPorts(context, containers)
  let port = fixed[0] ?? nextPort(context, containers, taken)
  const there = () => others.filter(one => one.port === port && !isPrevious(context, one))
  // Somebody else's deployment may have got as far as the address.
  if (!fixed.length && there().some(({ running }) => running) && (await routedPort(context)) === port) {
    port = nextPort(context, containers, [...taken, port])
  }
  for (const other of there()) await remove(context, other)
  try {
    await start(context, port)
    return port
  } catch (error) {
    if (!(error instanceof PortTaken)) throw error
    await onHost(context, `docker rm -f ${shellQuoted(container)}`, { echo: false })
    const now = await allContainers(context)
    // Somebody else may have started theirs there meanwhile, or have had the live one started again.
    const isNew = (one: HostContainer) =>
      one.port === port &&
      !containers.some(({ name, running }) => name === one.name && running === one.running)
    const hasChanged = now.some(isNew)
    if (!hasChanged && !again) throw error
    await freePorts(
      context,
      now.filter(({ own, name }) => own && name !== container),
      fixed,
    )
    return startNew(context, start, now, fixed, hasChanged)
  }
}

/** Whether the container of this version had to go, since it would be another one if it were started now. */
async function makeRoom(context: Starting, there: HostContainer, fixedPort?: number): Promise<boolean> {
  const { plan, setup, setupMark, add } = context
  const live = isLive(there, context)
  const otherSetup = setup !== null && there.mark !== setupMark && (there.mark !== '' || !live)
  const otherBuild = !plan.compose && there.image !== imageToRun(context)
  const otherPort = fixedPort !== undefined && there.port !== fixedPort
  if (!otherSetup && !otherBuild && !otherPort) return false
  if (isNewer(there, context)) throw overtaken(context)
  const { name, port, version } = there
  if (live && port) {
    const newName = replacedName(name)
    const renamed = await onHost(context, `docker rename ${shellQuoted(name)} ${shellQuoted(newName)}`)
    if (renamed.code === 0) {
      there.name = newName
      plan.previous ??= { container: newName, version, port }
      await context.savePlan()
      add(
        `${name} runs with the previous setup: renamed ${newName}, it stays routed until the new one passes.`,
      )
      return true
    }
  }
  add(
    otherSetup
      ? `${name} was started with another setup (container port, variables or service): it’s recreated.`
      : otherPort
        ? `${name} is published on port ${port}, not the setup’s ${fixedPort}: it’s recreated.`
        : `${name} was started from another build of ${version}: it’s recreated.`,
  )
  await onHost(context, `docker rm -f ${shellQuoted(name)}`)
  return true
}

const replacedName = (name: string): string => `${name}-was-${Date.now().toString(36)}`

/** Then another container takes its place, and it stays beside with whatever is in it. */
async function lacksData(context: Starting, there: HostContainer): Promise<boolean> {
  const { name, version } = there
  if (context.environment === 'test' || isLive(there, context)) return false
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
  there.name = newName
  there.running = false
  context.add(
    `${name} has stored data of its own, not that of the live version: ${version} starts anew with production’s data. What it had stays in ${newName}.`,
    'warn',
  )
  return true
}

/** With ports of its own choice, a project has one version running at a time. */
async function freePorts(
  context: StepContext,
  others: readonly HostContainer[],
  fixed: readonly number[],
): Promise<void> {
  const { plan } = context
  for (const other of others) {
    const { name, port, running } = other
    if (port === null || !fixed.includes(port)) continue
    const isKnown = plan.changes.some(change => change.kind === 'container' && change.name === name)
    if (!running) {
      if (isPrevious(context, other) && !isKnown) await context.before({ kind: 'container', name })
      continue
    }
    if (!isPrevious(context, other)) {
      await remove(context, other)
      continue
    }
    await mustHaveRoom(context)
    await stopLive(context, other, `to free port ${port}: the new version takes the same ports`, 10)
  }
}

/** A failure starts it again. */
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
  // Docker takes what is still stopping for running: nothing would start it again.
  const { code, stderr } = await onHost(toItsEnd(context), stop, { timeoutMs: (patienceS + 60) * 1000 })
  throwIfCanceled(context.signal)
  if (code !== 0) throw new StepError(`Couldn’t stop ${name}: ${tail(stderr, 1) || `exit ${code}`}`)
  live.running = false
}

/** A database has time to write down what it knows. */
const WRITES_S = 60

async function stopHolder(context: StepContext, others: readonly HostContainer[]): Promise<void> {
  const live = others.find(one => one.running && isPrevious(context, one))
  if (!live || context.plan.compose) return
  const holder = await holdsData(context, live.name)
  if (!holder) return
  await mustHaveRoom(context)
  context.plan.alone = true
  const why = `first: it has the stored data for itself (${holder}), and the new version needs it`
  await stopLive(context, live, why, WRITES_S)
}

/** For whatever else comes to the stored data before the new version does. */
export async function freeData(given: StepContext): Promise<void> {
  const context: Starting = { ...given, routed: await routedPorts(given) }
  const own = await listContainers(context)
  context.plan.previous ??= findLive(own, context)
  await stopHolder(context, own)
}

async function remove(context: StepContext, other: HostContainer): Promise<void> {
  if (isNewer(other, context)) throw overtaken(context)
  const { name, version, port, running } = other
  if (context.environment === 'production') {
    // Somebody may go back to it.
    if (!running) return
    // Visitors were on it until a release failed, and couldn't be led back to it yet.
    const isMissed = context.plan.changes.some(
      change => change.kind === 'proxy' && change.before?.forwardPort === port,
    )
    if (isMissed) await context.before({ kind: 'container', name })
    context.add(`Stopping ${name} (${version}, not routed) to free port ${port}.`)
    await onHost(context, `docker stop -t 10 ${shellQuoted(name)}`)
    return
  }
  context.add(`Removing ${name} (${version}, not routed) to free port ${port}.`)
  await removeContainer(context, other)
}

/** One that stopped with its host or by hand. What can't be started makes room for a new one. */
async function startAgain({ environment, ...context }: StepContext): Promise<boolean> {
  const name = shellQuoted(context.plan.container)
  // Customers may have left something in it.
  const newName = shellQuoted(replacedName(context.plan.container))
  const makeRoom = environment === 'production' ? `docker rename ${name} ${newName}` : `docker rm -f ${name}`
  const { code } = await onHost(toItsEnd(context), `docker start ${name} || { ${makeRoom}; exit 1; }`)
  throwIfCanceled(context.signal)
  return code === 0
}
