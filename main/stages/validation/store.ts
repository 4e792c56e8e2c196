// The record of the validation: what the newest run has found from its log and the pipeline service, and the version that is live on
// the test environment now.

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
import { fold, ofNoRun } from './record/fold'
import { REPORT, REPORT_PATH } from './record/paths'
import { phaseOf } from './record/phase'
import { layOver, NOTHING_SERVED, readServed } from './record/served'
import { NO_TARGET, readTarget } from './record/target'
import { view } from './record/view'
import { waiversOf } from './record/waivers-file'
import type { Stage09Event, Stage09Working } from './records'
import { requirementWaiver, scenarioWaiver } from './verdict/waivers'

/** A click on "Approve" approves this report, of the version that is live, with all that its reviewer ignores. */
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
    layOver(record, record.served)
  },
  paceMs: PACE_MS,
  view,
  approves,
  waits: record => (viewFixes(record).question ? 'Your answer to the agent' : null),
  approvedFiles: async ({ report }) => (report ? [await fileOf(REPORT_PATH, report)] : []),
})

function blank(): Omit<Stage09Memory, keyof StageRecord> {
  return {
    ...ofNoRun(),
    upstream: null,
    featuresDoc: '',
    target: NO_TARGET,
    served: NOTHING_SERVED,
    begunBy: null,
    locale: null,
    agent: 'claude_code',
    model: null,
    accountError: null,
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

/** Without its text, there is no report to show. */
async function readReport(record: Stage09Memory): Promise<void> {
  if (!record.report || record.reportText !== null) return
  const text = await getArtifactContent(record.report.id)
  if (text.ok) record.reportText = text.data
}

/** What went wrong on this computer counts until somebody has got further. */
function keepOnReload(old: Stage09Memory, loaded: Stage09Memory): Partial<Stage09Memory> {
  const { gitError, missingRepository, begunBy } = old
  const isSameRun = newestRun(old)?.id === newestRun(loaded)?.id
  return { gitError, missingRepository, begunBy, ...(isSameRun && { error: loaded.error ?? old.error }) }
}

/** What is read on to find something by: a secret may be called the same. */
const NAMES = [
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

/** Into the record at once, and into the run's log in time. */
export const log = (record: Stage09Memory, run: Run, ...events: Stage09Event[]): void =>
  store.log(
    record,
    run,
    events.map(event => line.event(partsAsTheyAre(event, NAMES))),
  )

const LONGEST_LINE = 2000

type LineLevel = 'cmd' | 'info' | 'ok' | 'error'

/** A line of the run's log for people. Nothing reads it back. */
export const tell = (record: Stage09Memory, run: Run, text: string, level: LineLevel = 'info'): void =>
  store.log(record, run, [
    {
      stream: level === 'error' ? 'stderr' : 'stdout',
      text: redact(text).slice(0, LONGEST_LINE),
      ts: stamp(),
    },
  ])

/** What is being done now, and with which scenario. */
export function workOn(
  record: Stage09Memory,
  activity: string,
  scenario: Stage09Working['scenario'] = null,
): void {
  if (record.working) record.working = { ...record.working, activity, scenario }
  store.emit(record)
}
