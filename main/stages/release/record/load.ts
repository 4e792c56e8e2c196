// Reads what the stage knows of a project: from the pipeline service, this computer and the logs. What takes long is
// read after the screen is shown, and until then the last answers count.

import { readProxyLogin, readTestHost, slack } from '../../../connectors'
import { siteOrigin } from '../../../core/config'
import { ok, type Result } from '../../../core/result'
import type { Deployment, DeployStepKey, StepLine } from '../../../deploy/records'
import { getEnvironment, listDeployments } from '../../../deploy/service'
import { portPair } from '../../../deploy/steps/names'
import type { IntegrationRecord } from '../../../integrations/records'
import { call, getRunLogsAfter, getRunLogsWhere, inWorkspace, outboxOf } from '../../../session'
import type { RunLogChunk } from '../../../session/records'
import { endOf, stageRoute, succeededDeployments } from '../../common/deploying/deployments'
import { nothingDeployed } from '../../common/deploying/record'
import { parseLine, terminalIn } from '../../common/log'
import { newestRun, type StageRecord } from '../../common/record'
import { readSetup as readTestSetup } from '../../test-deploy'
import type { Stage10Memory } from '../memory'
import { readNotes } from '../notes/file'
import { readAgreed } from '../preflight/agreed'
import { lastChecks, readChecklist, readPreflight } from '../preflight/read'
import type { PostValidation } from '../records'
import { readSchedule } from '../schedule/file'
import { readBegun } from '../setup/confirmed'
import { resolveConfig } from '../setup/resolve'
import { readSetup } from '../setup/store'
import { runsOfDeployment } from './deployments'
import { failureOf } from './failure'
import { fold, lastEvent } from './fold'
import { readIndex } from './index-file'
import { canAskHost, isLooking, readLive, UNHURRIED_MS } from './live'
import { stepKey } from './log'
import { readGone } from './on-host/gone'
import { readRunning } from './on-host/running'
import { readImage } from './releasable'
import { readLastRollback, readSummary } from './summary'
import { versionOf } from './versions'

const MOST_LISTED = 100
/** Of so many versions the logs are read: people may want to go back to one of them. */
const READ_BACK = 3

export function blank(): Omit<Stage10Memory, keyof StageRecord> {
  return {
    ...nothingDeployed(),
    featuresDoc: 'PRODUCT.md',
    entries: {},
    begunHere: [],
    live: null,
    runningVariables: null,
    goneTarget: null,
    image: null,
    testUrl: null,
    testSetup: null,
    setup: null,
    config: null,
    proxyHost: null,
    checklist: null,
    local: {},
    agreed: [],
    checking: false,
    events: [],
    notes: null,
    drafted: null,
    notesError: null,
    notesTried: false,
    summary: { features: 0, phases: 0, migrations: 0, scenariosPassed: 0 },
    channel: null,
    schedule: null,
    postValidation: null,
    lastRollback: null,
  }
}

/** Loads all that the screen needs at first. It waits for this, so as much as possible is asked at once. */
export async function load(record: Stage10Memory): Promise<Result<unknown>> {
  const { id } = record.project
  const [deployments, tested, environment, test, checklist] = await Promise.all([
    listDeployments(id, 'production', MOST_LISTED),
    listDeployments(id, 'test', MOST_LISTED),
    getEnvironment(id, 'production'),
    getEnvironment(id, 'test'),
    readChecklist(record),
    readPlace(record),
    readNotes(record),
    readChannel(record),
  ])

  // Without the releases, the screen would say that nothing was ever released.
  if (!deployments.ok) return deployments
  record.deployments = deployments.data
  record.checklist = checklist
  record.entries = readIndex(id)
  record.begunHere = readBegun(id)
  record.schedule = readSchedule(id)
  if (environment.ok) record.environment = environment.data

  const { hostname, proxied = false } = record.testSetup ?? {}
  record.testUrl = (test.ok && test.data.url) || (hostname ? siteOrigin(hostname, { https: proxied }) : null)
  const [image] = await Promise.all([readImage(record, tested.ok ? tested.data : []), readEvents(record)])
  record.image = image
  record.local = lastChecks(record)
  record.agreed = readAgreed(id)
  record.error = failureOf(record)
  return ok(null)
}

/** Reads again what may have changed: the stage calls it after work. With `asksHost`, also what is live. */
export async function refresh(record: Stage10Memory, asksHost: boolean): Promise<void> {
  const { id } = record.project
  const [deployments, tested, environment] = await Promise.all([
    listDeployments(id, 'production', MOST_LISTED),
    listDeployments(id, 'test', MOST_LISTED),
    getEnvironment(id, 'production'),
  ])
  if (deployments.ok) {
    const [earlierNewest] = record.deployments
    record.deployments = deployments.data
    const isNewestAnother = record.deployments[0]?.id !== earlierNewest?.id
    if (isNewestAnother) {
      // Somebody else has released, and only the log tells how that went.
      record.lines = new Map()
      await readEvents(record)
    }
  }
  if (environment.ok) record.environment = environment.data
  const [live, image] = await Promise.all([
    asksHost && readLive(record),
    tested.ok ? readImage(record, tested.data) : record.image,
    readPlace(record),
  ])
  record.image = image
  if (live !== false) record.live = live
}

interface HostLook {
  finished: Promise<void>
  /** Somebody else has asked meanwhile, and the host may have changed: it is asked once more. */
  isAskedAgain: boolean
}

const hostLooks = new WeakMap<Stage10Memory, HostLook>()

/**
 * Asks the host what is live. That takes several questions. Whoever comes during one look gets another one after it, together with all
 * others who come until then. `isLiveRead`: what is live was read a moment ago.
 */
function lookAtHost(record: Stage10Memory, show: () => void, isLiveRead: boolean): Promise<void> {
  const ongoing = hostLooks.get(record)
  if (ongoing) {
    ongoing.isAskedAgain = true
    return ongoing.finished
  }

  const look: HostLook = { finished: Promise.resolve(), isAskedAgain: false }
  const lookOnce = async (needsLive: boolean) => {
    look.isAskedAgain = false
    if (needsLive || !record.live) record.live = await readLive(record, UNHURRIED_MS)
    record.isUnseen = !record.live && !isLooking(record) && (await canAskHost(record))
    show()
    if (look.isAskedAgain) return
    record.goneTarget = await readGone(record)
    show()
    if (!look.isAskedAgain) record.runningVariables = await readRunning(record)
  }
  const lookUntilNobodyAsks = async () => {
    try {
      await lookOnce(!isLiveRead)
      while (look.isAskedAgain) await lookOnce(true)
    } finally {
      hostLooks.delete(record)
    }
  }
  hostLooks.set(record, look)
  look.finished = lookUntilNobodyAsks()
  return look.finished
}

/**
 * Reads what takes long. `show` is called whenever there is something new. `isLiveRead`: what is live was read a moment
 * ago. Never throws.
 */
export const readSlowParts = (
  record: Stage10Memory,
  show: () => void,
  { isLiveRead = false } = {},
): Promise<unknown> =>
  inWorkspace(record.workspaceId, () => {
    const parts = [
      lookAtHost(record, show, isLiveRead),
      readPreflight(record),
      readSummary(record).then(summary => {
        record.summary = summary
      }),
      readLastRollback(record).then(lastRollback => {
        record.lastRollback = lastRollback
      }),
    ]
    return Promise.all(parts.map(part => part.then(show)))
  })

// ── This computer ────────────────────────────────────────────────────────────────────────────────────────────────

/** Reads both setups and the tools' own, which together say where production is. */
async function readPlace(record: Stage10Memory): Promise<void> {
  const { id } = record.project
  const [test, setup, host, login] = await Promise.all([
    readTestSetup(id),
    readSetup(id),
    readTestHost(),
    readProxyLogin(),
  ])
  if (test.ok) record.testSetup = test.data
  if (setup.ok) record.setup = setup.data
  const proxyHost = login && URL.canParse(login.url) ? new URL(login.url).hostname : null
  const problem = [setup, test].find(read => !read.ok)
  record.host = host
  record.proxyHost = proxyHost
  record.setupProblem = problem && !problem.ok ? problem.error.message : null
  placeConfig(record)
}

/** Completes the setup for the stage's route. That depends on the stage's tools, so it is done again once they have changed. */
export function placeConfig(record: Stage10Memory): void {
  const { setup, testSetup, host, proxyHost, project } = record
  const autoHostPorts = portPair(project.id, 'production')
  const fallbacks = { proxyHost, dockerHost: host?.host ?? null, autoHostPorts }
  record.config = resolveConfig(setup, testSetup, fallbacks, stageRoute(record))
}

/** Reads in which channel release notes can be posted. */
async function readChannel(record: Stage10Memory): Promise<void> {
  const [integrations, target] = await Promise.all([
    call<IntegrationRecord[]>('GET', '/integrations'),
    slack.target(),
  ])
  const isConnected =
    integrations.ok &&
    integrations.data.some(
      ({ toolId, status }) => toolId === 'slack' && (status === 'connected' || status === 'token_expiring'),
    )
  record.channel = isConnected && target ? `#${target.channel.name} on Slack` : null
}

// ── The logs ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** The releases whose logs are read: the newest ones, and the last release of each version that is live or may be wanted back. */
function releasesToRead(record: Stage10Memory): Deployment[] {
  const released = succeededDeployments(record)
  // A version may have gone out several times. In the map, the newest of its releases remains.
  const newestOfVersion = new Map(
    released.toReversed().map(deployment => [versionOf(record, deployment), deployment]),
  )
  const lastReleases = released.filter(
    deployment => newestOfVersion.get(versionOf(record, deployment)) === deployment,
  )

  const lastEnd = released[0] && endOf(released[0])
  // Those that have failed or are under way, and always the newest one.
  const afterLastSuccess = record.deployments.filter(
    (deployment, index) => index === 0 || !lastEnd || endOf(deployment) > lastEnd,
  )
  return [...new Set([...afterLastSuccess.slice(0, READ_BACK), ...lastReleases.slice(0, READ_BACK)])]
}

/** Reads the releases' logs into the record. If one can't be read now, what this computer has written down has to do. */
async function readEvents(record: Stage10Memory): Promise<void> {
  const box = outboxOf(record.project.id, record.stage.number)
  // These have to be taken before the logs are read: what is sent in between would otherwise be in neither.
  const unsent = box.unsent()
  const newestRunId = newestRun(record)?.id
  const runIdsOfReleases = releasesToRead(record).flatMap(runsOfDeployment)
  const runIds = [...new Set([...runIdsOfReleases, ...(newestRunId ? [newestRunId] : [])])]
  const logs = await Promise.all(runIds.map(id => getRunLogsAfter(id, 0, 'system')))

  const folded = { events: record.events, entries: record.entries }
  const knownTimes = new Set(record.events.map(({ ts }) => ts))
  const add = ({ text, ts }: Pick<RunLogChunk, 'text' | 'ts'>) => {
    // A line that was sent twice, or is sent right now, comes twice. Each line has a time of its own.
    if (knownTimes.has(ts)) return
    record.foldedStamps.add(ts)
    const line = parseLine(text, ts)
    const eventsBefore = folded.events
    if (line) fold(folded, line)
    if (folded.events !== eventsBefore) knownTimes.add(ts)
  }
  for (const [index, log] of logs.entries()) {
    if (!log.ok) continue
    for (const line of log.data) add(line)
    record.readUpTo[runIds[index]!] = log.data.at(-1)?.seq ?? 0
  }
  for (const { chunks } of unsent) {
    for (const chunk of chunks) add(chunk)
  }

  record.events = folded.events
  record.entries = folded.entries
  readPostValidation(record)
}

/** Reads how the scenarios went on production, for the newest release alone. */
function readPostValidation(record: Stage10Memory): void {
  const event = lastEvent(record, 'post-validation', record.deployments[0]?.id)
  if (!event) return
  const { passed, total, failed } = event
  const note = failed.length ? `Failed on production: ${failed.join(', ')}` : null
  record.postValidation = { status: validationStatus(failed.length, total), passed, total, note }
}

/** `failed` and `total` count scenarios. */
export function validationStatus(failed: number, total: number): PostValidation['status'] {
  if (failed) return 'failed'
  return total ? 'passed' : 'skipped'
}

/** What one step of the newest release has printed, from the log of the run that worked on it last. */
export async function readStepLines(record: Stage10Memory, key: DeployStepKey): Promise<Result<StepLine[]>> {
  const [deployment] = record.deployments
  const run = deployment && (runsOfDeployment(deployment)[0] ?? newestRun(record)?.id)
  if (!run) return ok([])
  const log = await getRunLogsWhere(run, { stream: 'stdout', toolInvocationId: stepKey(key, deployment.id) })
  return log.ok ? ok(log.data.flatMap(({ text }) => terminalIn<StepLine>(text))) : log
}
