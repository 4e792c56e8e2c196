// Reads what the stage knows of a project: from the pipeline service, this computer and the logs.

import { ok, type Result } from '../../../core/result'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import { getEnvironment, listDeployments } from '../../../deploy/service'
import type { IntegrationRecord } from '../../../integrations/records'
import { call, getRunLogsAfter, getRunLogsWhere, outboxOf } from '../../../session'
import type { Artifact, RunLogLine, Stage } from '../../../session/records'
import { KEPT_LINES } from '../../common/deploying/journey'
import { nothingDeployed } from '../../common/deploying/record'
import { parseLine, terminalIn } from '../../common/log'
import type { StageRecord } from '../../common/record'
import type { Stage08Memory } from '../memory'
import { readSetup } from '../setup/store'
import { runsOfDeployment } from './deployments'
import { NO_FACTS, readFacts, readSlowFacts } from './facts'
import { fold } from './fold'
import { readIndex } from './index-file'
import { canAskHost, isLooking, PATIENT_MS, readLive } from './live'
import { borrowedKey, deploymentOf, stepKey } from './log'
import { readProduction } from './production'
import { readSince } from './tools'

const BUILD_RESULT = 'Build-result.md'
/** The link between a run and its deployment may be lost. Then the run is found among the latest ones. */
const LATEST_RUNS = 4
/** Enough to find the live version and the rollback's target, also when many deployments have failed since. */
const MOST_DEPLOYMENTS = 100

export function blank(): Omit<Stage08Memory, keyof StageRecord> {
  return {
    ...nothingDeployed(),
    index: {},
    integrations: [],
    since: {},
    events: [],
    setup: null,
    production: null,
    facts: NO_FACTS,
    live: null,
    input: null,
    autoTried: false,
    phaseRequest: null,
    diagnosis: null,
    retryAt: null,
    composeModel: null,
  }
}

/** The document that the stage before has handed over: the build result, or else its newest one. */
export function inputOf(upstream: Stage | null, artifacts: readonly Artifact[]): Stage08Memory['input'] {
  const [newest, ...older] = artifacts
    .filter(({ stageNumber, approval }) => stageNumber === upstream?.number && approval !== 'superseded')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
  const artifact = [newest, ...older].find(each => each?.fileName === BUILD_RESULT) ?? newest
  return artifact ? { name: artifact.fileName, approved: artifact.approval === 'approved' } : null
}

// ── Loading ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** The page waits for this, so as many requests as possible are sent at the same time. */
export async function load(record: Stage08Memory): Promise<Result<unknown>> {
  const { project } = record
  const earlyLogs = readEarly(record)
  const [deployments] = await Promise.all([
    listDeployments(project.id, 'test', MOST_DEPLOYMENTS),
    readLists(record),
    readOwnSetup(record),
  ])
  if (!deployments.ok) return deployments
  record.deployments = deployments.data
  record.index = readIndex(project.id)

  const run = lastRun(record)
  const [events, since] = await Promise.all([
    readEvents(record, earlyLogs),
    readSince(record),
    readFacts(record),
    readTail(record),
  ])
  if (!events.ok) return events
  record.since = since
  // The logs may have named a later run, whose lines are newer.
  if (lastRun(record) !== run) await readTail(record)
  return ok(null)
}

/** Called after work on this computer: reads what others may have changed meanwhile. */
export async function refresh(record: Stage08Memory): Promise<void> {
  const [earlierNewest] = record.deployments
  const [deployments] = await Promise.all([
    listDeployments(record.project.id, 'test', MOST_DEPLOYMENTS),
    readLists(record),
    readOwnSetup(record),
  ])
  if (deployments.ok) record.deployments = deployments.data
  // Somebody else has deployed: all that is known of it stands in the log.
  if (record.deployments[0]?.id !== earlierNewest?.id) {
    record.lines = new Map()
    record.diagnosis = null
    const events = await readEvents(record, readEarly(record))
    if (events.ok) await readTail(record)
  }
  const [since, live] = await Promise.all([readSince(record), readLive(record), readFacts(record)])
  record.since = since
  record.live = live
}

/** Loads the parts that take time. The page is shown without them first. Never throws. */
export async function loadSlowParts(record: Stage08Memory): Promise<void> {
  await Promise.all([
    readSlowFacts(record),
    readLive(record, PATIENT_MS).then(async live => {
      record.live = live
      // The host hasn't answered, though this computer knows how to reach it. While a later look is under way, that isn't certain.
      record.isUnseen = !live && !isLooking(record) && (await canAskHost(record))
    }),
  ])
}

/** Integrations and the environment. When they can't be read, the stage still shows its deployments. */
async function readLists(record: Stage08Memory): Promise<void> {
  const [integrations, environment] = await Promise.all([
    call<IntegrationRecord[]>('GET', '/integrations'),
    getEnvironment(record.project.id, 'test'),
  ])
  if (integrations.ok) record.integrations = integrations.data
  if (environment.ok) record.environment = environment.data
}

async function readOwnSetup(record: Stage08Memory): Promise<void> {
  const [setup, production] = await Promise.all([
    readSetup(record.project.id),
    readProduction(record.project.id),
  ])
  record.production = production
  record.setupProblem = setup.ok ? null : setup.error.message
  if (setup.ok) record.setup = setup.data
}

// ── The logs ─────────────────────────────────────────────────────────────────────────────────────────────────────

interface EarlyLogs {
  /** By the run's id. */
  logs: Map<string, Promise<Result<RunLogLine[]>>>
  /**
   * Lines that the service doesn't have yet. They are read before the logs: a line that is sent in between would otherwise be
   * missed in both places.
   */
  unsent: ReturnType<ReturnType<typeof outboxOf>['unsent']>
}

/** Begins to read the logs of the stage's own runs. That needn't wait for the list of deployments. */
const readEarly = ({ project, stage, runs }: Stage08Memory): EarlyLogs => ({
  unsent: outboxOf(project.id, stage.number).unsent(),
  logs: new Map(runs.slice(-LATEST_RUNS).map(({ id }) => [id, getRunLogsAfter(id, 0, 'system')])),
})

/** Id of the run that has last worked on the newest deployment. */
const lastRun = (record: Stage08Memory): string | undefined =>
  record.deployments[0] && runsOfDeployment(record, record.deployments[0])[0]

/** Reads the newest deployment's events from the beginning. */
async function readEvents(record: Stage08Memory, earlyLogs: EarlyLogs): Promise<Result<unknown>> {
  const [deployment] = record.deployments
  if (!deployment) {
    record.events = []
    return ok(null)
  }

  const latestRuns = record.runs.slice(-LATEST_RUNS).map(({ id }) => id)
  const runs = [...new Set([...runsOfDeployment(record, deployment), ...latestRuns.toReversed()])]
  const keys = { borrowedKey: borrowedKey(deployment.id) }
  const logs = await Promise.all(
    runs.map(id => earlyLogs.logs.get(id) ?? readLog(record, id, 'system', keys)),
  )

  const fromLogs: Parameters<typeof fold>[0] = { deployments: record.deployments, events: [] }
  const seenLines = new Set<string>()
  const addLine = (run: string, { text, ts }: Pick<RunLogLine, 'text' | 'ts'>) => {
    // A line can come twice: when it was sent twice, or when it is in the log and still in the outbox.
    if (seenLines.has(`${ts} ${text}`)) return
    seenLines.add(`${ts} ${text}`)
    record.foldedStamps.add(ts)
    const line = parseLine(text, ts)
    const countBefore = fromLogs.events.length
    if (line) fold(fromLogs, line)
    if (fromLogs.events.length > countBefore) noteRun(record, deployment.id, run)
  }
  for (const [index, log] of logs.entries()) {
    const run = runs[index]!
    if (!log.ok && log.error.code === 'not_found') continue
    if (!log.ok) return log
    for (const line of log.data) addLine(run, line)
    if (isOwnRun(record, run)) record.readUpTo[run] = log.data.at(-1)?.seq ?? 0
  }
  for (const { run, chunks } of earlyLogs.unsent) {
    for (const chunk of chunks) addLine(run, chunk)
  }

  // Events that this computer has written while the logs were read.
  const readTimes = new Set(fromLogs.events.map(({ ts }) => ts))
  const newEvents = record.events.filter(
    event => deploymentOf(event) === deployment.id && !readTimes.has(event.ts),
  )
  record.events = [...fromLogs.events, ...newEvents].sort((one, other) => one.ts.localeCompare(other.ts))
  return ok(null)
}

/** Whether the run is one of this stage's, in the current iteration. */
const isOwnRun = ({ runs }: Pick<Stage08Memory, 'runs'>, run: string): boolean =>
  runs.some(({ id }) => id === run)

interface LogKeys {
  /** Marks the deployment's lines in a borrowed run: one of the implementation, into whose log a phase's preview writes. */
  borrowedKey: string
  /** Marks the lines in a run of this stage. Without it, the whole log is read. */
  ownKey?: string
}

/**
 * Reads a deployment's lines from a run. One that isn't the stage's own is the implementation's, with thousands of other lines, or
 * belongs to an earlier iteration of this stage: so marked lines are looked for first.
 */
async function readLog(
  record: Stage08Memory,
  run: string,
  stream: 'system' | 'stdout',
  keys: LogKeys,
): Promise<Result<RunLogLine[]>> {
  if (!isOwnRun(record, run)) {
    const log = await getRunLogsWhere(run, { stream, toolInvocationId: keys.borrowedKey })
    if (!log.ok || log.data.length) return log
  }
  if (keys.ownKey) return getRunLogsWhere(run, { stream, toolInvocationId: keys.ownKey })
  return getRunLogsAfter(run, 0, stream)
}

/** Links a run to the newest deployment when its log tells of that deployment: the service may have missed the link. */
function noteRun(record: Stage08Memory, deploymentId: string, run: string): void {
  const entry = record.index[deploymentId]
  const linked = record.deployments[0]?.runIds.includes(run) || entry?.runIds?.includes(run)
  if (!linked) record.index[deploymentId] = { ...entry, runIds: [...(entry?.runIds ?? []), run] }
}

/** Reads the last lines of the step that runs or has failed. */
async function readTail(record: Stage08Memory): Promise<void> {
  const [deployment] = record.deployments
  const step = deployment?.steps.find(({ status }) => status === 'failed' || status === 'running')
  if (!step) return
  const lines = await readStepLines(record, step.key)
  if (lines.ok) record.lines.set(step.key, lines.data.slice(-KEPT_LINES))
}

/** What a step of the newest deployment has printed, by the log of the run that worked on it last. */
export async function readStepLines(record: Stage08Memory, key: DeployStepKey): Promise<Result<StepLine[]>> {
  const [deployment] = record.deployments
  const [run] = deployment ? runsOfDeployment(record, deployment) : []
  if (!deployment || !run) return ok([])
  const log = await readLog(record, run, 'stdout', {
    borrowedKey: stepKey(key, deployment.id, { isBorrowed: true }),
    ownKey: stepKey(key, deployment.id, { isBorrowed: false }),
  })
  return log.ok ? ok(log.data.flatMap(({ text }) => terminalIn<StepLine>(text))) : log
}
