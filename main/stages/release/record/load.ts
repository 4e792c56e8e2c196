// Reads what the stage knows of a project: from the pipeline service, this computer and the logs. What takes its time follows, and
// until then the last answers count.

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

const LISTED = 100
/** So many versions back, the logs are read: one of them may be asked back. */
const READ_BACK = 3

export function blank(): Omit<Stage10Memory, keyof StageRecord> {
  return {
    ...nothingDeployed(),
    featuresDoc: 'PRODUCT.md',
    entries: {},
    begunHere: [],
    live: null,
    running: null,
    gone: null,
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

/** Each answer that is waited for before the next question keeps the page waiting, so as much as can be is asked at once. */
export async function load(record: Stage10Memory): Promise<Result<unknown>> {
  const { id } = record.project
  const [deployments, tested, environment, test, checklist] = await Promise.all([
    listDeployments(id, 'production', LISTED),
    listDeployments(id, 'test', LISTED),
    getEnvironment(id, 'production'),
    getEnvironment(id, 'test'),
    readChecklist(record),
    readPlace(record),
    readNotes(record),
    readChannel(record),
  ])
  // Without them, what is live would look as if it had never been released.
  if (!deployments.ok) return deployments
  record.deployments = deployments.data
  record.checklist = checklist
  record.entries = readIndex(id)
  record.begunHere = readBegun(id)
  record.schedule = readSchedule(id)
  if (environment.ok) record.environment = environment.data
  const { hostname, proxied = false } = record.testSetup ?? {}
  record.testUrl = (test.ok && test.data.url) || (hostname ? siteOrigin(proxied, hostname) : null)
  const [image] = await Promise.all([readImage(record, tested.ok ? tested.data : []), readEvents(record)])
  record.image = image
  record.local = lastChecks(record)
  record.agreed = readAgreed(id)
  record.error = failureOf(record)
  return ok(null)
}

/** After work: what it or others have changed meanwhile. */
export async function refresh(record: Stage10Memory, asksHost: boolean): Promise<void> {
  const { id } = record.project
  const [deployments, tested, environment] = await Promise.all([
    listDeployments(id, 'production', LISTED),
    listDeployments(id, 'test', LISTED),
    getEnvironment(id, 'production'),
  ])
  if (deployments.ok) {
    const [before] = record.deployments
    record.deployments = deployments.data
    // Only the log tells what somebody else has released.
    if (record.deployments[0]?.id !== before?.id) {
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
  Object.assign(record, { image }, live !== false && { live })
}

const looks = new WeakMap<Stage10Memory, { ends: Promise<void>; again: boolean }>()

/** Each look asks the host several times. Who comes during one gets another one after it, together with all who come until then. */
function lookAtHost(record: Stage10Memory, show: () => void, isLiveRead: boolean): Promise<void> {
  const known = looks.get(record)
  if (known) {
    known.again = true
    return known.ends
  }
  const look = { ends: Promise.resolve(), again: false }
  const once = async (isRead: boolean) => {
    look.again = false
    if (!isRead || !record.live) record.live = await readLive(record, UNHURRIED_MS)
    record.isUnseen = !record.live && !isLooking(record) && (await canAskHost(record))
    show()
    if (look.again) return
    record.gone = await readGone(record)
    show()
    if (!look.again) record.running = await readRunning(record)
  }
  const all = async () => {
    try {
      await once(isLiveRead)
      while (look.again) await once(false)
    } finally {
      looks.delete(record)
    }
  }
  looks.set(record, look)
  look.ends = all()
  return look.ends
}

/** What takes its time, and is shown when it comes. `isLiveRead`: a moment ago. Never throws. */
export const lookAround = (record: Stage10Memory, show: () => void, isLiveRead = false): Promise<unknown> =>
  inWorkspace(record.workspaceId, () => {
    const parts = [
      lookAtHost(record, show, isLiveRead),
      readPreflight(record),
      readSummary(record).then(summary => Object.assign(record, { summary })),
      readLastRollback(record).then(lastRollback => Object.assign(record, { lastRollback })),
    ]
    return Promise.all(parts.map(part => part.then(show)))
  })

// ── This computer ────────────────────────────────────────────────────────────────────────────────────────────────

/** Where production is to be reached, by both setups and the tools' own. */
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

/** The same setup leads elsewhere once the stage's tools have changed. */
export function placeConfig(record: Stage10Memory): void {
  const { setup, testSetup, host, proxyHost, project } = record
  const autoHostPorts = portPair(project.id, 'production')
  const fallbacks = { proxyHost, dockerHost: host?.host ?? null, autoHostPorts }
  record.config = resolveConfig(setup, testSetup, fallbacks, stageRoute(record))
}

/** Where release notes may be posted. */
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

/** The newest, what is live, and what a rollback may bring back: a version may have gone out several times. */
function toldOf(record: Stage10Memory): Deployment[] {
  const released = succeededDeployments(record)
  const newest = new Map(released.toReversed().map(deployment => [versionOf(record, deployment), deployment]))
  const versions = released.filter(deployment => newest.get(versionOf(record, deployment)) === deployment)
  const end = released[0] && endOf(released[0])
  const since = record.deployments.filter((deployment, at) => at === 0 || !end || endOf(deployment) > end)
  return [...new Set([...since.slice(0, READ_BACK), ...versions.slice(0, READ_BACK)])]
}

/** A log that can't be read now tells nothing: what this computer has written down has to do. */
async function readEvents(record: Stage10Memory): Promise<void> {
  const box = outboxOf(record.project.id, record.stage.number)
  // What arrives while the logs are read may be in neither. So these come first.
  const unsent = box.unsent()
  const latest = newestRun(record)?.id
  const runs = [...new Set([...toldOf(record).flatMap(runsOfDeployment), ...(latest ? [latest] : [])])]
  const logs = await Promise.all(runs.map(id => getRunLogsAfter(id, 0, 'system')))
  const told = { events: record.events, entries: record.entries }
  const known = new Set(record.events.map(({ ts }) => ts))
  const add = ({ text, ts }: Pick<RunLogChunk, 'text' | 'ts'>) => {
    // What was sent twice, or is still to be sent, is there twice.
    if (known.has(ts)) return
    record.foldedStamps.add(ts)
    const line = parseLine(text, ts, 0, ts)
    const before = told.events
    if (line) fold(told, line)
    if (told.events !== before) known.add(ts)
  }
  for (const [at, log] of logs.entries()) {
    if (!log.ok) continue
    for (const line of log.data) add(line)
    record.readUpTo[runs[at]!] = log.data.at(-1)?.seq ?? 0
  }
  for (const { chunks } of unsent) {
    for (const chunk of chunks) add(chunk)
  }
  Object.assign(record, told)
  readPostValidation(record)
}

/** That of an earlier release says nothing about the newest. */
function readPostValidation(record: Stage10Memory): void {
  const event = lastEvent(record, 'post-validation', record.deployments[0]?.id)
  if (!event) return
  const { passed, total, failed } = event
  const note = failed.length ? `Failed on production: ${failed.join(', ')}` : null
  record.postValidation = {
    status: failed.length ? 'failed' : total ? 'passed' : 'skipped',
    passed,
    total,
    note,
  }
}

/** The newest release's lines, from the run that worked on it last. */
export async function readStepLines(record: Stage10Memory, key: DeployStepKey): Promise<Result<StepLine[]>> {
  const [deployment] = record.deployments
  const run = deployment && (runsOfDeployment(deployment)[0] ?? newestRun(record)?.id)
  if (!run) return ok([])
  const log = await getRunLogsWhere(run, { stream: 'stdout', toolInvocationId: stepKey(key, deployment.id) })
  return log.ok ? ok(log.data.flatMap(({ text }) => terminalIn<StepLine>(text))) : log
}
