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
import type { Stage07Event, Stage07Working } from './records'
import { detect } from './repository/detect'
import { rowOf, rowsOf } from './rows'
import { suiteFor } from './suite'
import { view } from './view'

const PACE_MS = 250
const LOCAL_LINES = 200
export const BUILD_RESULT = 'Build-result.md'
/** In the checkout. */
export const BUILD_RESULT_PATH = `.vask/testing/${BUILD_RESULT}`

export const store: StageStore<'testing', Stage07Memory> = stageStore<'testing', Stage07Memory>({
  kind: 'testing',
  name: 'Testing',
  busy: 'The checks are already running.',
  blank,
  place,
  load,
  fold,
  // What its tools printed is most of the log. Each terminal is read when somebody looks at it.
  logs: record => ({ runs: [newestRun(record)].filter(run => run !== null), only: 'system' }),
  keep,
  isOutdated: record => record.results !== resultsIn(record),
  loaded,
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
    results: 0,
    fixes: new Map(),
    queue: [],
    github: null,
    base: '',
    repo: null,
    lacks: new Map(),
    agent: '',
    commit: null,
    left: [],
    code: null,
    pending: [],
    live: null,
    jobController: null,
    buildResult: null,
    takingOn: null,
    carry: new Map(),
    reviewCarry: null,
    gitError: null,
    policy: testingPolicy(null),
    testedWith: null,
    override: null,
    nextOverride: null,
  }
}

function place(record: Stage07Memory, artifacts: Artifact[]): void {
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
  const planned = githubRepo(repositoryOf(project))
  const run = newestRun(record)
  const [checks, github, repo, agent] = await Promise.all([
    run ? listChecks(run.id) : ok([]),
    checkout ? githubOf(checkout).catch(() => planned) : planned,
    checkout ? detect(checkout.path) : null,
    getShellEnv().then(env => resolveAgent(env, stage.tools)),
  ])
  if (!checks.ok) return checks
  // Who doesn't see a finding can't approve it: without them there is nothing to show.
  const findings = await Promise.all(
    checks.data.map(({ id, findingCount }) => (findingCount ? listFindings(id) : ok([]))),
  )
  for (const read of findings) {
    if (!read.ok) return read
  }
  record.github = github
  record.repo = repo
  record.agent = AGENT_PRODUCT[agent.engine]
  record.defs = suiteFor(stage)
  record.policy = testingPolicy(project.id)
  record.checks = rowsOf(
    record,
    checks.data,
    findings.map(read => (read.ok ? read.data : [])),
  )
  return ok(null)
}

/**
 * The terminals of this computer's own attempts, what its folder has, and what went wrong until somebody has got further. An approval
 * is of the files that were shown: they aren't other ones because somebody else has done something.
 */
function keep(old: Stage07Memory, loaded: Stage07Memory): Partial<Stage07Memory> {
  const isSameRun = newestRun(old)?.id === newestRun(loaded)?.id
  for (const row of isSameRun ? loaded.checks : []) {
    const known = rowOf(old, row.def.key)
    if (known?.id === row.id && known.attempt === row.attempt) row.lines = known.lines
  }
  const { error, gitError, pending, missingRepository } = old
  const isNews = !isSameRun || loaded.events.length !== old.events.length
  return { gitError, pending, missingRepository, ...(!isNews && { error }) }
}

/** The log says that a check has begun or ended, and the pipeline service what it has found. */
export const resultsIn = ({ events }: Pick<Stage07Memory, 'events'>): number =>
  events.filter(({ type }) => type === 'check-start' || type === 'check').length

/** What nobody works on any more has been cut off. */
function loaded(record: Stage07Memory): void {
  record.results = resultsIn(record)
  if (elsewhereOf(record)) return
  for (const [id, fix] of record.fixes) {
    if (fix.status === 'running') record.fixes.set(id, { ...fix, status: 'failed', reason: CUT_OFF_FIX })
  }
}

/** What is read on to find something by: a secret may be called the same. */
const NAMES = [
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

/** Into the record at once, and into the run's log in time. */
export const log = (record: Stage07Memory, run: Run, ...events: Stage07Event[]): void =>
  store.log(
    record,
    run,
    events.map(event => line.event(partsAsTheyAre(event, NAMES))),
  )

/** What is being done now. */
export function workOn(record: Stage07Memory, change: Partial<Stage07Working>): void {
  if (record.working) record.working = { ...record.working, ...change }
  store.emit(record)
}
