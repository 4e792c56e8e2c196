// The record of the testing stage: the checks of the newest run and their findings from the pipeline service, the rest from that
// run's log.

import { stageOfKind } from '../../../common/stage-kinds'
import { AGENT_PRODUCT, resolveAgent } from '../../agents'
import { getShellEnv } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { featuresDocName, githubOf, githubRepo } from '../../git'
import type { Artifact, Run } from '../../session/records'
import { listChecks, listFindings } from '../build'
import { fileOf } from '../common/documents'
import { line, partsAsTheyAre } from '../common/log'
import { elsewhereOf, newestRun, repositoryOf, type StageRecord, upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import type { StageStore } from '../common/store-types'
import { approves } from './approves'
import { CUT_OFF_FIX, fold } from './fold'
import { checkedCode } from './gate'
import type { Stage07Memory } from './memory'
import { testingPolicy } from './policy/policy'
import type { FindingRecord, Stage07Event, Stage07Working } from './records'
import { detect } from './repository/detect'
import { rowOf, rowsOf } from './rows'
import { suiteFor } from './suite'
import { view } from './view'

/** A view that has been shown stays at least this long: while checks run, their output changes it many times a second. */
const PACE_MS = 250
/** How many lines of each check's output go along when the stage is looked at for support. */
const LOCAL_LINES = 200
export const BUILD_RESULT = 'Build-result.md'
/** Its path in the checkout. */
export const BUILD_RESULT_PATH = `.vask/testing/${BUILD_RESULT}`

export const store: StageStore<'testing', Stage07Memory> = stageStore<'testing', Stage07Memory>({
  kind: 'testing',
  name: 'Testing',
  busy: 'The checks are already running.',
  blank,
  takeArtifacts,
  load,
  fold,
  // Most of the log is what the tools have printed. That is only read when somebody opens a check's terminal.
  logs: record => ({ runs: [newestRun(record)].filter(run => run !== null), only: 'system' }),
  keepOnReload,
  isOutdated: record => record.resultEvents !== resultsIn(record),
  onLoaded: afterLoad,
  paceMs: PACE_MS,
  view,
  localLogs: record =>
    Object.fromEntries(
      record.checks.flatMap(({ def, lines }) => (lines.length ? [[def.key, lines.slice(-LOCAL_LINES)]] : [])),
    ),
  approves,
  checkedCode,
  approvedFiles: async ({ buildResult }) =>
    buildResult ? [await fileOf(BUILD_RESULT_PATH, buildResult)] : [],
})

function blank(): Omit<Stage07Memory, keyof StageRecord> {
  return {
    upstream: null,
    featuresDoc: '',
    defs: [],
    checks: [],
    events: [],
    resultEvents: 0,
    fixes: new Map(),
    queue: [],
    github: null,
    base: '',
    repo: null,
    failedInstalls: new Map(),
    agentName: '',
    commit: null,
    leftFiles: [],
    code: null,
    pending: [],
    usersFiles: [],
    live: null,
    jobController: null,
    buildResult: null,
    runPreparation: null,
    carry: new Map(),
    reviewCarry: null,
    gitError: null,
    policy: testingPolicy(null),
    testedWith: null,
    override: null,
    nextOverride: null,
  }
}

function takeArtifacts(record: Stage07Memory, artifacts: Artifact[]): void {
  const { project, stage } = record
  const { stages, facts } = project
  record.upstream = upstreamOf(record, 'implementation')
  const features = stageOfKind(stages, 'features')
  record.featuresDoc = featuresDocName(features ?? { artifactName: '' })
  record.base ||= facts.branch
  record.buildResult =
    artifacts.find(
      ({ stageNumber, fileName }) => stageNumber === stage.number && fileName === BUILD_RESULT,
    ) ?? null
}

async function load(record: Stage07Memory): Promise<Result<unknown>> {
  const { project, stage, checkout } = record
  const chosenRepository = githubRepo(repositoryOf(project))
  const run = newestRun(record)
  const [checks, github, repo, agent] = await Promise.all([
    run ? listChecks(run.id) : ok([]),
    checkout ? githubOf(checkout).catch(() => chosenRepository) : chosenRepository,
    checkout ? detect(checkout.path) : null,
    getShellEnv().then(env => resolveAgent(env, stage.tools)),
  ])
  if (!checks.ok) return checks

  const lists = await Promise.all(
    checks.data.map(({ id, findingCount }) => (findingCount ? listFindings(id) : ok([]))),
  )
  const findings: FindingRecord[][] = []
  for (const list of lists) {
    // With some findings missing, the stage would look as if it could be approved.
    if (!list.ok) return list
    findings.push(list.data)
  }

  record.github = github
  record.repo = repo
  record.agentName = AGENT_PRODUCT[agent.engine]
  record.defs = suiteFor(stage)
  record.policy = testingPolicy(project.id)
  record.checks = rowsOf(record, checks.data, findings)
  return ok(null)
}

/**
 * What only this computer knows is kept when the record is loaded again: what its own checks have printed, the state of its checkout,
 * and the last error, until somebody has got further. `pending` stays as it was shown, since an approval is of those very files.
 */
function keepOnReload(oldRecord: Stage07Memory, newRecord: Stage07Memory): Partial<Stage07Memory> {
  const isSameRun = newestRun(oldRecord)?.id === newestRun(newRecord)?.id
  for (const row of isSameRun ? newRecord.checks : []) {
    const oldRow = rowOf(oldRecord, row.def.key)
    if (oldRow?.id === row.id && oldRow.attempt === row.attempt) row.lines = oldRow.lines
  }
  const { error, gitError, pending, usersFiles, missingRepository } = oldRecord
  const hasNewEvents = !isSameRun || newRecord.events.length !== oldRecord.events.length
  return { gitError, pending, usersFiles, missingRepository, ...(!hasNewEvents && { error }) }
}

/**
 * How many events begin or end a check. The log has them, but the findings come from the pipeline service: when there are more events
 * than at the last look, the findings have to be read again.
 */
export const resultsIn = ({ events }: Pick<Stage07Memory, 'events'>): number =>
  events.filter(({ type }) => type === 'check-start' || type === 'check').length

/**
 * Notes with which events the findings were read, and ends fixes that were cut off: one that still counts as running, while no computer
 * works on the run, was cut off when the application ended.
 */
function afterLoad(record: Stage07Memory): void {
  record.resultEvents = resultsIn(record)
  if (elsewhereOf(record)) return
  for (const [id, fix] of record.fixes) {
    if (fix.status === 'running') record.fixes.set(id, { ...fix, status: 'failed', reason: CUT_OFF_FIX })
  }
}

/**
 * Fields of events that are written as they are. In all others, what looks like a secret is blanked out; in these, an id or a path may
 * look like one, and things are found by them later.
 */
const FIELDS_AS_THEY_ARE = [
  'key',
  'checkId',
  'findingId',
  'taskId',
  'sha',
  'branch',
  'commit',
  'code',
  'artifactId',
  'sha256',
  'resolvedBy',
  'wrote',
  'left',
  'files',
]

/** The record has the events at once. They are written to the run's log in the background. */
export const log = (record: Stage07Memory, run: Run, ...events: Stage07Event[]): void =>
  store.log(
    record,
    run,
    events.map(event => line.event(partsAsTheyAre(event, FIELDS_AS_THEY_ARE))),
  )

/** Shows what is being done now. */
export function workOn(record: Stage07Memory, change: Partial<Stage07Working>): void {
  if (record.working) record.working = { ...record.working, ...change }
  store.emit(record)
}
