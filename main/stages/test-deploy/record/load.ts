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
export async function load(r: Stage08Memory): Promise<Result<unknown>> {
  const { project } = r
  const early = readEarly(r)
  const [deployments] = await Promise.all([
    listDeployments(project.id, 'test', LISTED),
    readLists(r),
    readOwnSetup(r),
  ])
  if (!deployments.ok) return deployments
  r.deployments = deployments.data
  r.index = readIndex(project.id)
  const run = lastRun(r)
  const [events, since] = await Promise.all([readEvents(r, early), readSince(r), readFacts(r), readTail(r)])
  if (!events.ok) return events
  r.since = since
  // The logs may have told of a later one.
  if (lastRun(r) !== run) await readTail(r)
  return ok(null)
}

/** After work: what others may have changed meanwhile. */
export async function refresh(r: Stage08Memory): Promise<void> {
  const [before] = r.deployments
  const [deployments] = await Promise.all([
    listDeployments(r.project.id, 'test', LISTED),
    readLists(r),
    readOwnSetup(r),
  ])
  if (deployments.ok) r.deployments = deployments.data
  // Only the log tells what somebody else has deployed.
  if (r.deployments[0]?.id !== before?.id) {
    r.lines = new Map()
    r.diagnosis = null
    if ((await readEvents(r)).ok) await readTail(r)
  }
  const [since, live] = await Promise.all([readSince(r), readLive(r), readFacts(r)])
  r.since = since
  r.live = live
}

/** What takes its time, and is shown when it comes. Never throws. */
export async function lookAround(r: Stage08Memory): Promise<void> {
  await Promise.all([
    askAround(r),
    readLive(r, PATIENT_MS).then(async live => {
      r.live = live
      r.isUnseen = !live && !isLooking(r) && (await canAskHost(r))
    }),
  ])
}

/** Without them, the stage still shows its deployments. */
async function readLists(r: Stage08Memory): Promise<void> {
  const [integrations, environment] = await Promise.all([
    call<IntegrationRecord[]>('GET', '/integrations'),
    getEnvironment(r.project.id, 'test'),
  ])
  if (integrations.ok) r.integrations = integrations.data
  if (environment.ok) r.environment = environment.data
}

async function readOwnSetup(r: Stage08Memory): Promise<void> {
  const [setup, production] = await Promise.all([readSetup(r.project.id), readProduction(r.project.id)])
  r.production = production
  r.setupProblem = setup.ok ? null : setup.error.message
  if (setup.ok) r.setup = setup.data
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
const lastRun = (r: Stage08Memory): string | undefined =>
  r.deployments[0] && runsOfDeployment(r, r.deployments[0])[0]

/** Reads the newest deployment's events from the beginning. */
async function readEvents(r: Stage08Memory, early = readEarly(r)): Promise<Result<unknown>> {
  const [deployment] = r.deployments
  if (!deployment) {
    r.events = []
    return ok(null)
  }
  const latest = r.runs.slice(-LATEST_RUNS).map(({ id }) => id)
  const runs = [...new Set([...runsOfDeployment(r, deployment), ...latest.toReversed()])]
  const logs = await Promise.all(
    runs.map(id => early.logs.get(id) ?? readLog(r, id, 'system', borrowedKey(deployment.id))),
  )
  const read: Parameters<typeof fold>[0] = { deployments: r.deployments, events: [] }
  const seen = new Set<string>()
  const add = (run: string, { text, ts }: Pick<RunLogLine, 'text' | 'ts'>) => {
    // What was sent twice, or is still to be sent, is there twice.
    if (seen.has(`${ts} ${text}`)) return
    seen.add(`${ts} ${text}`)
    r.seen.add(ts)
    const line = parseLine(text, ts, 0, ts)
    const { length } = read.events
    if (line) fold(read, line)
    if (read.events.length > length) noteRun(r, deployment.id, run)
  }
  for (const [at, log] of logs.entries()) {
    const run = runs[at]!
    if (!log.ok && log.error.code === 'not_found') continue
    if (!log.ok) return log
    for (const line of log.data) add(run, line)
    if (isOwn(r, run)) r.read[run] = log.data.at(-1)?.seq ?? 0
  }
  for (const { run, chunks } of early.unsent) {
    for (const chunk of chunks) add(run, chunk)
  }
  // What was written while the logs were read.
  const known = new Set(read.events.map(({ ts }) => ts))
  const since = r.events.filter(event => deploymentOf(event) === deployment.id && !known.has(event.ts))
  r.events = [...read.events, ...since].sort((one, other) => one.ts.localeCompare(other.ts))
  return ok(null)
}

/** The run is one of the stage's in this iteration. */
const isOwn = ({ runs }: Pick<Stage08Memory, 'runs'>, run: string): boolean =>
  runs.some(({ id }) => id === run)

/** An unknown run is the implementation's, which has thousands of lines of its own, or one of an earlier iteration. */
async function readLog(
  r: Stage08Memory,
  run: string,
  stream: 'system' | 'stdout',
  borrowed: string,
  own?: string,
): Promise<Result<RunLogLine[]>> {
  if (!isOwn(r, run)) {
    const log = await getRunLogsWhere(run, { stream, toolInvocationId: borrowed })
    if (!log.ok || log.data.length) return log
  }
  return own ? getRunLogsWhere(run, { stream, toolInvocationId: own }) : getRunLogsAfter(run, 0, stream)
}

/** The link to it may have been lost. */
function noteRun(r: Stage08Memory, deploymentId: string, run: string): void {
  const entry = r.index[deploymentId]
  const linked = r.deployments[0]?.runIds.includes(run) || entry?.runIds?.includes(run)
  if (!linked) r.index[deploymentId] = { ...entry, runIds: [...(entry?.runIds ?? []), run] }
}

/** The end of what the step has said that the deployment stands at. */
async function readTail(r: Stage08Memory): Promise<void> {
  const [deployment] = r.deployments
  const step = deployment?.steps.find(({ status }) => status === 'failed' || status === 'running')
  if (!step) return
  const lines = await readStepLines(r, step.key)
  if (lines.ok) r.lines.set(step.key, lines.data.slice(-KEPT_LINES))
}

/** The newest deployment's lines, from the run that worked on it last. */
export async function readStepLines(r: Stage08Memory, key: DeployStepKey): Promise<Result<StepLine[]>> {
  const [deployment] = r.deployments
  const [run] = deployment ? runsOfDeployment(r, deployment) : []
  if (!deployment || !run) return ok([])
  const [borrowed, own] = [true, false].map(isBorrowed => stepKey(key, deployment.id, isBorrowed))
  const log = await readLog(r, run, 'stdout', borrowed!, own)
  return log.ok ? ok(log.data.flatMap(({ text }) => terminalIn<StepLine>(text))) : log
}
