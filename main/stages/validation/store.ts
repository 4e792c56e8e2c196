// Loads and keeps the record of the validation stage. The newest run's results come from its log and the pipeline service. The
// record also has the version that is live on the test environment now.

import { stageOfKind } from '../../../common/stage-kinds'
import { resolveAgent } from '../../agents'
import { getShellEnv, redact } from '../../core/process'
import { ok, type Result } from '../../core/result'
import { featuresDocName } from '../../git'
import { failureOfRun } from '../../pipeline'
import { getArtifactContent } from '../../session'
import type { Artifact, Run } from '../../session/records'
import { testingPolicy } from '../checks'
import { fileOf } from '../common/documents'
import { line, partsAsTheyAre, stamp } from '../common/log'
import { newestRun, type StageRecord, upstreamOf } from '../common/record'
import { stageStore } from '../common/store'
import type { StageStore } from '../common/store-types'
import { featuresDocTitle, featuresDocument } from '../definition'
import { viewFixes } from './fix/state'
import type { Stage09Memory } from './memory'
import { readAccount } from './record/account'
import { emptyRunFields, fold } from './record/fold'
import { REPORT, REPORT_PATH } from './record/paths'
import { phaseOf } from './record/phase'
import { applyServed, NOTHING_SERVED, readServed } from './record/served'
import { NO_TARGET, readTarget } from './record/target'
import { view } from './record/view'
import { waiversOf } from './record/waivers-file'
import type { Stage09Event, Stage09Working } from './records'
import { requirementWaiver, scenarioWaiver } from './verdict/waivers'

/** What a click on "Approve" stands for: the newest run's report, the live version, and the failures that the reviewer ignores. */
function approves(record: Stage09Memory): { what: string; pieces: unknown } | null {
  const run = newestRun(record)
  if (!run || phaseOf(record) !== 'ready') return null
  const { report, target, scenarios, requirements } = record
  const waivers = waiversOf(record.project.id)
  const waived = [
    ...scenarios.map(each => [each.key, scenarioWaiver(waivers, each)?.note]),
    ...requirements.map(each => [each.id, requirementWaiver(waivers, each, scenarios)?.note]),
  ].filter(([, note]) => note)
  return {
    what: `Run #${run.number}`,
    pieces: [run.id, report?.id, report?.currentVersion, target.version, target.deploymentId, waived],
  }
}

/** How long a view stays at least before the screen gets the next one. */
const PACE_MS = 80

export const store: StageStore<'validation', Stage09Memory> = stageStore<'validation', Stage09Memory>({
  kind: 'validation',
  name: 'Automated validation',
  busy: 'The validation is already running.',
  blank,
  takeArtifacts,
  load,
  refresh: record => Promise.all([readTarget(record), readReport(record)]),
  fold,
  logs: record => ({ runs: [newestRun(record)].filter(run => run !== null), only: 'system' }),
  keepOnReload,
  onLoaded(record) {
    // The log was folded before. Where the service (`served`) says otherwise, it is right.
    applyServed(record, record.served)
  },
  paceMs: PACE_MS,
  view,
  approves,
  waits: record => (viewFixes(record).question ? 'Your answer to the agent' : null),
  approvedFiles: async ({ report }) => (report ? [await fileOf(REPORT_PATH, report)] : []),
})

function blank(): Omit<Stage09Memory, keyof StageRecord> {
  return {
    ...emptyRunFields(),
    upstream: null,
    featuresDoc: '',
    target: NO_TARGET,
    served: NOTHING_SERVED,
    begunBy: null,
    locale: null,
    agent: 'claude_code',
    model: null,
    accountUser: null,
    report: null,
    reportText: null,
    gitError: null,
    policy: testingPolicy(null),
  }
}

function takeArtifacts(record: Stage09Memory, artifacts: Artifact[]): void {
  const { project, stage } = record
  record.upstream = upstreamOf(record, 'deploy_test')
  const features = stageOfKind(project.stages, 'features')
  record.featuresDoc = features
    ? featuresDocTitle(featuresDocument(artifacts, features), features)
    : featuresDocName({ artifactName: '' })
  const report = artifacts.find(
    ({ stageNumber, fileName }) => stageNumber === stage.number && fileName === REPORT,
  )
  if (report?.id !== record.report?.id || report?.currentVersion !== record.report?.currentVersion) {
    record.reportText = null
  }
  record.report = report ?? null
}

async function load(record: Stage09Memory): Promise<Result<unknown>> {
  const { project, stage } = record
  const run = newestRun(record)
  const [served, agent, account] = await Promise.all([
    run ? readServed(run.id) : NOTHING_SERVED,
    getShellEnv().then(env => resolveAgent(env, stage.tools)),
    readAccount(project.id),
    readTarget(record),
    readReport(record),
  ])
  record.served = served
  record.agent = agent.engine
  record.policy = testingPolicy(project.id)
  record.accountUser = account?.username ?? null
  if (run?.status === 'failed') record.error = failureOfRun(run)
  return ok(null)
}

/** Reads the report's text, unless it is known. Until it is, the screen shows no report. */
async function readReport(record: Stage09Memory): Promise<void> {
  if (!record.report || record.reportText !== null) return
  const text = await getArtifactContent(record.report.id)
  if (text.ok) record.reportText = text.data
}

/**
 * What is kept of the old record when it is loaded anew, since only this computer knows it. The error counts until there is a
 * newer run.
 */
function keepOnReload(old: Stage09Memory, loaded: Stage09Memory): Partial<Stage09Memory> {
  const { gitError, missingRepository, begunBy } = old
  const isSameRun = newestRun(old)?.id === newestRun(loaded)?.id
  return { gitError, missingRepository, begunBy, ...(isSameRun && { error: loaded.error ?? old.error }) }
}

/**
 * Fields of events in which nothing is hidden. Their values are names, such as keys and ids, by which something is found later.
 * A secret could happen to have the same letters.
 */
const PLAIN_FIELDS = [
  'product',
  'version',
  'screenshot',
  'trace',
  'key',
  'sha',
  'branch',
  'deploymentId',
  'productHash',
  'artifactId',
  'sha256',
  'url',
  'agent',
]

/** Writes events. They change the record at once, and get into the run's log as soon as the service can be reached. */
export const log = (record: Stage09Memory, run: Run, ...events: Stage09Event[]): void =>
  store.log(
    record,
    run,
    events.map(event => line.event(partsAsTheyAre(event, PLAIN_FIELDS))),
  )

const LONGEST_LINE = 2000

type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

/** Writes a line for people into the run's log. The application never reads it again. */
export const tell = (record: Stage09Memory, run: Run, text: string, level: LineLevel = 'info'): void =>
  store.log(record, run, [
    {
      stream: level === 'error' ? 'stderr' : 'stdout',
      text: redact(text).slice(0, LONGEST_LINE),
      ts: stamp(),
    },
  ])

/** Shows what is being done now, and with which scenario. */
export function workOn(
  record: Stage09Memory,
  activity: string,
  scenario: Stage09Working['scenario'] = null,
): void {
  if (record.working) record.working = { ...record.working, activity, scenario }
  store.emit(record)
}
