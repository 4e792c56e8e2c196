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
import { askAround, NO_FACTS, readFacts } from './facts'
import { fold } from './fold'
import { readIndex } from './index-file'
import { canAskHost, isLooking, PATIENT_MS, readLive } from './live'
import { borrowedKey, deploymentOf, stepKey } from './log'
import { readProduction } from './production'
import { readSince } from './tools'

const BUILD_RESULT = 'Build-result.md'
/** A run that isn't linked to its deployment is one of the latest. */
const LATEST_RUNS = 4
/** Behind many that have failed in a row, the live one and the way back must still be found. */
const LISTED = 100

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

/** What was handed over by the stage before. */
export function inputOf(upstream: Stage | null, artifacts: readonly Artifact[]): Stage08Memory['input'] {
  const [newest, ...older] = artifacts
    .filter(({ stageNumber, approval }) => stageNumber === upstream?.number && approval !== 'superseded')
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt))
  const artifact = [newest, ...older].find(each => each?.fileName === BUILD_RESULT) ?? newest
  return artifact ? { name: artifact.fileName, approved: artifact.approval === 'approved' } : null
}

// ── Loading ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** Each answer that is waited for before the next question keeps the page waiting, so as much as can be is asked at once. */
export async function load(record: Stage08Memory): Promise<Result<unknown>> {
  const { project } = record
  const early = readEarly(record)
  const [deployments] = await Promise.all([
    listDeployments(project.id, 'test', LISTED),
    readLists(record),
    readOwnSetup(record),
  ])
  if (!deployments.ok) return deployments
  record.deployments = deployments.data
  record.index = readIndex(project.id)
  const run = lastRun(record)
  const [events, since] = await Promise.all([
    readEvents(record, early),
    readSince(record),
    readFacts(record),
    readTail(record),
  ])
  if (!events.ok) return events
  record.since = since
  // The logs may have told of a later one.
  if (lastRun(record) !== run) await readTail(record)
  return ok(null)
}

/** After work: what others may have changed meanwhile. */
export async function refresh(record: Stage08Memory): Promise<void> {
  const [before] = record.deployments
  const [deployments] = await Promise.all([
    listDeployments(record.project.id, 'test', LISTED),
    readLists(record),
    readOwnSetup(record),
  ])
  if (deployments.ok) record.deployments = deployments.data
  // Only the log tells what somebody else has deployed.
  if (record.deployments[0]?.id !== before?.id) {
    record.lines = new Map()
    record.diagnosis = null
    if ((await readEvents(record)).ok) await readTail(record)
  }
  const [since, live] = await Promise.all([readSince(record), readLive(record), readFacts(record)])
  record.since = since
  record.live = live
}

/** What takes its time, and is shown when it comes. Never throws. */
export async function lookAround(record: Stage08Memory): Promise<void> {
  await Promise.all([
    askAround(record),
    readLive(record, PATIENT_MS).then(async live => {
      record.live = live
      record.isUnseen = !live && !isLooking(record) && (await canAskHost(record))
    }),
  ])
}

/** Without them, the stage still shows its deployments. */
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

interface Early {
  logs: Map<string, Promise<Result<RunLogLine[]>>>
  /** What arrives while the logs are read may be in neither. So these come first. */
  unsent: ReturnType<ReturnType<typeof outboxOf>['unsent']>
}

/** The logs of the stage's own runs: they can be read before it is known what was deployed. */
const readEarly = ({ project, stage, runs }: Stage08Memory): Early => ({
  unsent: outboxOf(project.id, stage.number).unsent(),
  logs: new Map(runs.slice(-LATEST_RUNS).map(({ id }) => [id, getRunLogsAfter(id, 0, 'system')])),
})

/** That worked on the newest deployment. */
const lastRun = (record: Stage08Memory): string | undefined =>
  record.deployments[0] && runsOfDeployment(record, record.deployments[0])[0]

/** Reads the newest deployment's events from the beginning. */
async function readEvents(record: Stage08Memory, early = readEarly(record)): Promise<Result<unknown>> {
  const [deployment] = record.deployments
  if (!deployment) {
    record.events = []
    return ok(null)
  }
  const latest = record.runs.slice(-LATEST_RUNS).map(({ id }) => id)
  const runs = [...new Set([...runsOfDeployment(record, deployment), ...latest.toReversed()])]
  const logs = await Promise.all(
    runs.map(id => early.logs.get(id) ?? readLog(record, id, 'system', borrowedKey(deployment.id))),
  )
  const read: Parameters<typeof fold>[0] = { deployments: record.deployments, events: [] }
  const seen = new Set<string>()
  const add = (run: string, { text, ts }: Pick<RunLogLine, 'text' | 'ts'>) => {
    // What was sent twice, or is still to be sent, is there twice.
    if (seen.has(`${ts} ${text}`)) return
    seen.add(`${ts} ${text}`)
    record.seen.add(ts)
    const line = parseLine(text, ts, 0, ts)
    const { length } = read.events
    if (line) fold(read, line)
    if (read.events.length > length) noteRun(record, deployment.id, run)
  }
  for (const [at, log] of logs.entries()) {
    const run = runs[at]!
    if (!log.ok && log.error.code === 'not_found') continue
    if (!log.ok) return log
    for (const line of log.data) add(run, line)
    if (isOwn(record, run)) record.read[run] = log.data.at(-1)?.seq ?? 0
  }
  for (const { run, chunks } of early.unsent) {
    for (const chunk of chunks) add(run, chunk)
  }
  // What was written while the logs were read.
  const known = new Set(read.events.map(({ ts }) => ts))
  const since = record.events.filter(event => deploymentOf(event) === deployment.id && !known.has(event.ts))
  record.events = [...read.events, ...since].sort((one, other) => one.ts.localeCompare(other.ts))
  return ok(null)
}

/** The run is one of the stage's in this iteration. */
const isOwn = ({ runs }: Pick<Stage08Memory, 'runs'>, run: string): boolean =>
  runs.some(({ id }) => id === run)

/** An unknown run is the implementation's, which has thousands of lines of its own, or one of an earlier iteration. */
async function readLog(
  record: Stage08Memory,
  run: string,
  stream: 'system' | 'stdout',
  borrowed: string,
  own?: string,
): Promise<Result<RunLogLine[]>> {
  if (!isOwn(record, run)) {
    const log = await getRunLogsWhere(run, { stream, toolInvocationId: borrowed })
    if (!log.ok || log.data.length) return log
  }
  return own ? getRunLogsWhere(run, { stream, toolInvocationId: own }) : getRunLogsAfter(run, 0, stream)
}

/** The link to it may have been lost. */
function noteRun(record: Stage08Memory, deploymentId: string, run: string): void {
  const entry = record.index[deploymentId]
  const linked = record.deployments[0]?.runIds.includes(run) || entry?.runIds?.includes(run)
  if (!linked) record.index[deploymentId] = { ...entry, runIds: [...(entry?.runIds ?? []), run] }
}

/** The end of what the step has said that the deployment stands at. */
async function readTail(record: Stage08Memory): Promise<void> {
  const [deployment] = record.deployments
  const step = deployment?.steps.find(({ status }) => status === 'failed' || status === 'running')
  if (!step) return
  const lines = await readStepLines(record, step.key)
  if (lines.ok) record.lines.set(step.key, lines.data.slice(-KEPT_LINES))
}

/** The newest deployment's lines, from the run that worked on it last. */
export async function readStepLines(record: Stage08Memory, key: DeployStepKey): Promise<Result<StepLine[]>> {
  const [deployment] = record.deployments
  const [run] = deployment ? runsOfDeployment(record, deployment) : []
  if (!deployment || !run) return ok([])
  const [borrowed, own] = [true, false].map(isBorrowed => stepKey(key, deployment.id, isBorrowed))
  const log = await readLog(record, run, 'stdout', borrowed!, own)
  return log.ok ? ok(log.data.flatMap(({ text }) => terminalIn<StepLine>(text))) : log
}
